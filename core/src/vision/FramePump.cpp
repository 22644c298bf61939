#include "core/src/vision/FramePump.h"

namespace quarnel::vision {

using enum VideoSource::StatusEnum;

FramePump::FramePump(std::shared_ptr<codecs::ByteSource> input, VideoStream stream,
                     codecs::VideoDecoder& decoder)
    : _input(std::move(input)), _stream(stream), _decoder(decoder) {
    restart(0, codecs::kEndOfFile);
}

void FramePump::restart(std::uint64_t start, std::uint64_t end) {
    const codecs::Container container{codecs::mpeg2::SystemUtilities::TRANSPORT_STREAM,
                                      _stream.pid};
    _decoder.reset();
    _timestamp.reset();
    _end = end;
    _packets.emplace(_input, container, start, codecs::DirectionEnum::FORWARD);
}

FramePump::StatusEnum FramePump::next(Image& image) {
    while (!_decoder.decode(image)) {
        if (const StatusEnum status = feed(); status != SUCCESS) return status;
    }
    std::uint64_t timestamp = 0;
    _timestamp = _decoder.getImageTimestamp(timestamp) ? std::optional(timestamp) : std::nullopt;
    return SUCCESS;
}

FramePump::StatusEnum FramePump::feed() {
    if (!_packets) return END_OF_STREAM;

    const codecs::mpeg2::PESPacket* packet = _packets->next();
    if (!packet && _packets->position() < _input->size()) return FILE_ERROR;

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
    return _stream.type == MPEG2TSVideoSource::MPEG2
               ? _decoder.read(kSequenceEndCode, sizeof kSequenceEndCode)
               : _decoder.flush();
}

}  // namespace quarnel::vision
