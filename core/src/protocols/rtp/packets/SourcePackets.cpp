/*
 * Implements the RTCP packets that describe sources, announce their leaving or carry application
 * data: SDES, BYE and APP. RTCPPacket handles the header and padding; readContent() gets the body
 * with the header's count, and writeContent() appends the body. The helpers at the top give SDES
 * and BYE the same text format and word alignment. The readers parse into locals and store them
 * once the body proves complete, so a failed read changes nothing.
 */
#include <algorithm>

#include "core/src/protocols/rtp/Bytes.h"
#include "quarnel/protocols/rtp/APPPacket.h"
#include "quarnel/protocols/rtp/BYEPacket.h"
#include "quarnel/protocols/rtp/SDESPacket.h"

namespace quarnel::protocols::rtp {
namespace {

// A text goes out behind a one-byte length, which sets this limit.
constexpr std::size_t kLongestText = 255;
constexpr std::size_t kNameLength = 4;
constexpr std::uint8_t kEndOfItems = 0;

// Unsigned negation gives the distance to the next multiple of four: 13 gives 3 and 16 gives 0.
std::size_t bytesToWordEnd(std::size_t position) {
    return -position % 4;
}

// Callers have to keep text within kLongestText, or the cast would cut its length.
void writeText(ByteWriter& out, const std::string& text) {
    out.u8(static_cast<std::uint8_t>(text.size())).text(text);
}

void writeChunk(Bytes& packet, std::uint32_t ssrc, const SDESPacket::Items& items) {
    ByteWriter out(packet);
    out.u32(ssrc);
    for (const auto& [type, text] : items) writeText(out.u8(type), text);
    // The terminator is written even for an empty list, so such a chunk takes 4 + 1 bytes and 3 of
    // fill.
    out.u8(kEndOfItems);
    out.fill(bytesToWordEnd(out.size()));
}

}  // namespace

bool SDESPacket::copy(SDESPacket& target) const {
    target = *this;
    return true;
}

std::uint32_t SDESPacket::getSSRCCSRC(unsigned int index) const {
    return index < _sources.size() ? _sources[index].ssrc : 0;
}

// If a packet that was read repeats an SSRC, the first entry wins. Changes to _sources invalidate
// the pointer.
const SDESPacket::Items* SDESPacket::findItems(std::uint32_t ssrc) const {
    const auto source = std::ranges::find(_sources, ssrc, &SourceStruct::ssrc);
    return source == _sources.end() ? nullptr : &source->items;
}

unsigned int SDESPacket::getItemCount(std::uint32_t ssrc) const {
    const Items* items = findItems(ssrc);
    return items ? static_cast<unsigned int>(items->size()) : 0;
}

bool SDESPacket::getItem(std::uint8_t& type, std::string& text, std::uint32_t ssrc,
                         unsigned int index) const {
    if (index >= getItemCount(ssrc)) return false;
    // The check above has ruled out null, since an unknown SSRC has no items.
    std::tie(type, text) = *std::next(findItems(ssrc)->begin(), index);
    return true;
}

bool SDESPacket::getItems(Items& items, std::uint32_t ssrc) const {
    const Items* found = findItems(ssrc);
    if (found) items = *found;
    return found != nullptr;
}

// The first check that fails sets the status, and _sources changes after the last one.
SDESPacket::AddStatusEnum SDESPacket::addSource(std::uint32_t ssrc, const Items& items) {
    if (_sources.size() == MAXIMUM_COUNT) return ADD_STATUS_TOO_MANY_SOURCES;
    if (findItems(ssrc)) return ADD_STATUS_DUPLICATE;
    for (const auto& [type, text] : items) {
        // Zero marks the end of a chunk's items and would hide the rest from readContent().
        if (type == kEndOfItems) return ADD_STATUS_INVALID_ITEM_TYPE;
        if (text.size() > kLongestText) return ADD_STATUS_ITEM_TOO_LONG;
    }
    Bytes chunk;
    writeChunk(chunk, ssrc, items);
    if (getRoom() < chunk.size()) return ADD_STATUS_TOO_LONG;
    _sources.push_back({ssrc, items});
    return ADD_STATUS_OK;
}

bool SDESPacket::removeSource(std::uint32_t ssrc) {
    return std::erase_if(_sources, [&](const auto& source) { return source.ssrc == ssrc; }) != 0;
}

bool SDESPacket::readContent(ByteSpan content, unsigned int count) {
    ByteReader in(content);
    std::vector<SourceStruct> sources(count);
    for (SourceStruct& source : sources) {
        // After a chunk that ends at 13 the next one starts at 16; the first starts at 0 and skips
        // nothing.
        in.skip(bytesToWordEnd(in.position()));
        source.ssrc = in.u32();
        while (const std::uint8_t type = in.u8()) source.items.emplace_back(type, in.text(in.u8()));
    }
    if (in.ok()) _sources = std::move(sources);
    return in.ok();
}

void SDESPacket::writeContent(Bytes& out) const {
    for (const SourceStruct& source : _sources) writeChunk(out, source.ssrc, source.items);
}

bool BYEPacket::copy(BYEPacket& target) const {
    target = *this;
    return true;
}

std::uint32_t BYEPacket::getSSRCCSRC(unsigned int index) const {
    return index < _sources.size() ? _sources[index] : 0;
}

bool BYEPacket::setSSRCCSRCs(const std::list<std::uint32_t>& sources) {
    if (sources.size() > MAXIMUM_COUNT) return false;
    _sources.assign(sources.begin(), sources.end());
    return true;
}

bool BYEPacket::getReasonForLeaving(std::string& reason) const {
    reason = _reason;
    return !reason.empty();
}

bool BYEPacket::setReasonForLeaving(const std::string& reason) {
    if (reason.size() > kLongestText) return false;
    _reason = reason;
    return true;
}

bool BYEPacket::readContent(ByteSpan content, unsigned int count) {
    ByteReader in(content);
    std::vector<std::uint32_t> sources(count);
    for (std::uint32_t& source : sources) source = in.u32();
    // The length byte is read if something follows the sources; otherwise the reason is empty.
    const std::string_view reason = in.atEnd() ? "" : in.text(in.u8());
    if (!in.ok()) return false;
    _sources = std::move(sources);
    _reason = reason;
    return true;
}

void BYEPacket::writeContent(Bytes& out) const {
    ByteWriter writer(out);
    for (const std::uint32_t source : _sources) writer.u32(source);
    // An empty reason is left out altogether, without a length byte, and reads back as empty.
    if (!_reason.empty()) writeText(writer, _reason);
    writer.fill(bytesToWordEnd(writer.size()));
}

bool APPPacket::copy(APPPacket& target) const {
    target = *this;
    return true;
}

bool APPPacket::setSubType(std::uint8_t subType) {
    // The subtype shares the header bits that hold a count in the other packets, hence the same
    // limit.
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
    // Drops the zero fill, so the four bytes 'a', 'b', 0, 0 become the name "ab".
    _name = name.substr(0, name.find('\0'));
    _data = toBytes(in.rest());
    return true;
}

void APPPacket::writeContent(Bytes& out) const {
    // The fill brings a short name to four bytes; a _name longer than that would make the
    // subtraction wrap.
    ByteWriter(out).u32(_source).text(_name).fill(kNameLength - _name.size()).bytes(_data);
}

}  // namespace quarnel::protocols::rtp
