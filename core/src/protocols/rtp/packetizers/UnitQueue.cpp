/*
 * Finds start codes in a growing byte window and records units as position ranges, without copying
 * them out. append() frees what is no longer needed, adds the input and lets cut() search on from
 * _searched; finish() closes what is still open. Positions count from the start of the stream, so
 * _windowBegin is subtracted to reach the bytes.
 */
#include "core/src/protocols/rtp/packetizers/UnitQueue.h"

#include <utility>

#include "core/src/codecs/stream/StartCodes.h"

namespace quarnel::protocols::rtp {

using codecs::kStartCodeLength;

bool UnitQueue::append(ByteSpan bytes) {
    dropUsedBytes();
    if (!_window.append(bytes)) return false;
    cut();
    return true;
}

void UnitQueue::finish() {
    closeUnit(inputEnd());
    // Keeps later input from forming a start code together with bytes from before the end.
    _searched = inputEnd();
}

ByteSpan UnitQueue::operator[](std::size_t index) const {
    const Range& unit = _units[index];
    return _window.bytes().subspan(unit.begin - _windowBegin, unit.end - unit.begin);
}

void UnitQueue::dropUsedBytes() {
    const std::uint64_t needed = empty() ? _openUnit.value_or(_searched) : _units.front().begin;
    _window.dropFront(needed - _windowBegin);
    _windowBegin = needed;
}

void UnitQueue::cut() {
    // In H.264 three zeros also end a unit. In MPEG the byte after the prefix is the unit's code,
    // and never begins another prefix.
    const bool isH264 = _syntax == Syntax::H264;
    const std::size_t codeLength = isH264 ? kStartCodeLength : kStartCodeLength + 1;
    const ByteSpan bytes = _window.bytes();

    while (_searched + kStartCodeLength <= inputEnd()) {
        const std::uint8_t lowest = isH264 && _openUnit ? 0 : 1;
        const auto found = codecs::findZeroPair(bytes, _searched - _windowBegin, lowest, 1);
        if (!found) {
            // The last two bytes may begin a prefix that the next input completes, so they are
            // searched again.
            _searched = inputEnd() - (kStartCodeLength - 1);
            return cutPieces(_searched);
        }
        _searched = _windowBegin + *found;
        closeUnit(_searched);
        // Three zeros closed the unit but start none. With no unit open the next search accepts
        // only 00 00 01, so the loop moves on.
        if (bytes[*found + 2] == 0) continue;
        _openUnit = isH264 ? _searched + kStartCodeLength : _searched;
        _searched += codeLength;
    }
}

void UnitQueue::closeUnit(std::uint64_t end) {
    cutPieces(end);
    const std::size_t shortest = _syntax == Syntax::H264 ? 1 : kStartCodeLength + 1;
    // Drops what is too short to be a unit, such as nothing between two adjacent H.264 start
    // codes.
    if (_openUnit && end - *_openUnit >= shortest) {
        _units.push_back({*_openUnit, end, _isOpenUnitWhole, true});
    }
    _openUnit.reset();
    _isOpenUnitWhole = true;
}

void UnitQueue::cutPieces(std::uint64_t reach) {
    // `reach` can lie before a unit that has just opened, where the unsigned difference would
    // wrap. A remainder of exactly the longest piece stays open, as it may be the last: 2000 bytes
    // at 1000 a piece queue only one here.
    while (_openUnit && reach > *_openUnit && reach - *_openUnit > _longestPiece) {
        const std::uint64_t end = *_openUnit + _longestPiece;
        _units.push_back({*_openUnit, end, std::exchange(_isOpenUnitWhole, false), false});
        _openUnit = end;
    }
}

}  // namespace quarnel::protocols::rtp
