/*
 * Cuts a stream that is read backwards, chunk by chunk, into units that each start at a sequence
 * or picture header, and collects them into groups that start with a sequence. `prepend` moves
 * finished units from `_uncut` to `_units`, `gather` moves them on to `_group`, and `keepFirst`
 * trims the group before the next one is put in front.
 */
#include "core/src/codecs/mpeg2/video/ReverseGroups.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/video/stream/UnitReader.h"
#include "core/src/codecs/stream/StartCodes.h"
#include "libs/bytes/BitReader.h"
#include "quarnel/codecs/mpeg2/video/Picture.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kMostKeptUnits = 64;

}  // namespace

bool ReverseGroups::Unit::startsSequence() const {
    // `prepend` makes no unit without this byte.
    return bytes[kStartCodeLength] == kSequenceCode;
}

// ISO/IEC 13818-2, 6.2.3.1. The extension comes right after the picture header; MPEG-1 has none.
bool ReverseGroups::Unit::isField() const {
    constexpr unsigned kCodingExtension = 8;
    const auto extension = findStartCode(bytes, kStartCodeLength);
    if (!extension) return false;
    bytes::BitReader bits(ByteSpan(bytes).subspan(*extension + kStartCodeLength));
    if (bits.read(8) != kExtensionCode || bits.read(4) != kCodingExtension) return false;
    bits.skip(18);  // the range of the vectors, and the precision
    return bits.read(2) != Picture::STRUCTURE_FRAME;
}

bool ReverseGroups::prepend(ByteSpan chunk) {
    if (!_uncut.prepend(chunk)) return false;
    // Only prefixes that begin in the chunk are new, which keeps the search linear.
    std::size_t searchEnd = std::min(chunk.size() + kStartCodeLength - 1, _uncut.size());
    while (const auto start = findLastStartCode(_uncut.bytes().first(searchEnd))) {
        searchEnd = *start;
        const ByteSpan unit = _uncut.bytes().subspan(*start);
        // The code byte is missing and will not follow, as later chunks go in front.
        if (unit.size() == kStartCodeLength) continue;
        if (unit[kStartCodeLength] != kSequenceCode && unit[kStartCodeLength] != kPictureCode) {
            continue;
        }
        _units.push_front({toBytes(unit), _unitCount++});
        _uncut.dropBack(unit.size());
    }
    return true;
}

void ReverseGroups::clear() {
    *this = ReverseGroups();
}

// On false, the units moved so far stay in the group, and a later call continues in front of them.
bool ReverseGroups::gather() {
    while (!_units.empty()) {
        _group.push_front(std::move(_units.back()));
        _units.pop_back();
        if (_group.front().startsSequence()) return true;
    }
    return false;
}

unsigned ReverseGroups::countFrames() const {
    const auto first = std::ranges::find_if_not(_group, &Unit::startsSequence);
    const auto end = std::ranges::find_if(first, _group.end(), &Unit::startsSequence);
    // Two fields make one frame: 12 pictures, 4 of them fields, count as 10.
    return end - first - std::ranges::count_if(first, end, &Unit::isField) / 2;
}

void ReverseGroups::keepFirst(std::size_t count) {
    _group.resize(std::min({count, kMostKeptUnits, _group.size()}));
}

}  // namespace quarnel::codecs::mpeg2
