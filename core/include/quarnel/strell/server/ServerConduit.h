#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"
#include "quarnel/strell/protocol/Event.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

class MediaDestination;
class Server;
class ServerConfiguration;
class ServerMediaAcquisitionThread;
class UDPMediaSource;
struct SourceRequest;

/// A server's slot for acquiring one stream of media: it reads a source on a thread of its own, and
/// hands the bytes to its configuration's media handler, which records them. It works while it is
/// attached to a server. Safe to share between threads; failures are logged.
class QUARNEL_API ServerConduit {
public:
    enum MediaSourceTypeEnum : unsigned int {
        NO_SOURCE = 0,
        SHARED_UDP_SOURCE = 1,
        IMPORT_SOURCE = 2,
        APPLICATION_SOURCE = 3  ///< Given to `setMediaSource`.
    };

    /// `configuration` is borrowed.
    explicit ServerConduit(ServerConfiguration* configuration);
    ServerConduit(const ServerConduit&) = delete;
    ServerConduit& operator=(const ServerConduit&) = delete;
    /// Detaches.
    ~ServerConduit();

    /// Null and 0 while detached.
    Server* getServer() const { return _server; }
    unsigned int getNumber() const { return _number; }
    ServerConfiguration* getConfiguration() const { return _configuration; }
    MediaSourceTypeEnum getMediaSourceType() const;

    /// A destination is borrowed, opened when it is added, and never closed. Once it has been
    /// removed, it is no longer written to.
    bool addMediaDestination(MediaDestination* destination);
    bool removeMediaDestination(MediaDestination* destination);
    void clearMediaDestinations();

    /// Each stops the acquisition and replaces the source, which is borrowed, may be null, and is
    /// read `bufferLength` bytes at a time. `archive` asks for a new archive, or names the one to
    /// continue. When that archive is refused, the present source and its recording go on.
    bool setMediaSource(MediaSource* source, unsigned int bufferLength);
    bool setMediaSource(MediaSource* source, bool archive, unsigned int bufferLength);
    bool setMediaSource(MediaSource* source, const ArchiveInformation& archive,
                        unsigned int bufferLength);
    /// The same, and tells the clients where they can receive the stream themselves.
    bool setSharedMediaSource(UDPMediaSource* source, unsigned int bufferLength);
    bool setSharedMediaSource(UDPMediaSource* source, bool archive, unsigned int bufferLength);
    bool setSharedMediaSource(UDPMediaSource* source, const ArchiveInformation& archive,
                              unsigned int bufferLength);
    /// Makes a file the source, to be recorded into a new archive once acquisition is started.
    bool import(const std::string& filename, bool sliced, unsigned long long& length);

    bool getMediaAcquisitionDirection(MediaSource::DirectionEnum& direction) const;
    /// A conduit that records cannot reverse.
    bool setMediaAcquisitionDirection(MediaSource::DirectionEnum direction);
    /// Each is false also when the conduit is already in that state.
    bool startMediaAcquisition();
    bool stopMediaAcquisition();

    /// Of the next byte that the media handler will receive.
    bool getOffset(unsigned long long& offset) const;
    /// Turns false by itself at the end of the media, and on an error.
    bool isAcquiringMedia() const;
    bool isArchivingMedia() const;

private:
    friend struct ConduitAccess;
    friend class ServerCore;
    friend class ServerMediaHandler;

    using AcquisitionThread = std::shared_ptr<ServerMediaAcquisitionThread>;

    bool attach(Server* server, unsigned int number);
    void detach();
    bool sendEvent(Event& event);

    AcquisitionThread getMediaAcquisitionThread() const;
    /// Logs why there is none.
    AcquisitionThread requireThread(const char* method) const;
    bool setSource(const char* method, SourceRequest request);
    bool setAcquiring(const char* method, bool acquiring);
    void awaitCurrentBlock() const;

    ServerConfiguration* const _configuration;
    std::atomic<Server*> _server = nullptr;
    std::atomic<unsigned int> _number = 0;

    mutable std::mutex _mutex;  ///< Never held while the thread is awaited.
    AcquisitionThread _thread;
    std::list<MediaDestination*> _destinations;
};

}  // namespace quarnel::strell
