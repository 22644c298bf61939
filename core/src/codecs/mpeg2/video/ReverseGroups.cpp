#include "core/src/codecs/mpeg2/video/ReverseGroups.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/video/stream/UnitReader.h"
#include "core/src/codecs/stream/StartCodes.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kMostKeptUnits = 64;

}  // namespace

bool ReverseGroups::Unit::startsSequence() const {
    return bytes[kStartCodeLength] == kSequenceCode;
}

bool ReverseGroups::prepend(ByteSpan chunk) {
    if (!_uncut.prepend(chunk)) return false;
    // Only prefixes that begin in the chunk are new, which keeps the search linear.
    std::size_t searchEnd = std::min(chunk.size() + kStartCodeLength - 1, _uncut.size());
    while (const auto start = findLastStartCode(_uncut.bytes().first(searchEnd))) {
        searchEnd = *start;
        const ByteSpan unit = _uncut.bytes().subspan(*start);
        if (unit.size() == kStartCodeLength) continue;
        if (unit[kStartCodeLength] != kSequenceCode && unit[kStartCodeLength] != kPictureCode)
            continue;
        _units.push_front({toBytes(unit), _unitCount++});
        _uncut.dropBack(unit.size());
    }
    return true;
}

void ReverseGroups::clear() {
    *this = ReverseGroups();
}

bool ReverseGroups::gather() {
    while (!_units.empty()) {
        _group.push_front(std::move(_units.back()));
        _units.pop_back();
        if (_group.front().startsSequence()) return true;
    }
    return false;
}

unsigned ReverseGroups::countPictures() const {
    const auto first = std::ranges::find_if_not(_group, &Unit::startsSequence);
    return std::ranges::find_if(first, _group.end(), &Unit::startsSequence) - first;
}

void ReverseGroups::keepFirst(std::size_t count) {
    _group.resize(std::min({count, kMostKeptUnits, _group.size()}));
}

}  // namespace quarnel::codecs::mpeg2
