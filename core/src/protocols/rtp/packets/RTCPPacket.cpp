/*
 * Reads and writes what RTCP packets share, the 4-byte header and the trailing padding, and leaves
 * the body to readContent() and writeContent() of the packet types. encode() builds the bytes
 * afresh on each call; read() also keeps a copy so that getLength() can tell whether the packet
 * has changed since.
 */
#include "quarnel/protocols/rtp/RTCPPacket.h"

#include "core/src/protocols/rtp/Bytes.h"

namespace quarnel::protocols::rtp {

bool RTCPPacket::read(const unsigned char* data, unsigned int length) {
    if (!data) return false;
    ByteReader in(data, length);
    const std::uint8_t first = in.u8();
    const std::uint8_t type = in.u8();
    // The length field counts the words after the header, so 6 means 24 bytes. Data past them is
    // left alone, as another packet may follow.
    const ByteSpan body = in.bytes(4 * in.u16());
    if (!in.ok() || first >> 6 != getVersion() || type != _type) return false;

    std::uint8_t padding = 0;
    if (first & 0x20) {
        // The last byte counts the padding, itself included, so 0 is invalid.
        padding = body.empty() ? 0 : body.back();
        if (padding == 0 || padding > body.size()) return false;
    }
    if (!readContent(body.first(body.size() - padding), first & MAXIMUM_COUNT)) return false;
    _paddingLength = padding;
    _lengthAsRead = static_cast<std::uint16_t>(body.size() / 4);
    // Comes last because encode() uses the content and padding just stored.
    _encodingAsRead = encode();
    return true;
}

Bytes RTCPPacket::encode() const {
    Bytes packet;
    ByteWriter out(packet);
    out.u8(getVersion() << 6 | getPadding() << 5 | getCount()).u8(_type).u16(0);
    writeContent(packet);
    // Only a packet that was read with padding of an odd length needs this to end on a word.
    out.fill(-(packet.size() + _paddingLength) % 4);
    if (getPadding()) out.fill(_paddingLength - 1).u8(_paddingLength);
    out.patch(2, static_cast<std::uint16_t>(packet.size() / 4 - 1));
    return packet;
}

bool RTCPPacket::write(Buffer& out) const {
    return appendBytes(out, encode());
}

std::uint16_t RTCPPacket::getLength() const {
    const Bytes packet = encode();
    // An unchanged packet reports the length it arrived with, which can exceed a new encoding:
    // BYE, for one, ignores bytes after its reason.
    return packet == _encodingAsRead ? _lengthAsRead : bytes::load<std::uint16_t>(&packet[2]);
}

bool RTCPPacket::setPadding(std::uint8_t length) {
    // The present padding is replaced, so its length counts as available.
    if (length % 4 != 0 || length > 4 * getRoom() + _paddingLength) return false;
    _paddingLength = length;
    return true;
}

bool RTCPPacket::setWords(Bytes& field, const Buffer& data) const {
    if (data.getLength() % 4 != 0 || data.getLength() / 4 > getRoom()) return false;
    field = peekBytes(data);
    return true;
}

}  // namespace quarnel::protocols::rtp
