/*
 * Parses and serializes RTP packets: a fixed header, contributing sources, an optional extension,
 * the payload and optional padding. Header fields live in _header, while the payload sits in the
 * buffer that _payload points to, without which reading, writing and copying fail. read() builds a
 * new header aside and stores it once the checks pass, so a malformed packet leaves the old state
 * in place.
 */
#include "quarnel/protocols/rtp/RTPPacket.h"

#include "core/src/protocols/rtp/Bytes.h"

namespace quarnel::protocols::rtp {
namespace {

constexpr std::size_t kFixedHeaderLength = 12;
constexpr std::size_t kMaximumCSRCs = 15;

}  // namespace

bool RTPPacket::read(const unsigned char* data, unsigned int length) {
    if (!_payload || !data) return false;
    ByteReader in(data, length);
    const std::uint8_t first = in.u8();
    const std::uint8_t second = in.u8();
    // Members of a braced list are initialized in order, so these reads have to follow the order
    // on the wire.
    Header header{.padding = (first & 0x20) != 0,
                  .extension = (first & 0x10) != 0,
                  .marker = (second & 0x80) != 0,
                  .payloadType = static_cast<std::uint8_t>(second & 0x7F),
                  .sequenceNumber = in.u16(),
                  .timestamp = in.u32(),
                  .ssrc = in.u32()};
    header.csrcs.resize(first & 0x0F);
    for (std::uint32_t& source : header.csrcs) source = in.u32();
    if (header.extension) {
        header.extensionValue = in.u16();
        // The extension length counts 32-bit words: 2 stands for 8 bytes.
        header.extensionData = toBytes(in.bytes(4 * in.u16()));
    }
    if (!in.ok() || first >> 6 != 2) return false;
    if (header.padding) {
        // in.ok() has shown that the 12 fixed bytes exist, so length - 1 is a valid index. The
        // count may equal what remains, which leaves an empty payload.
        header.paddingLength = data[length - 1];
        if (header.paddingLength == 0 || header.paddingLength > in.remaining()) return false;
    }

    _header = std::move(header);
    _payload->clear();
    return appendBytes(*_payload, in.bytes(in.remaining() - _header.paddingLength));
}

bool RTPPacket::write(Buffer& out) const {
    if (!_payload) return false;
    Bytes header;
    header.reserve(kFixedHeaderLength);
    ByteWriter writer(header);
    // Version 2 with no flags and no sources gives 0x80 as the first byte.
    writer.u8(_header.version << 6 | _header.padding << 5 | _header.extension << 4 | getCSRCCount())
        .u8(_header.marker << 7 | (_header.payloadType & 0x7F))
        .u16(_header.sequenceNumber)
        .u32(_header.timestamp)
        .u32(_header.ssrc);
    for (const std::uint32_t source : _header.csrcs) writer.u32(source);
    if (_header.extension) {
        writer.u16(_header.extensionValue)
            .u16(getHeaderExtensionLength())
            .bytes(_header.extensionData);
    }

    // A padding length of 4 gives FF FF FF 04, as the last byte counts itself too.
    Bytes padding(_header.padding ? _header.paddingLength : 0, 0xFF);
    if (!padding.empty()) padding.back() = _header.paddingLength;

    const unsigned int length = _payload->getLength();
    return appendBytes(out, header) &&
           (length == 0 || _payload->peek(out, length) == static_cast<int>(length)) &&
           appendBytes(out, padding);
}

bool RTPPacket::copy(RTPPacket& target) const {
    if (!_payload || !target._payload) return false;
    target._header = _header;
    return target.setPayload(*_payload);
}

std::uint32_t RTPPacket::getCSRC(unsigned int index) const {
    return index < _header.csrcs.size() ? _header.csrcs[index] : 0;
}

bool RTPPacket::setCSRC(const std::list<std::uint32_t>& sources) {
    // The header has four bits for the number of sources.
    if (sources.size() > kMaximumCSRCs) return false;
    _header.csrcs.assign(sources.begin(), sources.end());
    return true;
}

std::uint16_t RTPPacket::getHeaderExtensionLength() const {
    return static_cast<std::uint16_t>(_header.extensionData.size() / 4);
}

bool RTPPacket::getHeaderExtension(Buffer& out) const {
    return appendBytes(out, _header.extensionData);
}

bool RTPPacket::setHeaderExtension(const Buffer& data) {
    // The data has to fill whole words, and their number has to fit 16 bits. The extension flag
    // stays as it is, and write() leaves the data out while that flag is clear.
    if (data.getLength() % 4 != 0 || data.getLength() / 4 > UINT16_MAX) return false;
    _header.extensionData = peekBytes(data);
    return true;
}

bool RTPPacket::setPayload(const Buffer& payload) {
    if (!_payload) return false;
    // Clearing first would destroy the payload when the packet is given its own buffer.
    if (_payload == &payload) return true;
    _payload->clear();
    return payload.copy(*_payload);
}

}  // namespace quarnel::protocols::rtp
