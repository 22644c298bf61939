#pragma once

#include <atomic>
#include <list>
#include <memory>

#include "core/src/strell/protocol/AcquisitionBuffer.h"
#include "core/src/strell/protocol/Worker.h"
#include "core/src/strell/server/acquisition/ReadAhead.h"
#include "core/src/strell/server/acquisition/Recording.h"
#include "quarnel/strell/media/UDPSynchronizer.h"
#include "quarnel/strell/server/ServerConduit.h"

namespace quarnel::strell {

class ServerCore;

/// A source for a conduit, and what to do with its media.
struct SourceRequest {
    ServerConduit::MediaSourceTypeEnum type = ServerConduit::NO_SOURCE;
    std::shared_ptr<MediaSource> source{};  ///< May only borrow.
    unsigned int bufferLength = 0;
    bool archive = false;
    std::optional<ArchiveID> continuedArchive{};  ///< Without one, a new archive is made.
    const UDPMediaSource* shared = nullptr;       ///< The source again, to offer it to clients.
};

/// Reads the source of one conduit, and hands the bytes to its media handler.
class ServerMediaAcquisitionThread : public Worker {
public:
    using Destinations = std::list<MediaDestination*>;

    /// `getDestinations` is asked anew for each block of media.
    ServerMediaAcquisitionThread(ServerCore& core, unsigned int conduitNumber,
                                 const ServerConfiguration& configuration,
                                 std::function<Destinations()> getDestinations);
    ~ServerMediaAcquisitionThread() override;

    // The commands, for `call` to run.

    /// Checks the request, and creates a new archive if it asks for one. Nothing else changes.
    Outcome prepareRecording(const SourceRequest& request, std::unique_ptr<Recording>& recording);
    /// A failure leaves the thread without a source.
    Outcome setMediaSource(const SourceRequest& request, std::unique_ptr<Recording> recording);
    Outcome setDirection(MediaSource::DirectionEnum direction);
    Outcome setAcquiring(bool acquiring);

    // For any thread.

    ServerConduit::MediaSourceTypeEnum getMediaSourceType() const { return _type; }
    MediaSource::DirectionEnum getMediaAcquisitionDirection() const { return _direction; }
    bool isAcquiringMedia() const { return _acquiring; }
    bool isArchivingMedia() const { return _archiving; }
    unsigned long long getOffset() const { return _offset; }
    /// Both work only while a shared source is acquired forward.
    bool getSynchronizedOffset(Buffer& data, unsigned long long& offset);
    bool getSynchronizationData(Buffer& data);

private:
    Rest step() override;
    void finish() override;

    Outcome checkContinuation(ArchiveManager& manager, const ArchiveID& id,
                              ArchiveInformation& information) const;
    Outcome openSource(const SourceRequest& request);
    void dropSource();
    void restartBuffer();
    bool read();
    Outcome handOver();
    /// Records what has been read ahead, and reads no further.
    void catchUp();
    void advance(long long distance);
    void halt();
    void haltWithEvent(Event::InternalIDEnum id, const std::string& cause);
    bool isSynchronizing() const;

    ServerCore& _core;
    const unsigned int _conduitNumber;
    const std::string _serviceID;
    ServerMediaHandler& _handler;
    const std::function<Destinations()> _getDestinations;

    std::shared_ptr<MediaSource> _source;
    std::unique_ptr<Recording> _recording;
    std::unique_ptr<ReadAhead> _readAhead;  ///< For datagrams that are recorded.
    Claim _port;
    Claim _sharing;
    AcquisitionBuffer _input;
    bool _needsInput = true;
    bool _endOfMedia = false;
    long long _runningOffset = 0;  ///< From the source's base offset.
    UDPSynchronizer _synchronizer;

    std::atomic<ServerConduit::MediaSourceTypeEnum> _type = ServerConduit::NO_SOURCE;
    std::atomic<MediaSource::DirectionEnum> _direction = MediaSource::FORWARD;
    std::atomic<bool> _acquiring = false;
    std::atomic<bool> _archiving = false;
    std::atomic<unsigned long long> _offset = 0;
};

}  // namespace quarnel::strell
