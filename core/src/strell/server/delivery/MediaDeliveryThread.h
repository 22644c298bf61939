#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "core/src/strell/protocol/AcquisitionBuffer.h"
#include "core/src/strell/protocol/Worker.h"
#include "core/src/strell/server/delivery/DataLink.h"
#include "core/src/strell/server/delivery/Pacer.h"
#include "quarnel/strell/media/UDPSynchronizer.h"
#include "quarnel/strell/server/MediaProcessor.h"

namespace quarnel::strell {

class Channel;
class ServerCore;

/// Plays one archive at a time to a client conduit or a channel: reads it, passes it through the
/// service's processor, and sends the result at the due rate.
class MediaDeliveryThread : public Worker {
public:
    /// Who hears how the delivery goes: a client conduit, or else a channel.
    struct Owner {
        unsigned int conduitNumber = 0;
        std::function<void(Event&)> sendToClient{};
        Channel* channel = nullptr;
        Allowance* payloadAllowance = nullptr;  ///< Bounds the sum of a client's payload lengths.
    };

    struct Order {
        ArchiveID archive;
        unsigned long long offset = 0;
        unsigned int payloadLength = 0;
        bool pacesAtMediaRate = false;
        ArchiveDeliveryProtocolEnum protocol = TCP;
        std::string localAddress{};  ///< To listen on, or to send from.
        std::string address;         ///< To send to, for UDP.
        unsigned int port = 0;
    };

    /// Makes `thread` a running one, with a processor of the service.
    static Outcome create(std::unique_ptr<MediaDeliveryThread>& thread, ServerCore& core,
                          const std::string& serviceID, Owner owner);
    ~MediaDeliveryThread() override;

    // The commands, for `call` or `post` to run.

    /// Ends the previous delivery. Over TCP, `acceptReceiver` comes next.
    Outcome acquireArchive(const Order& order);
    unsigned int getDeliveryPort() const { return _link->getPort(); }
    void acceptReceiver(const std::string& peerAddress);
    void releaseArchive();
    bool hasArchive() const { return _source != nullptr; }
    /// All that the receiver was sent, or will be before it acknowledges a change of direction.
    unsigned long long getSentLength() const { return _link ? _link->getSentLength() : 0; }
    /// Without an offset, goes on from the first byte that the processor has not taken.
    Outcome setDirection(MediaSource::DirectionEnum direction,
                         std::optional<unsigned long long> offset);
    Outcome setDelivering(bool delivering);
    Outcome setPlaybackSpeed(PlaybackSpeedEnum speed);
    MediaProcessor& getProcessor() { return *_processor; }

    // For any thread.

    bool isDelivering() const { return _delivering; }
    unsigned long long getOffset() const { return _offset; }
    std::optional<ArchiveInformation> getArchiveInformation() const;
    /// Works only while datagrams are sent forward.
    bool getSynchronizedOffset(Buffer& data, unsigned long long& offset);

private:
    using Processor = std::shared_ptr<MediaProcessor>;

    MediaDeliveryThread(ServerCore& core, Processor processor, Owner owner);

    Rest step() override;
    void finish() override;

    Outcome openArchive();
    Outcome openLink();
    void setArchiveInformation(std::optional<ArchiveInformation> information);
    bool beginAt(unsigned long long offset);
    bool moveTo(unsigned long long offset, MediaSource::DirectionEnum direction);

    Rest deliver();
    Rest read();
    Rest process();
    bool finishMedia();
    /// False when the processor has made nothing to send.
    bool takeProcessed();
    Rest cutChunk();
    void send();
    double getByteRate() const;
    /// Where in the archive the media ends that has been sent forwards.
    unsigned long long getSentOffset() const;

    Rest handleEndOfMedia();
    void failDelivery(const std::string& cause);
    void discardMedia();
    void freeBuffers();
    void tellClient(Event::InternalIDEnum id, Buffer* payload = nullptr) const;

    ServerCore& _core;
    const Processor _processor;
    const Owner _owner;
    const unsigned int _maximumByteRate;

    Order _order;
    Claim _buffers;
    Claim _openArchive;
    std::unique_ptr<MediaSource> _source;
    std::unique_ptr<DataLink> _link;
    mutable std::mutex _archiveMutex;  ///< For changing the record, and for other threads.
    std::optional<ArchiveInformation> _archive;

    AcquisitionBuffer _input;
    bool _needsInput = true;
    bool _isFinished = false;  ///< The processor has been told of the end of the media.
    Buffer _processed;
    std::vector<unsigned char> _output;     ///< What was processed, when that spans several blocks.
    std::span<const unsigned char> _uncut;  ///< The part of the output that awaits credit.
    std::span<const unsigned char> _chunk;  ///< What has credit, and awaits the socket.
    std::vector<unsigned char> _frame;      ///< A chunk behind its length.
    std::size_t _outputLength = 0;
    unsigned long long _outputBegin = 0;  ///< The part of the archive of which the output is made.
    unsigned long long _outputEnd = 0;
    bool _hasSentSinceBegin = false;

    Pacer _pacer;
    PlaybackSpeedEnum _speed = SPEED_1X;
    unsigned int _mediaByteRate = 0;
    UDPSynchronizer _synchronizer;

    std::atomic<bool> _synchronizing = false;
    std::atomic<bool> _delivering = false;
    std::atomic<unsigned long long> _offset = 0;
};

}  // namespace quarnel::strell
