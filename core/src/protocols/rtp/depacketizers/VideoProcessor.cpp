/*
 * Holds what the video depacketizers share: setup, the size limit and the queue of finished
 * pictures. process hands each payload to the format's processPayload, which gathers bytes in
 * _picture through append and queues them with addPicture; write then gives them out, oldest
 * first. Nothing is processed until one of the two setups has succeeded.
 */
#include "quarnel/protocols/rtp/VideoProcessor.h"

#include <utility>

#include "core/src/protocols/rtp/Bytes.h"
#include "core/src/protocols/text/Text.h"

namespace quarnel::protocols::rtp {

bool VideoProcessor::initialize(const sdp::MediaDescription& description) {
    reset();
    std::string type;
    _initialized = description.getType(type) && type == "video" && processAttributes(description);
    return _initialized;
}

bool VideoProcessor::start(unsigned int clockRate) {
    reset();
    _clockRate = clockRate;
    return _initialized = true;
}

bool VideoProcessor::processAttributes(const sdp::MediaDescription& description) {
    std::list<std::string> attributes;
    description.getAttributes(attributes);
    for (const std::string& attribute : attributes) {
        const auto [name, value, found] = text::cut(attribute, ':');
        if (found && name == "rtpmap" && !processRTPMapAttribute(value)) return false;
        if (found && name == "fmtp" && !processFMTPAttribute(value)) return false;
    }
    return true;
}

bool VideoProcessor::processRTPMapAttribute(std::string_view value) {
    // "96 H264/90000" splits into "H264" and "90000". Another encoding refuses the whole
    // description, while a rate that does not parse leaves the old one.
    const auto parts = text::split(text::cut(value, ' ').after, '/');
    // RFC 4855 section 3.
    if (!text::isSameName(parts[0], _encoding)) return false;
    if (parts.size() > 1) {
        _clockRate = text::parseInteger<unsigned int>(parts[1]).value_or(_clockRate);
    }
    return true;
}

bool VideoProcessor::process(const RTPPacket& packet) {
    return _initialized && packet.getPayload() &&
           processPayload(codecs::takeUnreadBytes(*packet.getPayload()), packet);
}

bool VideoProcessor::append(Bytes& assembly, ByteSpan bytes) {
    // An assembly that grows too long is dropped whole, since a part of it would be of no use.
    if (assembly.size() + bytes.size() > MAXIMUM_BUFFERED_LENGTH) {
        assembly.clear();
        return false;
    }
    ByteWriter(assembly).bytes(bytes);
    return true;
}

bool VideoProcessor::addPicture(std::uint32_t timestamp) {
    // This empties _picture even when the queue then refuses it, so the next one starts afresh.
    Picture picture{timestamp, std::exchange(_picture, {})};
    if (_queueCost + picture.cost() > MAXIMUM_BUFFERED_LENGTH) return false;
    _queueCost += picture.cost();
    _queue.push_back(std::move(picture));
    return true;
}

bool VideoProcessor::write(Buffer& out, std::uint32_t& timestamp) {
    // A picture leaves the queue only after its bytes are in the output, so a failed write does
    // not lose it.
    if (_queue.empty() || !appendBytes(out, _queue.front().bytes)) return false;
    timestamp = _queue.front().timestamp;
    _queueCost -= _queue.front().cost();
    _queue.pop_front();
    return true;
}

}  // namespace quarnel::protocols::rtp
