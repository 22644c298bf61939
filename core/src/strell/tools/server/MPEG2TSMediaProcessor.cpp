#include "quarnel/strell/tools/MPEG2TSMediaProcessor.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "core/src/strell/tools/demultiplexing/StreamChoice.h"
#include "core/src/strell/tools/demultiplexing/TransportReader.h"
#include "core/src/strell/tools/server/AnnotationMultiplexer.h"
#include "core/src/strell/tools/server/ByteRateEstimator.h"
#include "core/src/strell/tools/server/PTSLookup.h"
#include "quarnel/base/Logger.h"
#include "quarnel/codecs/mpeg2/systems/TransportReverseStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"

namespace quarnel::strell::tools {

namespace {

constexpr char kClassName[] = "MPEG2TSMediaProcessor";

}  // namespace

struct MPEG2TSMediaProcessor::Parts {
    Parts(const std::vector<AnnotationDeliverer*>& deliverers,
          const std::vector<unsigned short>& pids)
        : annotations(deliverers, pids) {}

    void handlePacket(codecs::mpeg2::PESPacket& packet, unsigned short pid) {
        rate.addPacket(packet, video.claims(pid, packet.isVideo()));
    }

    void handleMap(codecs::mpeg2::ProgramMapTable& table) {
        video.follow(table);
        annotations.updatePMT(decoder);
    }

    /// Metadata or sound alone are timed by the clock reference that was sent last.
    void handleClock(codecs::ByteSpan block, MediaSource::DirectionEnum direction) {
        using namespace codecs::mpeg2;
        constexpr std::size_t kSize = TransportPacket::kSize;
        std::optional<std::uint64_t> last;
        for (auto at = synchronize(block, 0); at && *at + kSize <= block.size(); *at += kSize) {
            const TransportPacket packet(block.subspan(*at).first<kSize>());
            AdaptationField field;
            std::uint64_t ticks = 0;
            unsigned short extension = 0;
            if (!packet.hasSyncByte() || !packet.hasAdaptationField() ||
                field.read(packet.afterHeader()) != ReadStatusEnum::COMPLETE ||
                !field.getProgramClockReference(ticks, extension)) {
                continue;
            }
            if (clockPID.value_or(packet.pid()) != packet.pid()) continue;
            clockPID = packet.pid();
            if (direction == MediaSource::FORWARD || !last) last = ticks;
        }
        if (last) rate.addClock(*last);
    }

    AnnotationMultiplexer annotations;
    ByteRateEstimator rate;
    StreamChoice video;
    std::optional<unsigned short> clockPID;
    PTSLookup lookup{"PTS"};
    codecs::mpeg2::TransportStreamDecoder decoder;
    codecs::mpeg2::TransportReverseStreamDecoder reverseDecoder;
    TransportReader reader{decoder,
                           {.packet = std::bind_front(&Parts::handlePacket, this),
                            .associations = [this](auto&) { annotations.updatePMT(decoder); },
                            .map = std::bind_front(&Parts::handleMap, this)}};
    TransportReader reverseReader{reverseDecoder,
                                  {.packet = std::bind_front(&Parts::handlePacket, this),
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
    if (_initialized) return true;
    const auto failure = _parts->decoder.initialize() && _parts->reverseDecoder.initialize()
                             ? _parts->annotations.initialize()
                             : "The transport stream decoder failed to initialize.";
    if (failure) Logger::log(kClassName, "initialize", *failure);
    _initialized = !failure;
    return _initialized;
}

void MPEG2TSMediaProcessor::processMedia(const unsigned char* data, unsigned int length,
                                         unsigned long long offset, unsigned int& lengthRead,
                                         Buffer& output, unsigned int& mediaByteRate) {
    const bool forward = _direction == MediaSource::FORWARD;
    if (length > _carried) updateState(forward ? data + _carried : data, length - _carried);
    _offset = offset;
    const unsigned int rate = _parts->rate.byteRate();
    const unsigned int lengthBefore = output.getLength();

    const codecs::ByteSpan block(data, length);
    const bool aligns = std::exchange(_atStart, false) && forward;
    const std::size_t begin = aligns ? synchronize(block, 0).value_or(0) : 0;
    if (_parts->annotations.hasDeliverers()) {
        lengthRead = static_cast<unsigned int>(_parts->annotations.multiplex(
            block, begin, {offset, _direction, _parts->rate.lastPTS(), rate}, output));
    } else {
        codecs::appendBytes(output, block.subspan(begin));
        lengthRead = length;
    }
    _carried = length - lengthRead;

    // The annotations go out beside the media, and take no time from it.
    const unsigned int sent = output.getLength() - lengthBefore;
    const unsigned int media = sent - _parts->annotations.getInsertedLength();
    const double mediaPace = _parts->rate.blockRate();
    const double pace = media == 0 ? mediaPace : mediaPace * sent / media;
    mediaByteRate = static_cast<unsigned int>(std::min<double>(pace, INT_MAX));
}

void MPEG2TSMediaProcessor::updateState(const unsigned char* data, unsigned int length) {
    const bool forward = _direction == MediaSource::FORWARD;
    TransportReader& reader = forward ? _parts->reader : _parts->reverseReader;
    if (reader.read(data, length) && !reader.drain()) {
        return Logger::log(kClassName, "updateState", "Memory allocation error.");
    }
    if (!_parts->rate.hasVideo()) _parts->handleClock({data, length}, _direction);
    _parts->rate.addBlock(length);
}

void MPEG2TSMediaProcessor::acquiredArchive(ArchiveInformation& archive,
                                            ArchiveDeliveryProtocolEnum /*protocol*/) {
    _parts->annotations.setArchive(archive);
    _parts->lookup.setArchive(archive.getFilename());
    _parts->rate = {};
    _parts->video.forgetDetected();
    _parts->clockPID.reset();
    _parts->reader.reset();
    _parts->reverseReader.reset();
    _direction = MediaSource::FORWARD;
    _offset = archive.getOffset();
    _carried = 0;
    _atStart = true;
}

void MPEG2TSMediaProcessor::mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction) {
    if (std::exchange(_direction, direction) == direction) return;
    _parts->annotations.turn();
    _parts->rate.turn(direction);
    _parts->reader.reset();
    _parts->reverseReader.reset();
    _carried = 0;
}

void MPEG2TSMediaProcessor::playbackSpeedSet(PlaybackSpeedEnum speed) {
    _parts->rate.setSpeed(speed);
}

void MPEG2TSMediaProcessor::mediaAcquisitionStarted() {
    _parts->rate.restart();
}

}  // namespace quarnel::strell::tools
