/*
 * Holds an RTCP APP packet as a source, a name of up to four characters and free data, and
 * converts it from and to the packet body. The subtype arrives in the header's count field, so
 * readContent() receives it as count.
 */
#include "quarnel/protocols/rtp/APPPacket.h"

#include "core/src/protocols/rtp/Bytes.h"
#include "core/src/protocols/rtp/packets/SourceText.h"

namespace quarnel::protocols::rtp {

bool APPPacket::copy(APPPacket& target) const {
    target = *this;
    return true;
}

bool APPPacket::setSubType(std::uint8_t subType) {
    if (subType > MAXIMUM_COUNT) return false;
    _subType = subType;
    return true;
}

bool APPPacket::setName(const std::string& name) {
    if (name.size() > kNameLength) return false;
    _name = name;
    return true;
}

bool APPPacket::getData(Buffer& out) const {
    return appendBytes(out, _data);
}

bool APPPacket::readContent(ByteSpan content, unsigned int count) {
    ByteReader in(content);
    const std::uint32_t source = in.u32();
    const std::string_view name = in.text(kNameLength);
    if (!in.ok()) return false;
    _subType = static_cast<std::uint8_t>(count);
    _source = source;
    // Short names end in zero bytes. Without one, find() gives npos and all four characters stay.
    _name = name.substr(0, name.find('\0'));
    _data = toBytes(in.rest());
    return true;
}

void APPPacket::writeContent(Bytes& out) const {
    // The subtraction cannot wrap, because setName() and readContent() keep the name within
    // kNameLength.
    ByteWriter(out).u32(_source).text(_name).fill(kNameLength - _name.size()).bytes(_data);
}

}  // namespace quarnel::protocols::rtp
