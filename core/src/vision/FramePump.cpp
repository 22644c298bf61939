#include "core/src/vision/FramePump.h"

#include <utility>

#include "core/src/codecs/pictures/Decoders.h"

namespace quarnel::vision {

using enum VideoSource::StatusEnum;
using std::chrono::steady_clock;

FramePump::FramePump(StreamSurvey& survey, codecs::VideoDecoder& decoder)
    : _survey(survey), _times(survey.times()), _decoder(decoder), _knownSize(_times.fileSize()) {
    restart({});
}

void FramePump::restart(ByteRange range) {
    _waiting.reset();
    _range = range;
    _hasSoughtTime = false;
    begin();
}

void FramePump::begin() {
    _timestamp.reset();
    _lastTime = {};
    _decodedFrames = 0;
    _isDrained = _isCutShort = false;
    _endStatus = END_OF_STREAM;
    _codec = codecs::CodecGuard(_times.codec());
    _watch = codecs::Timeline::Watch();
    _pictures.emplace(_times.codec(),
                      [this](std::uint64_t offset) { return _survey.findWhole(offset); });
    _waitingPacket = {};
    _isDamaged = false;
    _packets.emplace(_times.packets(_range.start, codecs::DirectionEnum::FORWARD));
    codecs::restartVideo(_decoder);
}

FramePump::StatusEnum FramePump::next(Image& image, bool isCallersMemory) {
    if (!_waiting && !isCallersMemory) return decode(image);
    if (!_waiting) {
        // A decoder answers alike to an image that it cannot fill and to a lack of input.
        Image& frame = _waiting.emplace(image.getColorSpace(), Image::TOP_LEFT);
        if (const StatusEnum status = decode(frame); status != SUCCESS) {
            _waiting.reset();
            return status;
        }
    }
    const bool isOfItsKind = _waiting->isYUV() == image.isYUV();
    const bool isFilled = image.isReferenceAssigned() && isOfItsKind
                              ? _waiting->copy(image)
                              : _waiting->convert(image, image.getColorSpace());
    if (isFilled) {
        _waiting.reset();
    } else if (_decodedFrames == 1) {
        restart(_range);  // a decoder may hold on to the first image's colour space
    }
    return isFilled ? SUCCESS : INVALID_ARGUMENT;
}

FramePump::StatusEnum FramePump::decode(Image& image) {
    for (;;) {
        if (const StatusEnum status = decodeNext(image); status != SUCCESS) return status;
        const auto time = findTimestamp();
        if (!_lastTime.time && !_hasSoughtTime) {
            findFirstTime(image);
            continue;
        }
        // After a long gap, the numbers in H.264 video no longer tell a decoder the order. And what
        // is left of a picture may come as two. What is earlier by more follows a damaged time.
        const bool isLate =
            time && time <= _timestamp && *_timestamp - *time <= _times.reorderingReach();
        if (_isDamaged && isLate) continue;
        _timestamp = time;
        return SUCCESS;
    }
}

FramePump::StatusEnum FramePump::decodeNext(Image& image) {
    while (!_decoder.decode(image)) {
        if (const StatusEnum status = feed(); status != SUCCESS) return status;
    }
    ++_decodedFrames;
    return SUCCESS;
}

/// Only the first frame that has a time tells those of the frames before it. Reads on to that
/// frame, and begins again.
void FramePump::findFirstTime(Image& image) {
    constexpr std::ptrdiff_t kMostUntimed = 600;  // ten seconds, or no more may ever come
    std::ptrdiff_t frames = _lastTime.frames;
    while (!_lastTime.time && frames < kMostUntimed && decodeNext(image) == SUCCESS) {
        frames += 1 + _decoder.getFramesSkipped();
        findTimestamp();
    }
    const auto time = _lastTime.time;
    image.releaseReference();  // to the memory of the decoder
    begin();
    _lastTime = {time, -frames};
    _hasSoughtTime = true;
}

/// ISO/IEC 13818-1 clause 2.7.4 wants a time only every 0.7 seconds. The other frames
/// are as damaged as the last that had one, unless the decoder knows worse.
std::optional<std::uint64_t> FramePump::findTimestamp() {
    const bool hasErrors = _decoder.frameHasErrors();
    if (std::uint64_t time = 0; _decoder.getImageTimestamp(time)) {
        _isDamaged = _pictures->isDamaged(time, hasErrors);
        _lastTime = {time};
        return time;
    }
    _isDamaged |= hasErrors;
    _lastTime.frames += 1 + _decoder.getFramesSkipped();
    if (!_lastTime.time) return std::nullopt;
    return _survey.timeOf(*_lastTime.time, _lastTime.frames, _packets->offset());
}

FramePump::StatusEnum FramePump::feed() {
    if (_isDrained) {
        const bool isEndOfFile = _endStatus == END_OF_STREAM && _range.end == codecs::kEndOfFile;
        if (isEndOfFile && _times.isReplaced()) _endStatus = UNSUPPORTED_STREAM;
        return _endStatus;
    }

    if (const auto [packet, time] = std::exchange(_waitingPacket, {}); packet) {
        _pictures->cross(_decoder);
        return give(*packet, time);
    }
    const codecs::mpeg2::PESPacket* packet = _packets->next();
    if (!packet) {
        // The file may have grown since, so only what was there before a second try has failed.
        const std::uint64_t fileSize = _times.fileSize();
        packet = _packets->next();
        if (!packet && _packets->position() < fileSize) return FILE_ERROR;
    }
    // The last pictures of a recording that goes on are shown in order only with those to come.
    if (!packet && isGrowing()) return END_OF_STREAM;

    // Only a packet with a time is known to begin a picture: stopping at another would cut one.
    const bool beginsPicture = packet && packet->hasPresentationTimestamp();
    const bool isOfOtherCodec = packet && !_codec.admits(*packet->getPayload(), beginsPicture);
    if (!packet || isOfOtherCodec || (beginsPicture && _packets->offset() >= _range.end)) {
        _isDrained = true;
        if (isOfOtherCodec) _endStatus = UNSUPPORTED_STREAM;
        return codecs::endVideo(_decoder) ? SUCCESS : DECODE_ERROR;
    }

    const auto time =
        beginsPicture ? std::optional(_times.follow(*_packets, _watch)) : std::nullopt;
    if (_pictures->follow(*packet, _packets->offset(), time, _packets->isAfterLoss())) {
        _waitingPacket = {packet, time};
        return codecs::endVideo(_decoder) ? SUCCESS : DECODE_ERROR;
    }
    return give(*packet, time);
}

FramePump::StatusEnum FramePump::give(const codecs::mpeg2::PESPacket& packet,
                                      std::optional<std::uint64_t> time) {
    if (time) _decoder.setImageTimestamp(*time);
    Buffer& payload = *packet.getPayload();
    const bool taken = payload.getLength() == 0 || _decoder.read(payload, payload.getLength());
    return taken ? SUCCESS : DECODE_ERROR;
}

bool FramePump::endEarly() {
    _isCutShort = !std::exchange(_isDrained, true);
    return _isCutShort && codecs::endVideo(_decoder);
}

/// A recording that loses its oldest slices may become shorter.
bool FramePump::isGrowing() {
    constexpr auto kLongestPause = std::chrono::seconds(5);
    const std::uint64_t before = std::exchange(_knownSize, _times.fileSize());
    if (_knownSize != before) _growthTime = steady_clock::now();
    return _growthTime && steady_clock::now() - *_growthTime < kLongestPause;
}

}  // namespace quarnel::vision
