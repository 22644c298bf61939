/*
 * Moves an archive through a chain of buffers: the source fills `_input`, the processor turns that
 * into output, the output is cut into chunks as the pacer grants credit, and the link sends them.
 * Each call of `step` advances one stage, and the stages nearest the socket go first, so pending
 * output is gone before new output replaces it. An archive must be acquired, and over TCP a
 * receiver accepted, before delivery is switched on. The commands and `step` share the pipeline
 * state without locks, because they run on the worker's thread; other threads see only atomics and
 * the archive record behind `_archiveMutex`. The end of the media or an error switches delivery
 * off and is told to the owner.
 */
#include "core/src/strell/server/delivery/MediaDeliveryThread.h"

#include "core/src/strell/protocol/CommandIntake.h"
#include "core/src/strell/protocol/Routing.h"
#include "core/src/strell/server/ServerCore.h"
#include "libs/bytes/ByteWriter.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/strell/database/ArchiveManager.h"
#include "quarnel/strell/media/SlicedFileMediaSource.h"
#include "quarnel/strell/server/Channel.h"
#include "quarnel/strell/server/MediaProcessorFactory.h"

namespace quarnel::strell {

namespace {

constexpr unsigned int kLargestTcpPayload = 16 << 20;
// The most that UDP over IPv4 can carry: 65535 bytes less 20 for the IP header and 8 for the UDP
// header.
constexpr unsigned int kLargestDatagram = 65507;
constexpr unsigned int kDatagramsPerRead = 4;
/// However short the payloads are, a processor is shown several transport packets at a time.
constexpr unsigned int kLeastInput = 4 * 188;
constexpr unsigned int kOutputBlockLength = 65536;
// In bytes per second, thus 4 Mbit/s. It applies until the processor has found the rate of the
// media, as UDP itself does not slow a sender down.
constexpr double kDefaultUdpByteRate = 500'000;
/// A paced TCP delivery sends this many seconds of media at a time.
constexpr double kTcpChunkSeconds = 0.04;
/// Keeps a looping archive that yields nothing from taking a whole core.
constexpr std::chrono::milliseconds kEmptyLoopRest{100};

}  // namespace

Outcome MediaDeliveryThread::create(std::unique_ptr<MediaDeliveryThread>& thread, ServerCore& core,
                                    const std::string& serviceID, Owner owner) {
    const Service* service = core.catalog.getService(serviceID);
    if (!service) return failure("Service " + serviceID + " not supported.");
    MediaProcessorFactory* factory = service->getMediaProcessorFactory();
    if (!factory) return failure("MediaProcessorFactory is NULL.");
    MediaProcessor* allocated = factory->allocate();
    if (!allocated) return failure("MediaProcessor allocation failed.");

    // The processor belongs to its factory and must go back there instead of being deleted. The
    // deleter covers the early returns below as well, so a processor that fails to initialize is
    // also returned.
    const Processor processor(allocated, [factory](MediaProcessor* used) {
        CommandIntake::drain(*used);
        factory->deallocate(used);
    });
    if (!processor->initialize()) {
        return failure("Media processor intitialization failed for service " + serviceID + ".");
    }
    thread.reset(new MediaDeliveryThread(core, processor, std::move(owner)));
    if (thread->start(0, processor->getMediaDeliveryThreadStackSize())) return true;
    // A thread that did not start is dropped, so the caller holds either a running one or none.
    thread.reset();
    return failure("Thread creation failed.");
}

MediaDeliveryThread::MediaDeliveryThread(ServerCore& core, Processor processor, Owner owner)
    : _core(core),
      _processor(std::move(processor)),
      _owner(std::move(owner)),
      _maximumByteRate(core.maximumByteRate),
      _processed(kOutputBlockLength) {
    _processor->setProperties(_owner.conduitNumber, _owner.sendToClient);
}

MediaDeliveryThread::~MediaDeliveryThread() {
    // Has to happen here and not in the base class: by then the members that `step` and `finish`
    // use would be destroyed.
    stop();
}

Outcome MediaDeliveryThread::acquireArchive(const Order& order) {
    // Comes before the checks, so even a refused order ends the previous delivery. It also returns
    // that delivery's share of the allowance before a new one is claimed.
    releaseArchive();
    if (order.payloadLength == 0) return failure("Maximum delivery payload length cannot be zero.");
    if (order.protocol > UDP) return failure("Invalid delivery protocol.");
    const bool isUdp = order.protocol == UDP;
    if (order.payloadLength > (isUdp ? kLargestDatagram : kLargestTcpPayload)) {
        return failure("Maximum delivery payload length is too large.");
    }
    if (Allowance* allowance = _owner.payloadAllowance) {
        _buffers = allowance->claim(order.payloadLength);
        if (!_buffers) {
            return failure("The payload lengths of the client's deliveries are too large.");
        }
    }
    // With UDP payloads of 1316 bytes the buffer takes 5264. Payloads of 100 would give 400, which
    // is raised to 752.
    const unsigned int inputLength = order.payloadLength * (isUdp ? kDatagramsPerRead : 1);
    if (!_input.resize(std::max(inputLength, kLeastInput))) {
        return failure("Memory allocation error.");
    }
    _order = order;

    Outcome opened = openArchive();
    if (opened) opened = openLink();
    if (!opened) {
        releaseArchive();
        return opened;
    }
    // The processor gets a copy, so nothing it does to it can reach the record that `moveTo`
    // relies on.
    ArchiveInformation archive = *_archive;
    _processor->acquiredArchive(archive, order.protocol);
    return true;
}

Outcome MediaDeliveryThread::openArchive() {
    ArchiveManager* manager = _core.archiveManager;
    if (!manager) return failure("ArchiveManager is NULL.");
    // Claimed before it is looked up, so that a removal either comes first or is refused.
    _openArchive = _core.openArchives.claim(_order.archive);
    ArchiveInformation stored;
    const bool exists = manager->getArchive(_order.archive, stored);
    if (exists) setArchiveInformation(stored);
    // `beginAt` dereferences the record, so it may run only when the archive was found.
    return require(exists && beginAt(_order.offset), "Failed to open media source.");
}

Outcome MediaDeliveryThread::openLink() {
    _link = std::make_unique<DataLink>();
    // TCP only listens at this point, and the receiver connects during `acceptReceiver`. UDP has
    // its destination at once, with a time to live of its own only if a channel owns the delivery.
    if (_order.protocol == TCP) return _link->listen(_core.deliveryPorts, _order.localAddress);
    const Channel* channel = _owner.channel;
    return _link->connect(_order.localAddress, _order.address, _order.port,
                          channel ? std::optional(channel->getTimeToLive()) : std::nullopt);
}

void MediaDeliveryThread::acceptReceiver(const std::string& peerAddress) {
    // The wait gives up early when the thread is stopping. If no receiver comes, the archive is
    // released and `hasArchive` turns false.
    if (!_link->accept(peerAddress, [this] { return isStopping(); })) releaseArchive();
}

void MediaDeliveryThread::releaseArchive() {
    _delivering = false;
    _synchronizing = false;
    freeBuffers();
    setArchiveInformation(std::nullopt);
    _link.reset();
    _source.reset();
    // Given up last, after the source is gone, so that the archive cannot be removed while it is
    // still being read.
    _openArchive.reset();
}

void MediaDeliveryThread::finish() {
    releaseArchive();
}

bool MediaDeliveryThread::beginAt(unsigned long long offset) {
    ArchiveInformation archive = *_archive;
    archive.setOffset(offset);
    setArchiveInformation(archive);
    // A new beginning forgets the playback speed and the measured rate. As looping comes through
    // here too, each round starts at normal speed.
    _speed = SPEED_1X;
    _mediaByteRate = 0;
    _hasSentSinceBegin = false;
    return moveTo(offset, MediaSource::FORWARD);
}

bool MediaDeliveryThread::moveTo(unsigned long long offset, MediaSource::DirectionEnum direction) {
    // A new source reaches any offset, sees all that has been recorded by now, and leaves the old
    // one intact if it fails.
    auto source = std::make_unique<SlicedFileMediaSource>(_archive->getFilename(), offset);
    ArchiveManager* manager = _core.archiveManager;
    if (!manager || !manager->open(*source) || !source->setDirection(direction, false, 0)) {
        return false;
    }
    _source = std::move(source);
    // Both start at the same place because `takeProcessed` uses the previous `_outputEnd` as the
    // beginning of the next output.
    _offset = _outputEnd = offset;
    discardMedia();
    _input.restart(direction, false);
    _pacer.restart();
    _synchronizer.reset();
    _synchronizing = _order.protocol == UDP && direction == MediaSource::FORWARD;
    return true;
}

Outcome MediaDeliveryThread::setDirection(MediaSource::DirectionEnum direction,
                                          std::optional<unsigned long long> offset) {
    if (direction > MediaSource::REVERSE) return failure("Invalid direction.");
    // Bytes that were read but not taken must be read again. Forwards, an offset of 10000 with 300
    // bytes held gives 9700; in reverse, 4000 with 300 held gives 4300. It is worked out before
    // `moveTo` empties the input.
    const unsigned long long firstUntaken =
        _input.isReverse() ? _offset + _input.size() : _offset - _input.size();
    if (!moveTo(offset.value_or(firstUntaken), direction)) {
        return failure("Failed to set direction of media source.");
    }
    _processor->mediaAcquisitionDirectionSet(direction);
    if (_order.protocol == TCP) _link->expectAcknowledgement();
    return true;
}

Outcome MediaDeliveryThread::setDelivering(bool delivering) {
    // Without this check `read` would dereference a null source, for instance after a receiver
    // failed to connect.
    if (!_source) return failure("The media source is not set.");
    _delivering = delivering;
    if (delivering) {
        _processor->mediaAcquisitionStarted();
        _pacer.restart();
    } else {
        _processor->mediaAcquisitionStopped();
    }
    return true;
}

Outcome MediaDeliveryThread::setPlaybackSpeed(PlaybackSpeedEnum speed) {
    // `getByteRate` shifts by this value, so the bound also keeps the shift in range.
    if (speed > SPEED_16X) return failure("Invalid playback speed.");
    _speed = speed;
    _processor->playbackSpeedSet(speed);
    _pacer.restart();
    return true;
}

std::optional<ArchiveInformation> MediaDeliveryThread::getArchiveInformation() const {
    const std::lock_guard lock(_archiveMutex);
    return _archive;
}

void MediaDeliveryThread::setArchiveInformation(std::optional<ArchiveInformation> information) {
    const std::lock_guard lock(_archiveMutex);
    _archive = std::move(information);
}

bool MediaDeliveryThread::getSynchronizedOffset(Buffer& data, unsigned long long& offset) {
    return _synchronizing && _synchronizer.getOffset(data, offset);
}

Worker::Rest MediaDeliveryThread::step() {
    const Rest rest = _delivering ? deliver() : kIdle;
    // Whenever the flow pauses, gathering is turned off to push out the tail of the last chunk.
    // Otherwise that tail would wait for a chunk that may be long in coming.
    if (_link && (rest != kNoRest || !_delivering || _link->isAcknowledgementDue())) {
        _link->setGathering(false);
    }
    return rest;
}

Worker::Rest MediaDeliveryThread::deliver() {
    // Goes before all other stages, since media sent now would be dropped by the receiver along
    // with the old direction's.
    if (_link->isAcknowledgementDue()) {
        _link->pollAcknowledgement();
        _pacer.restart();
    } else if (!_chunk.empty()) {
        send();
    } else if (!_uncut.empty()) {
        return cutChunk();
    } else if (_needsInput) {
        return read();
    } else {
        return process();
    }
    return kNoRest;
}

Worker::Rest MediaDeliveryThread::read() {
    std::span<const unsigned char> fresh;
    const auto status = _input.fill(*_source, fresh);
    // At the first end the processor may still hand over a remainder. That is sent, the next read
    // meets the end again, and only then is it handled.
    if (status == MediaSource::END_OF_MEDIA) return finishMedia() ? kNoRest : handleEndOfMedia();
    if (status != MediaSource::SUCCESS) {
        failDelivery("MediaSource::acquire() returned an error.");
        return kIdle;
    }
    _offset = _input.isReverse() ? _offset - fresh.size() : _offset + fresh.size();
    // Reads again only if nothing came and there is room. A full buffer goes to the processor even
    // without fresh bytes, as reading could add nothing.
    _needsInput = fresh.empty() && !_input.isFull();
    _isFinished = false;
    return kNoRest;
}

/// True when that gives more to send, before the end is told.
bool MediaDeliveryThread::finishMedia() {
    // The exchange lets the processor be told once per end: the second call returns false, which
    // lets the end be handled. In reverse there is no remainder to ask for.
    if (_input.isReverse() || std::exchange(_isFinished, true)) return false;
    _processed.clear();
    _processor->finishMedia(_processed);
    return takeProcessed();
}

Worker::Rest MediaDeliveryThread::process() {
    unsigned int taken = 0;
    _processed.clear();
    _processor->processMedia(_input.getHeld().data(), _input.size(), _offset, taken, _processed,
                             _mediaByteRate);
    // A count beyond what is held is cut down, so 1200 reported of 1000 held becomes 1000, and the
    // offsets derived from the input stay right.
    if (taken > _input.size()) {
        Logger::log("MediaProcessor::processMedia() set lengthRead to an invalid value.");
        taken = _input.size();
    }
    _input.take(taken);
    // If 600 of 1000 bytes were taken, the remaining 400 are offered again before more is read.
    // Taking none means that the processor needs more to work with.
    _needsInput = taken == 0 || _input.size() == 0;

    if (takeProcessed() || !_input.isFull()) return kNoRest;
    // A processor that cannot work in reverse leaves the delivery standing until a command comes.
    if (!_input.isReverse()) failDelivery("The media processor takes nothing of a full buffer.");
    return kIdle;
}

bool MediaDeliveryThread::takeProcessed() {
    const unsigned int length = _processed.getLength();
    if (length == 0) return false;
    _outputLength = length;
    // The output stands for the archive from the previous end to the first byte not taken. With
    // 10000 read, 300 held and a previous end of 5000, that is 5000 to 9700. The range is used
    // only when sending forwards.
    _outputBegin = std::exchange(_outputEnd, _offset - _input.size());
    // A view, not a copy, so `_processed` must stay untouched until the output is sent. Output
    // that spans several blocks is copied to `_output` instead.
    _uncut = _processed.peekContiguous();
    if (_uncut.size() == length) return true;

    if (_output.size() < length) _output.resize(length);
    _processed.read(_output.data(), length);
    _uncut = {_output.data(), length};
    return true;
}

unsigned long long MediaDeliveryThread::getSentOffset() const {
    const std::size_t unsent = _chunk.size() + _uncut.size();
    // Assumes that output is spread evenly over its part of the archive. For 5000 to 9700 made
    // into 4000 bytes, of which 1000 are unsent, it gives 9700 - 4700 * 1000 / 4000 = 8525. The
    // divisor is not zero, as only output that is not empty is ever sent.
    return _outputEnd - (_outputEnd - _outputBegin) * unsent / _outputLength;
}

double MediaDeliveryThread::getByteRate() const {
    const double fallback = _order.protocol == UDP ? kDefaultUdpByteRate : _maximumByteRate;
    const double rate = _order.pacesAtMediaRate && _mediaByteRate != 0 ? _mediaByteRate : fallback;
    // The speed is a power of two: 250000 bytes per second at a `_speed` of 2 become 1000000,
    // unless the maximum is lower.
    return std::min<double>(rate * (1U << _speed), _maximumByteRate);
}

Worker::Rest MediaDeliveryThread::cutChunk() {
    const double rate = getByteRate();
    const bool isTcp = _order.protocol == TCP;
    const std::size_t most = std::min<std::size_t>(_uncut.size(), _order.payloadLength);
    // UDP waits for credit for a full datagram, or for what is left of the output. TCP at 250000
    // bytes per second is content with 10000, and the lower bound of 1 keeps a very slow rate from
    // asking for nothing.
    const std::size_t least =
        isTcp ? std::clamp<std::size_t>(rate * kTcpChunkSeconds, 1, most) : most;
    const std::size_t length = _pacer.take(rate, least, most);
    if (length == 0) return _pacer.timeUntil(rate, least);

    if (isTcp && !_order.pacesAtMediaRate) _link->setGathering(true);
    const bool reverse = _input.isReverse();
    // In reverse the output is cut from its end, but the bytes within a chunk keep their order.
    // Cut by 4000, an output of 10000 goes out as 6000 to 9999, 2000 to 5999 and 0 to 1999.
    _chunk = reverse ? _uncut.last(length) : _uncut.first(length);
    _uncut = reverse ? _uncut.first(_uncut.size() - length) : _uncut.subspan(length);
    if (reverse && isTcp) {
        // A stream has no boundaries of its own by which to put the chunks back in order.
        _frame.clear();
        // A chunk of 4000 bytes thus travels as 4004, and the pacer is charged only for the 4000.
        bytes::ByteWriter(_frame).u32(static_cast<std::uint32_t>(length));
        _frame.insert(_frame.end(), _chunk.begin(), _chunk.end());
        _chunk = _frame;
    }
    return kNoRest;
}

void MediaDeliveryThread::send() {
    const int sent = _link->send(_chunk);
    if (sent < 0) return failDelivery("Socket error.");
    const std::span<const unsigned char> datagram = _chunk.first(sent);
    // The socket may take only a part, and the rest stays for the next step. Advancing first makes
    // `getSentOffset` below give the place where the bytes just sent end.
    _chunk = _chunk.subspan(sent);
    if (sent > 0 && _synchronizing) {
        _synchronizer.update(datagram.data(), static_cast<unsigned int>(sent), getSentOffset());
    }
    _hasSentSinceBegin = true;
}

Worker::Rest MediaDeliveryThread::handleEndOfMedia() {
    Channel* channel = _owner.channel;
    if (!channel || !channel->isLoopingEnabled()) {
        discardMedia();
        // The channel hears of it before `_delivering` turns false. In the other order, a start
        // could slip in between and pass the channel's check for ended media.
        if (channel) channel->handleEndOfMedia();
        _delivering = false;
        // The event may overtake the media, which comes another way.
        Buffer length;
        // The client can compare this total with what it has received, and so knows how much is
        // still to come.
        BufferSerializer(&length).serialize(getSentLength());
        tellClient(Event::END_OF_MEDIA, &length);
        return kIdle;
    }

    // Has to be decided before `beginAt` clears the flag.
    const Rest rest = _hasSentSinceBegin ? kNoRest : Rest(kEmptyLoopRest);
    if (!beginAt(0)) {
        failDelivery("Failed to reset media source for looping (open failed).");
        return kIdle;
    }
    ArchiveInformation archive = *_archive;
    // Only a channel loops, and its orders are for UDP. The processor is told the same as at the
    // first start, since the archive begins anew.
    _processor->acquiredArchive(archive, UDP);
    _processor->mediaAcquisitionStarted();
    return rest;
}

void MediaDeliveryThread::failDelivery(const std::string& cause) {
    discardMedia();
    // As at the end of the media, the channel is told while the delivery still counts as running.
    if (_owner.channel) _owner.channel->handleMediaDeliveryError();
    _delivering = false;
    Logger::log("Media delivery error: " + cause);
    tellClient(Event::MEDIA_DELIVERY_ERROR);
}

void MediaDeliveryThread::discardMedia() {
    _input.clear();
    _needsInput = true;
    // These views point into `_processed`, `_output` or `_frame`, so they must be emptied before
    // those are freed or reused.
    _uncut = _chunk = {};
}

void MediaDeliveryThread::freeBuffers() {
    discardMedia();
    _input = {};
    _processed.clear();
    // Assigning an empty vector gives the memory back, whereas `clear` would keep its capacity.
    // The claim on the allowance is returned only after that.
    _output = std::vector<unsigned char>();
    _frame = std::vector<unsigned char>();
    _buffers.reset();
}

void MediaDeliveryThread::tellClient(Event::InternalIDEnum id, Buffer* payload) const {
    // A delivery for a channel has no client to tell.
    if (!_owner.sendToClient) return;
    Event event(id, payload);
    Routing::makeInternal(event, Event::MEDIA_DELIVERY_THREAD, _owner.conduitNumber);
    _owner.sendToClient(event);
}

}  // namespace quarnel::strell
