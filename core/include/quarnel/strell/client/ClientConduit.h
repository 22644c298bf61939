#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/client/ClientConfiguration.h"
#include "quarnel/strell/protocol/AnnotationAction.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"
#include "quarnel/strell/protocol/Command.h"
#include "quarnel/strell/protocol/Event.h"
#include "quarnel/strell/protocol/MediaSource.h"
#include "quarnel/strell/protocol/Playback.h"

namespace quarnel::strell {

class Client;
class ClientMediaAcquisitionThread;
class ControlCommands;
class Exchange;
class Request;
class UDPMediaSource;

/// A client's slot for one stream of media: it reads a source on a thread of its own, and hands the
/// bytes to its configuration's media handler. It works while it is attached to a `Client`.
///
/// Safe to share between threads; failures are logged. The getters never wait for another
/// operation, so media handlers and listeners may call them, and may annotate. All else fails on
/// the threads of the conduit and of its handler.
class QUARNEL_API ClientConduit {
public:
    enum MediaSourceTypeEnum {
        NONE = 0,
        SERVER_ARCHIVE = 1,
        SERVER_UDP = 2,  ///< A stream that a server conduit receives as well.
        OTHER = 3        ///< The application's own, or a shared stream that the server has left.
    };

    enum GetOffsetStatusEnum {
        FAILED = 0,
        SYNCHRONIZED = 1,   ///< The server has recognised the latest datagrams.
        UNSYNCHRONIZED = 2  ///< Counted here, which is exact unless datagrams were missed.
    };

    // Not by `using enum`: GCC 12 crashes on such names in templates.
    using ArchiveDeliveryProtocolEnum = strell::ArchiveDeliveryProtocolEnum;
    static constexpr ArchiveDeliveryProtocolEnum TCP = strell::TCP;
    static constexpr ArchiveDeliveryProtocolEnum UDP = strell::UDP;
    using PlaybackSpeedEnum = strell::PlaybackSpeedEnum;
    static constexpr PlaybackSpeedEnum SPEED_1X = strell::SPEED_1X;
    static constexpr PlaybackSpeedEnum SPEED_2X = strell::SPEED_2X;
    static constexpr PlaybackSpeedEnum SPEED_4X = strell::SPEED_4X;
    static constexpr PlaybackSpeedEnum SPEED_8X = strell::SPEED_8X;
    static constexpr PlaybackSpeedEnum SPEED_16X = strell::SPEED_16X;

    /// `configuration` is borrowed.
    explicit ClientConduit(ClientConfiguration* configuration);
    ClientConduit(const ClientConduit&) = delete;
    ClientConduit& operator=(const ClientConduit&) = delete;
    /// Detaches.
    ~ClientConduit();

    ClientConfiguration* getConfiguration() const { return _configuration; }
    /// Null and 0 while detached.
    Client* getClient() const { return _client; }
    unsigned int getNumber() const { return _number; }

    // The source. Each choice stops the acquisition, and returns to `FORWARD` and `SPEED_1X`. The
    // source is read `bufferLength` bytes at a time.

    /// `source` is borrowed, and opened and closed here; null leaves the conduit without one.
    bool setMediaSource(MediaSource* source, unsigned int bufferLength);
    /// The same for a stream that a server conduit records, which can then be annotated.
    bool setSharedMediaSource(UDPMediaSource* source, unsigned int serverConduitNumber,
                              unsigned int bufferLength);
    /// Has the server deliver the archive from its offset on: at the media's own pace when
    /// `byteRateControlled`, which UDP requires. A `sourcePort` of 0 takes any local port. Over
    /// UDP, `bufferLength` is also that of the datagrams, and at most 65507.
    bool acquireArchive(const ArchiveInformation& archive, ArchiveDeliveryProtocolEnum protocol,
                        unsigned int bufferLength, bool byteRateControlled,
                        unsigned short sourcePort);

    MediaSourceTypeEnum getMediaSourceType() const { return _sourceType; }
    unsigned int getServerConduitNumber() const { return _serverConduitNumber; }
    /// False unless the source is a server archive.
    bool getArchiveDeliveryProtocol(ArchiveDeliveryProtocolEnum& protocol) const;

    // Playback.

    /// Each is false also when the conduit is already in that state.
    bool startMediaAcquisition();
    bool stopMediaAcquisition();
    /// Turns false by itself at the end of the media, and on an error.
    bool isAcquiringMedia() const;
    /// Turns round at the present offset. A failure may leave the acquisition stopped.
    bool setMediaAcquisitionDirection(MediaSource::DirectionEnum direction);
    bool getMediaAcquisitionDirection(MediaSource::DirectionEnum& direction) const;
    /// Refused for a shared stream.
    bool setPlaybackSpeed(PlaybackSpeedEnum speed);
    bool getPlaybackSpeed(PlaybackSpeedEnum& speed) const;

    /// The byte that the media handler has reached, less its offset adjustment.
    GetOffsetStatusEnum getOffset(unsigned long long& offset);
    /// Whether `getOffset` asks the server when the media comes over UDP; true at first.
    void setOffsetSynchronizationEnabled(bool enabled) { _synchronizesOffset = enabled; }
    bool getOffsetSynchronizationEnabled() const { return _synchronizesOffset; }

    // Annotations, of a server archive or a shared stream that plays forwards. They take effect at
    // the given offset, or else at the present one.

    bool getAnnotationSupported(bool& supported);
    /// Gives the annotation its ID. `payloadText` is for the service's payload store.
    bool create(Annotation* annotation, const std::string& payloadText);
    bool create(Annotation* annotation, unsigned long long offset, const std::string& payloadText);
    bool clear(Annotation* annotation);
    bool clear(Annotation* annotation, unsigned long long offset);
    bool move(Annotation* annotation);
    bool move(Annotation* annotation, unsigned long long offset);
    bool modify(Annotation* annotation);
    bool modify(Annotation* annotation, unsigned long long offset);

private:
    friend class Client;
    friend class ClientMediaAcquisitionThread;
    friend class ClientMediaHandler;
    friend class Control;
    friend class EventListenerThread;

    class Operation;
    using AcquisitionThread = std::shared_ptr<ClientMediaAcquisitionThread>;
    using Completion = std::function<void(Exchange&)>;
    using Moment = std::chrono::steady_clock::time_point;

    bool attach(Client* client, unsigned int number);
    void detach();
    /// A managed conduit was made for a control by the client, which owns it and its configuration.
    void setManaged(bool managed) { _managed = managed; }
    bool isManaged() const { return _managed; }
    AcquisitionThread getMediaAcquisitionThread() const;
    /// Logs why there is none.
    AcquisitionThread requireThread(const char* method) const;

    bool routeCommand(Command& command, Completion completed);
    bool routeCommand(Command& command, Control& control);
    bool cancelCommand(unsigned int number);
    bool sendInternalCommand(Request& request, Command::InternalLocationEnum destination,
                             unsigned int destinationConduitNumber = 0);
    bool sendInternalCommand(Command::InternalIDEnum id, Command::InternalLocationEnum destination);
    bool sendEvent(Event& event);

    bool borrowSource(MediaSource* source, unsigned int bufferLength, MediaSourceTypeEnum type);
    bool acquireOverTCP(Request& request, const std::string& server, unsigned long long offset,
                        unsigned int bufferLength, bool paced, unsigned short sourcePort);
    bool acquireOverUDP(Request& request, const std::string& server, unsigned long long offset,
                        unsigned int bufferLength, unsigned short sourcePort);
    bool closeServerMediaSource(bool release);
    void unsetMediaSource();
    bool start();
    bool stop();
    bool stopDelivery();
    /// Has the server turn at `offset`, which is lowered if it lies beyond the archive's end.
    /// `sentLength` receives all that it has sent, if it says.
    bool turnDelivery(MediaSource::DirectionEnum direction,
                      std::optional<unsigned long long>& offset,
                      std::optional<unsigned long long>& sentLength);
    GetOffsetStatusEnum getOffset(unsigned long long& offset, bool log);
    bool allowAnnotation(const Annotation* annotation) const;
    bool annotate(AnnotationAction::EventEnum action, Annotation* annotation,
                  std::optional<unsigned long long> offset, const std::string& payloadText = {});

    // Reactions to events. One that arrived before the present playback began is not about it.

    void handleServerShutdown();
    void handleDisconnect();
    void leaveServer(const std::string& streamReason, const std::string& archiveReason);
    /// `length` is all that the server has sent, if it says.
    void handleEndOfMedia(Moment arrival, std::optional<unsigned long long> length);
    void handleMediaDeliveryError(Moment arrival);
    void handleAcquisitionError(Moment arrival);
    void serverUDPMediaSourceRemoved(unsigned int serverConduitNumber);
    void leaveSharedStream(const std::string& reason);

    ClientConfiguration* const _configuration;
    const std::shared_ptr<ControlCommands> _controlCommands;
    bool _managed = false;
    std::atomic<Client*> _client = nullptr;
    std::atomic<bool> _attached = false;
    std::atomic<unsigned int> _number = 0;
    std::atomic<MediaSourceTypeEnum> _sourceType = NONE;
    std::atomic<unsigned int> _serverConduitNumber = 0;
    std::atomic<ArchiveDeliveryProtocolEnum> _protocol = TCP;
    std::atomic<PlaybackSpeedEnum> _speed = SPEED_1X;
    std::atomic<bool> _synchronizesOffset = true;

    std::mutex _operationMutex;  ///< Held by each operation that changes anything.
    ArchiveID _archiveID;
    Moment _acquiredAt;
    Moment _startedAt;

    mutable std::mutex _threadMutex;  ///< Enough to read `_thread`, as is the lock above.
    AcquisitionThread _thread;
};

}  // namespace quarnel::strell
