/*
 * Holds an RTCP SDES packet, a list of sources with typed text items, and converts it from and to
 * chunks aligned to 32-bit words. Lookups by SSRC go through findItems(), which returns the first
 * match. addSource() checks that a source can be encoded before storing it, while readContent()
 * replaces the whole list or, on a damaged body, none of it.
 */
#include "quarnel/protocols/rtp/SDESPacket.h"

#include <algorithm>

#include "core/src/protocols/rtp/Bytes.h"
#include "core/src/protocols/rtp/packets/SourceText.h"

namespace quarnel::protocols::rtp {
namespace {

void writeChunk(Bytes& packet, std::uint32_t ssrc, const SDESPacket::Items& items) {
    ByteWriter out(packet);
    out.u32(ssrc);
    for (const auto& [type, text] : items) writeText(out.u8(type), text);
    out.u8(kEndOfItems);
    // A single five-letter item makes 4 + 2 + 5 + 1 = 12 bytes and needs no fill; with six
    // letters, 13 bytes grow to 16.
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

// The pointer leads into _sources and is good until that list changes.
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
    // An unknown SSRC counts 0 items, so findItems() below cannot return null.
    if (index >= getItemCount(ssrc)) return false;
    std::tie(type, text) = *std::next(findItems(ssrc)->begin(), index);
    return true;
}

bool SDESPacket::getItems(Items& items, std::uint32_t ssrc) const {
    const Items* found = findItems(ssrc);
    if (found) items = *found;
    return found != nullptr;
}

SDESPacket::AddStatusEnum SDESPacket::addSource(std::uint32_t ssrc, const Items& items) {
    if (_sources.size() == MAXIMUM_COUNT) return ADD_STATUS_TOO_MANY_SOURCES;
    if (findItems(ssrc)) return ADD_STATUS_DUPLICATE;
    for (const auto& [type, text] : items) {
        // Such a type would end the list early when the packet is read back.
        if (type == kEndOfItems) return ADD_STATUS_INVALID_ITEM_TYPE;
        if (text.size() > kLongestText) return ADD_STATUS_ITEM_TOO_LONG;
    }
    // Encodes the chunk on trial to learn its size, fill included.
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
        // Fill is skipped ahead of the next chunk, so the last chunk is accepted without it.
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

}  // namespace quarnel::protocols::rtp
