/*
 * Assembles one data-bin from messages that may come in any order, repeat or overlap. update()
 * vets a message and hands its bytes to add(), which keeps _ranges sorted by start offset with a
 * gap between neighbours. The last range therefore gives getLength(), while getData() yields only
 * what runs on from offset 0. The serial form is one flat block plus a list of ranges, from which
 * deserializeRanges() rebuilds the map through add().
 */
#include "quarnel/protocols/jpip/Bin.h"

#include <algorithm>
#include <climits>
#include <new>

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel::protocols::jpip {

namespace {

using codecs::Bytes;

/// The serial form may be this much longer than twice the bytes received.
constexpr std::size_t kGapAllowance = 4096;

std::size_t endOf(const std::pair<const unsigned int, Bytes>& range) {
    return range.first + range.second.size();
}

}  // namespace

std::optional<Bin::TypeEnum> Bin::getTypeOfClass(unsigned int classID) {
    // Classes 0 and 1 share a type, as do 4 and 5, so either class fills the same bin. An unlisted
    // class such as 3 yields nullopt, which matches no bin.
    switch (classID) {
        case 0:
        case 1: return PRECINCT;
        case 2: return TILE_HEADER;
        case 4:
        case 5: return TILE;
        case 6: return MAIN_HEADER;
        case 8: return METADATA;
        default: return std::nullopt;
    }
}

unsigned int Bin::getLength() const {
    return _ranges.empty() ? 0 : endOf(*_ranges.rbegin());
}

bool Bin::update(const Message& message) {
    return checks::guarded([&] {
        if (!message.isValid() || message.isEndOfRequest() || message.getBinID() != _id ||
            getTypeOfClass(message.getClassID()) != _type) {
            return false;
        }
        const std::size_t end =
            std::size_t{message.getMessageOffset()} + message.getMessageLength();
        // A complete bin takes repeats but nothing beyond its known length. An incomplete one may
        // grow up to UINT_MAX, the most that getLength() can return.
        if (end > (isComplete() ? getLength() : UINT_MAX)) return false;
        Bytes bytes(message.getMessageLength());
        message.getData(bytes.data());
        add(message.getMessageOffset(), std::move(bytes));
        _lastByte |= message.containsLastByte();
        return true;
    });
}

/// Grows the range that reaches `offset`, or starts one, and joins it with those that it then
/// meets.
void Bin::add(unsigned int offset, Bytes bytes) {
    auto next = _ranges.upper_bound(offset);
    // Touching is enough: a range of 10 bytes from 0 ends at 10, so bytes at offset 10 extend it.
    // If a range is started instead, `bytes` is moved from and must not be read below.
    const bool continues = next != _ranges.begin() && endOf(*std::prev(next)) >= offset;
    const auto range =
        continues ? std::prev(next) : _ranges.emplace_hint(next, offset, std::move(bytes));
    Bytes& data = range->second;
    if (continues) {
        const std::size_t start = offset - range->first;
        data.resize(std::max(data.size(), start + bytes.size()));
        std::ranges::copy(bytes, data.begin() + start);
    }
    for (; next != _ranges.end() && next->first <= endOf(*range); next = _ranges.erase(next)) {
        // Only the tail that the grown range lacks is appended, so newer bytes win. If the range
        // ends at 14 and the next holds 5 bytes from 12, overlap is 2 and 3 bytes are added, up to
        // 17. A range that is wholly covered adds nothing.
        const std::size_t overlap = std::min(endOf(*range) - next->first, next->second.size());
        data.insert(data.end(), next->second.begin() + overlap, next->second.end());
    }
}

bool Bin::copy(Bin& target) const try {
    target = *this;
    return true;
} catch (const std::bad_alloc&) {
    target.clear();
    return false;
}

bool Bin::getData(Buffer& data) const {
    const auto first = _ranges.find(0);
    return isValid() && first != _ranges.end() && !first->second.empty() &&
           codecs::appendBytes(data, first->second);
}

bool Bin::serialize(Serializer& serializer) const {
    std::size_t limit = kGapAllowance;
    for (const auto& [offset, bytes] : _ranges) limit += 2 * bytes.size();
    Bytes data;
    std::vector<std::pair<unsigned int, unsigned int>> kept;
    for (const auto& [offset, bytes] : _ranges) {
        // The first range too far out ends the loop, since the rest lie further still. With 1000
        // bytes at 0 and 500 at 10000, the limit is 4096 + 3000 = 7096, so the second is dropped
        // and the last-byte mark with it.
        if (offset > limit) break;
        data.resize(offset);
        data.insert(data.end(), bytes.begin(), bytes.end());
        kept.emplace_back(offset, bytes.size());
    }

    const unsigned int length = data.size(), count = kept.size();
    return serializer.serializeAll(isValid() && count > 0, isComplete(),
                                   _lastByte && count == _ranges.size(), _id,
                                   static_cast<unsigned char>(_type), length) &&
           (length == 0 || serializer.serialize(data.data(), length)) &&
           serializer.serialize(count) && std::ranges::all_of(kept, [&](const auto& range) {
               return serializer.serializeAll(range.first, range.second);
           });
}

bool Bin::deserialize(Deserializer& deserializer) {
    clear();
    bool valid = false, complete = false;  // Both follow from the rest.
    unsigned char type = 0;
    unsigned int length = 0;
    Bytes data;
    if (!deserializer.deserializeAll(valid, complete, _lastByte, _id, type, length) ||
        type > METADATA || !deserializer.deserialize(data, length) ||
        !deserializeRanges(deserializer, data)) {
        clear();
        return false;
    }
    _type = static_cast<TypeEnum>(type);
    return true;
}

bool Bin::deserializeRanges(Deserializer& deserializer, const Bytes& data) {
    unsigned int count = 0;
    if (!deserializer.deserialize(count)) return false;
    for (unsigned int offset = 0, length = 0; count > 0; --count) {
        // Ranges must be in order, must not overlap and must lie inside `data`. One that starts
        // exactly at the current length is allowed, and add() joins it to the one before.
        if (!deserializer.deserializeAll(offset, length) || offset < getLength() ||
            std::size_t{offset} + length > data.size()) {
            return false;
        }
        add(offset, codecs::toBytes(std::span(data).subspan(offset, length)));
    }
    // The last range has to end where the block does, so a list without ranges needs an empty
    // block.
    return getLength() == data.size();
}

}  // namespace quarnel::protocols::jpip
