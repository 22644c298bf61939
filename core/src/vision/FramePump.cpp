#include "core/src/vision/FramePump.h"

namespace quarnel::vision {

using enum VideoSource::StatusEnum;

FramePump::FramePump(const VideoTimes& times, unsigned char streamType,
                     codecs::VideoDecoder& decoder)
    : _times(times), _streamType(streamType), _decoder(decoder) {
    restart({});
}

void FramePump::restart(ByteRange range) {
    const unsigned int framesToSkip = _decoder.getFramesToSkip();
    _decoder.reset();
    _decoder.setFramesToSkip(framesToSkip);
    _timestamp.reset();
    _start = range.start;
    _end = range.end;
    _packets.emplace(_times.packets(range.start, codecs::DirectionEnum::FORWARD));
}

FramePump::StatusEnum FramePump::next(Image& image) {
    while (!_decoder.decode(image)) {
        if (const StatusEnum status = feed(); status != SUCCESS) return status;
    }
    std::uint64_t timestamp = 0;
    _timestamp.reset();
    if (_decoder.getImageTimestamp(timestamp)) _timestamp = _times.unwrap(timestamp);
    return SUCCESS;
}

FramePump::StatusEnum FramePump::feed() {
    if (!_packets) return END_OF_STREAM;

    const codecs::mpeg2::PESPacket* packet = _packets->next();
    if (!packet && _packets->position() < _times.fileSize()) return FILE_ERROR;

    // Only a packet with a time is known to begin a picture: stopping at another would cut one.
    const bool beginsPicture = packet && packet->hasPresentationTimestamp();
    if (!packet || (beginsPicture && _packets->offset() >= _end)) {
        _packets.reset();
        return drain() ? SUCCESS : DECODE_ERROR;
    }

    if (beginsPicture) _decoder.setImageTimestamp(packet->getPresentationTimestamp());
    Buffer& payload = *packet->getPayload();
    const bool taken = payload.getLength() == 0 || _decoder.read(payload, payload.getLength());
    return taken ? SUCCESS : DECODE_ERROR;
}

// An MPEG-2 decoder keeps its last pictures until the sequence ends, and few files end theirs.
bool FramePump::drain() {
    constexpr unsigned char kSequenceEndCode[] = {0, 0, 1, 0xB7};
    return _streamType == MPEG2TSVideoSource::MPEG2
               ? _decoder.read(kSequenceEndCode, sizeof kSequenceEndCode)
               : _decoder.flush();
}

}  // namespace quarnel::vision
