#include "quarnel/codecs/h264/NALUDecoder.h"

#include <algorithm>
#include <limits>

#include "core/src/codecs/stream/ByteWindow.h"
#include "core/src/codecs/stream/StartCodes.h"

namespace quarnel::codecs::h264 {
namespace {

constexpr std::size_t kLongestUnit = std::numeric_limits<unsigned int>::max();
/// How much of a start code a chunk's edge can cut off.
constexpr std::size_t kPartialStartCode = kStartCodeLength - 1;

}  // namespace

/// Holds the input, and finds the bytes between its start codes.
class NALUDecoder::Scanner {
public:
    struct Unit {
        ByteSpan bytes;
        std::uint64_t offset;
    };

    DirectionEnum direction = DirectionEnum::FORWARD;
    /// Forwards the offset of the first held byte, backwards the one past the last.
    std::uint64_t baseOffset = 0;
    bool busy = false;
    bool ended = false;

    void reset() {
        _held.clear();
        _searched = 0;
        _afterZero = busy = ended = false;
    }

    bool take(ByteSpan chunk) {
        if (chunk.empty()) return true;
        if (_held.size() + chunk.size() > kLongestUnit) reset();
        busy = direction == DirectionEnum::FORWARD ? _held.append(chunk) : _held.prepend(chunk);
        if (!busy) reset();
        return busy;
    }

    std::optional<Unit> next() {
        if (_held.size() < kStartCodeLength) return std::nullopt;
        return direction == DirectionEnum::FORWARD ? nextForward() : nextBackward();
    }

private:
    std::optional<Unit> nextForward() {
        const auto start = findStartCode(_held.bytes());
        advance(start.value_or(_held.size() - kPartialStartCode));
        if (!start) return std::nullopt;

        const ByteSpan bytes = _held.bytes();
        const auto boundary = findZeroPair(bytes, std::max(_searched, kStartCodeLength), 0, 1);
        if (!boundary && !ended) {
            _searched = bytes.size() - kPartialStartCode;
            return std::nullopt;
        }
        const std::size_t end = boundary.value_or(bytes.size());
        const Unit unit{bytes.first(end).subspan(kStartCodeLength), baseOffset - _afterZero};
        advance(end);
        return unit;
    }

    // Between two units, the held bytes end with the start code of the later one.
    std::optional<Unit> nextBackward() {
        const auto later = findLastStartCode(_held.bytes());
        retreatTo(later ? *later + kStartCodeLength : kPartialStartCode);
        if (!later) return std::nullopt;

        const ByteSpan bytes = _held.bytes();
        const auto start =
            findLastStartCode(bytes.first(bytes.size() - std::max(_searched, kStartCodeLength)));
        // A start code at the very front may yet turn out to have four bytes.
        if (!start || (*start == 0 && !ended)) {
            _searched = bytes.size() - kStartCodeLength;
            return std::nullopt;
        }
        const std::size_t body = *start + kStartCodeLength;
        const bool afterZero = *start > 0 && bytes[*start - 1] == 0;
        retreatTo(body);
        return Unit{withoutTrailingZeros(bytes.first(*later).subspan(body)),
                    baseOffset - kStartCodeLength - afterZero};
    }

    void advance(std::size_t count) {
        if (count == 0) return;
        _afterZero = _held.bytes()[count - 1] == 0;
        _held.dropFront(count);
        baseOffset += count;
        _searched = 0;
    }

    void retreatTo(std::size_t size) {
        if (size == _held.size()) return;
        baseOffset -= _held.size() - size;
        _held.dropBack(_held.size() - size);
        _searched = 0;
    }

    ByteWindow _held;
    /// How far the search for the unit's other end has come, so that no chunk is searched twice.
    std::size_t _searched = 0;
    bool _afterZero = false;  ///< Whether the byte before the held ones is 0.
};

NALUDecoder::NALUDecoder() : _scanner(std::make_unique<Scanner>()) {}
NALUDecoder::~NALUDecoder() = default;

void NALUDecoder::setDirection(DirectionEnum direction) {
    if (direction == _scanner->direction) return;
    reset();
    _scanner->direction = direction;
}

DirectionEnum NALUDecoder::getDirection() const {
    return _scanner->direction;
}
void NALUDecoder::setBaseOffset(std::uint64_t offset) {
    _scanner->baseOffset = offset;
}
void NALUDecoder::reset() {
    _scanner->reset();
}

bool NALUDecoder::read(const unsigned char* data, unsigned int length) {
    return data && !_scanner->busy && _scanner->take({data, length});
}

bool NALUDecoder::read(Buffer& data, unsigned int length) {
    if (_scanner->busy) return false;
    const auto chunk = takeBytes(data, length);
    return chunk && _scanner->take(*chunk);
}

bool NALUDecoder::flush() {
    if (_scanner->busy) return false;
    _scanner->busy = _scanner->ended = true;
    return true;
}

bool NALUDecoder::decode(NALU& unit, std::uint64_t& offset) {
    if (!_scanner->busy) return false;
    while (const auto found = _scanner->next()) {
        if (unit.set(found->bytes.data(), static_cast<unsigned int>(found->bytes.size()), false)) {
            offset = found->offset;
            return true;
        }
    }
    _scanner->busy = false;
    return false;
}

bool NALUDecoder::decode(NALU& unit) {
    std::uint64_t offset = 0;
    return decode(unit, offset);
}

}  // namespace quarnel::codecs::h264
