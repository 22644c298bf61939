#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "core/src/strell/client/connection/Exchange.h"
#include "core/src/strell/protocol/AcquisitionBuffer.h"
#include "core/src/strell/protocol/Worker.h"
#include "quarnel/strell/client/ClientMediaHandler.h"
#include "quarnel/strell/media/TCPMediaSource.h"
#include "quarnel/strell/media/UDPMediaSource.h"
#include "quarnel/strell/media/UDPSynchronizer.h"

namespace quarnel::strell {

/// Reads a conduit's source and feeds its media handler. Changes are made on this thread too,
/// between two steps of that work, so that neither of the two needs a lock.
class ClientMediaAcquisitionThread : public Worker {
public:
    struct SourceSettings {
        std::shared_ptr<MediaSource> source = nullptr;  ///< Owns nothing for a caller's source.
        unsigned int bufferLength = 0;
        bool isServerSource = false;
        bool synchronize = false;  ///< For datagrams that the server can recognise.

        // Found by this class: the source, if it is of that kind.
        TCPMediaSource* connection = nullptr;
        UDPMediaSource* port = nullptr;
    };

    struct ServerEnd {
        std::optional<unsigned long long> length;  ///< All that it has sent, if it says.
    };

    ClientMediaAcquisitionThread(ClientConduit& conduit, ClientMediaHandler& handler)
        : _conduit(conduit), _handler(handler) {}

    /// Closes the source, and waits for the thread and the handler's commands. Due after `start`.
    void stop();
    /// Also true on a thread of the handler's own, for which this one may wait.
    bool isCurrent() const;

    // Each waits until the thread has done it, and so is not for the thread itself.

    bool setMediaSource(SourceSettings settings);
    /// `turningPoint` is the offset from which a server goes on, and `sentLength` what it had sent
    /// by then.
    bool setDirection(MediaSource::DirectionEnum direction,
                      std::optional<unsigned long long> turningPoint,
                      std::optional<unsigned long long> sentLength);
    bool startAcquiring();
    bool stopAcquiring();
    /// False also when the media has just ended, and listeners are still being told.
    bool goesOnAcquiring();
    bool setPlaybackSpeed(PlaybackSpeedEnum speed);

    // For any thread.

    /// Queues an external command for the media handler.
    bool submit(std::shared_ptr<Exchange> exchange);
    /// Says that the server has sent all there is, or that it goes on. This news may overtake the
    /// media, which comes another way.
    void setServerEnd(std::optional<ServerEnd> end);
    bool isAcquiringMedia() const { return _isAcquiring; }
    MediaSource::DirectionEnum getMediaAcquisitionDirection() const { return _direction; }
    unsigned long long getOffset() const;
    bool getSynchronizationData(Buffer& data);
    /// Of the media that has been read, what the handler has not taken.
    unsigned int getHeldLength() const { return _heldLength; }
    /// `offset` less the bytes that the handler has taken and not yet shown.
    unsigned long long adjust(unsigned long long offset) const;

private:
    using Moment = std::chrono::steady_clock::time_point;

    Rest step() override;
    void finish() override;
    bool call(const std::function<bool()>& change) { return Worker::call(change).succeeded; }

    bool openSource(SourceSettings settings);
    void closeSource();
    void restart(MediaSource::DirectionEnum direction);
    void setOffset(unsigned long long offset);
    void read();
    std::optional<ServerEnd> getServerEnd() const;
    /// Of the source's present connection or port.
    unsigned long long getReceivedLength() const;
    enum class Verdict { GoesOn, Complete, CutShort };
    /// After a read that has brought nothing of a server's delivery.
    Verdict judgeQuiet(const std::optional<ServerEnd>& end, bool closed) const;
    void deliver();
    void halt();
    void haltWithError(Event::InternalIDEnum error);

    ClientConduit& _conduit;
    ClientMediaHandler& _handler;
    UDPSynchronizer _synchronizer;
    std::atomic<bool> _isAcquiring = false;
    std::atomic<MediaSource::DirectionEnum> _direction = MediaSource::FORWARD;

    mutable std::mutex _serverEndMutex;
    std::optional<ServerEnd> _serverEnd;

    mutable std::mutex _sourceMutex;  ///< Held to change these two, and by others to read them.
    SourceSettings _settings;
    long long _delivered = 0;  ///< Bytes taken by the handler; those in reverse count negative.

    AcquisitionBuffer _buffer;
    std::atomic<unsigned int> _heldLength = 0;  ///< The buffer's size, for other threads.
    bool _needsBytes = true;
    bool _endOfMedia = false;
    std::optional<Moment> _quietSince;  ///< The first read in a row that has brought nothing.
};

}  // namespace quarnel::strell
