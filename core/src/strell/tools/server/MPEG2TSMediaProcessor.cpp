/*
 * Sends a transport stream on in pieces of about a tenth of a second of media, with annotations
 * woven in and a byte rate for each piece. processMedia reads the tables, which tell the video
 * stream, then cuts a piece while following its clock, sends it, and only then asks for the pace,
 * which depends on what was just sent. Bytes that are not used up are expected again at the next
 * call, and the counters kept between calls prevent them from being read or sent twice.
 */
#include "quarnel/strell/tools/MPEG2TSMediaProcessor.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <utility>

#include "core/src/strell/tools/demultiplexing/TransportReader.h"
#include "core/src/strell/tools/server/AnnotationMultiplexer.h"
#include "core/src/strell/tools/server/ByteRateEstimator.h"
#include "core/src/strell/tools/server/PTSLookup.h"
#include "quarnel/base/Logger.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"

namespace quarnel::strell::tools {

using namespace codecs::mpeg2;
using codecs::ByteSpan;

namespace {

constexpr char kClassName[] = "MPEG2TSMediaProcessor";
constexpr std::size_t kPacketSize = TransportPacket::kSize;
constexpr std::chrono::milliseconds kMoment{100};

}  // namespace

struct MPEG2TSMediaProcessor::Parts {
    Parts(const std::vector<AnnotationDeliverer*>& deliverers,
          const std::vector<unsigned short>& pids)
        : annotations(deliverers, pids) {}

    /// Takes the next piece of `block`, in reverse off its end, and gives its length. It ends where
    /// a moment has passed, so that little media comes before its time, however sparse it is.
    std::size_t takePiece(ByteSpan block, MediaSource::DirectionEnum direction) {
        const bool isReverse = direction == MediaSource::REVERSE;
        const std::size_t size = block.size();
        // Without sync in reverse, packets are counted from the end of the block: of 1000 bytes,
        // the first 60 are taken as a part of a packet.
        const std::size_t begin =
            synchronize(block, 0).value_or(isReverse ? size % kPacketSize : 0);
        const std::size_t count = (size - begin) / kPacketSize;
        // Parts of packets are left for the next block.
        std::size_t length = isReverse ? size - begin : begin + count * kPacketSize;
        for (std::size_t index = 0; index < count; ++index) {
            // For 1000 bytes that begin at 60, the first packet looked at in reverse is the last
            // one, at 812. A time in it makes the 188 bytes from there on due.
            const std::size_t at = begin + (isReverse ? count - 1 - index : index) * kPacketSize;
            const TransportPacket packet(block.subspan(at).first<kPacketSize>());
            const auto time =
                packet.hasSyncByte() ? clock.follow(packet, video, isReverse) : std::nullopt;
            if (time) rate.addTime(*time);
            // The media before a time is due by then; in reverse, that from there on.
            const std::size_t due = isReverse ? size - at : at;
            // A piece must not be empty, so a time in the very first packet going forward cannot
            // end it. The packet whose time ends a forward piece starts the next one.
            if (due > 0 && rate.timeSinceBlock() >= kMoment) {
                length = due;
                break;
            }
        }
        if (length > 0) rate.addBlock(static_cast<unsigned int>(length));
        return length;
    }

    /// Appends media that ends at `offset`, with the annotations that are due. Returns how much of
    /// it is used up.
    std::size_t send(ByteSpan media, unsigned long long offset,
                     MediaSource::DirectionEnum direction, Buffer& output) {
        if (!annotations.hasDeliverers()) {
            codecs::appendBytes(output, media);
            return media.size();
        }
        return annotations.multiplex(media, {offset, direction, clock.lastPTS(), rate.byteRate()},
                                     output);
    }

    /// For the bytes that were sent last. The annotations among them take no time from the media.
    unsigned int paceOf(unsigned int sent) const {
        const unsigned int media = sent - annotations.getInsertedLength();
        // For 100000 bytes of media with 50000 of annotations, a pace of 1000000 becomes 1500000,
        // so the media still takes 0.1 s. Without any media there is nothing to scale by, and the
        // pace stays as it is.
        const double pace = rate.blockRate();
        return static_cast<unsigned int>(
            std::min<double>(media == 0 ? pace : pace * sent / media, INT_MAX));
    }

    AnnotationMultiplexer annotations;
    ByteRateEstimator rate;
    StreamChoice video;
    StreamClock clock;
    PTSLookup lookup{"PTS"};
    TransportStreamDecoder decoder;
    // It borrows the decoder, which must therefore be declared before it. The captured pointer
    // also ties it to these Parts, which must not be copied or moved.
    TransportReader reader{decoder,
                           {.packet = [](auto&, auto) {},
                            .associations = [](auto&) {},
                            .map = [this](auto& table) { video.follow(table); }}};
};

MPEG2TSMediaProcessor::MPEG2TSMediaProcessor(AnnotationDeliverer* deliverer,
                                             unsigned short annotationPID)
    : MPEG2TSMediaProcessor(std::vector<AnnotationDeliverer*>(deliverer ? 1 : 0, deliverer),
                            std::vector<unsigned short>{annotationPID}) {}

MPEG2TSMediaProcessor::MPEG2TSMediaProcessor(const std::vector<AnnotationDeliverer*>& deliverers,
                                             const std::vector<unsigned short>& annotationPIDs)
    : MediaProcessor(deliverers), _parts(std::make_unique<Parts>(deliverers, annotationPIDs)) {}

MPEG2TSMediaProcessor::~MPEG2TSMediaProcessor() = default;

void MPEG2TSMediaProcessor::enableVideoAutodetection() {
    _parts->video.detect();
}

void MPEG2TSMediaProcessor::disableVideoAutodetection(unsigned short pid) {
    _parts->video.fix(pid);
}

void MPEG2TSMediaProcessor::receiveCommand(Command& command) {
    _parts->lookup.answer(command, _offset);
}

bool MPEG2TSMediaProcessor::initialize() {
    // A repeated call does nothing after a success, but tries again after a failure.
    if (_initialized) return true;
    const auto failure = _parts->decoder.initialize()
                             ? _parts->annotations.initialize()
                             : "The transport stream decoder failed to initialize.";
    if (failure) Logger::log(kClassName, "initialize", *failure);
    _initialized = !failure;
    return _initialized;
}

void MPEG2TSMediaProcessor::processMedia(const unsigned char* data, unsigned int length,
                                         unsigned long long offset, unsigned int& lengthRead,
                                         Buffer& output, unsigned int& mediaByteRate) {
    const ByteSpan block(data, length);
    const bool forward = _direction == MediaSource::FORWARD;
    // The first bytes were left over from the last block and have been read already; reading them
    // twice would upset the demultiplexer. If 940 of 1000 bytes were used, the next block is read
    // from its byte 60 on.
    if (forward && length > _carried) readTables(block.subspan(_carried));
    _offset = offset;

    // The first forward block of an archive loses whatever precedes its first packets: those bytes
    // count as read but are not sent. Later blocks skip only what finishMedia has already put out.
    const bool aligns = std::exchange(_atStart, false) && forward;
    const std::size_t begin = aligns ? synchronize(block, 0).value_or(0)
                                     : std::min<std::size_t>(std::exchange(_finished, 0), length);
    const std::size_t taken = _parts->takePiece(block.subspan(begin), _direction);
    const std::size_t left = length - begin - taken;
    const unsigned int lengthBefore = output.getLength();
    // The given offset is where reading has got to, so what is left lies before it going forward
    // and after it in reverse. At 5000 with 60 bytes left, the media ends at 4940 or at 5060.
    const std::size_t used =
        forward ? _parts->send(block.subspan(begin, taken), offset - left, _direction, output)
                : _parts->send(block.last(taken), offset + left, _direction, output);
    mediaByteRate = _parts->paceOf(output.getLength() - lengthBefore);
    lengthRead = static_cast<unsigned int>(begin + used);
    _carried = length - lengthRead;
    // When nothing could be used, the block may hold just the last part of a packet. It is kept in
    // case finishMedia is called, and replaced or emptied by the next block.
    _partOfPacket = forward && used == 0 ? codecs::toBytes(block.subspan(begin)) : codecs::Bytes();
}

void MPEG2TSMediaProcessor::finishMedia(Buffer& output) {
    codecs::appendBytes(output, _partOfPacket);
    // The caller has not seen these bytes counted as read, so the next call skips them if they are
    // offered again.
    _finished = _partOfPacket.size();
    _partOfPacket.clear();
}

void MPEG2TSMediaProcessor::readTables(std::span<const unsigned char> bytes) {
    TransportReader& reader = _parts->reader;
    if (reader.read(bytes.data(), static_cast<unsigned int>(bytes.size())) && !reader.drain()) {
        Logger::log(kClassName, "readTables", "Memory allocation error.");
    }
}

void MPEG2TSMediaProcessor::acquiredArchive(ArchiveInformation& archive,
                                            ArchiveDeliveryProtocolEnum /*protocol*/) {
    _parts->annotations.setArchive(archive);
    _parts->lookup.setArchive(archive.getFilename());
    _parts->rate = {};
    _parts->video.forgetDetected();
    _parts->clock = StreamClock();
    _parts->reader.reset();
    _direction = MediaSource::FORWARD;
    _offset = archive.getOffset();
    _carried = 0;
    _finished = 0;
    _atStart = true;
}

// The clock and the demultiplexer cannot go on across a turn, as packets now come in the opposite
// order. Setting the same direction again changes nothing.
void MPEG2TSMediaProcessor::mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction) {
    if (std::exchange(_direction, direction) == direction) return;
    _parts->annotations.turn();
    _parts->rate.turn(direction);
    _parts->clock = StreamClock();
    _parts->reader.reset();
    _carried = 0;
    _finished = 0;
}

void MPEG2TSMediaProcessor::playbackSpeedSet(PlaybackSpeedEnum speed) {
    _parts->rate.setSpeed(speed);
}

// The time spent paused must not count as late delivery, so the rate begins a new run. The next
// block is then sent from its start.
void MPEG2TSMediaProcessor::mediaAcquisitionStarted() {
    _parts->rate.restart();
    _finished = 0;
}

}  // namespace quarnel::strell::tools
