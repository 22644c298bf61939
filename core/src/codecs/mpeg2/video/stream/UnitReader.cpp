/*
 * Gathers the bytes between start codes across chunks, with `next` called until it returns nothing
 * and then given more through `setInput`. The code byte that ends one unit is kept as the code of
 * the following one, so the first unit after a reset has `kNoCode`.
 */
#include "core/src/codecs/mpeg2/video/stream/UnitReader.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/video/slices/SliceBits.h"
#include "core/src/codecs/stream/StartCodes.h"
#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kCapacity = VideoDecoder::BUFFER_SIZE;
constexpr std::uint32_t kThreeBytes = 0xFFFFFF;
constexpr std::uint32_t kPrefix = 0x000001;

}  // namespace

UnitReader::UnitReader() : _unit(new std::uint8_t[kCapacity + SliceBits::kPadding]) {
    reset();
}

void UnitReader::reset() {
    _input = {};
    _lastThreeBytes = kThreeBytes;
    _code = kNoCode;
    _codePosition = _position = 0;
    _length = 0;
}

void UnitReader::setInput(ByteSpan chunk) {
    // Resizing `_chunk` may move its bytes or throw, so the view of them is dropped first.
    _input = {};
    _chunk.assign(chunk.begin(), chunk.end());
    _input = _chunk;
}

void UnitReader::setInput(Buffer& source, unsigned length) {
    _input = {};
    _chunk.resize(length);
    _input = ByteSpan(_chunk).first(std::max(source.read(_chunk.data(), length), 0));
}

std::optional<UnitReader::Unit> UnitReader::next() {
    const auto codePosition = findCode(_input);
    const ByteSpan taken = _input.first(codePosition.value_or(_input.size()));
    // Once a unit is too long, its length still grows, so this test keeps failing until the next
    // start code.
    if (_length + taken.size() <= kCapacity) std::ranges::copy(taken, &_unit[_length]);
    _length += taken.size();
    _position += taken.size();
    if (!codePosition) {
        _input = {};
        return std::nullopt;
    }

    Unit unit{kNoCode, {}};
    if (_length <= kCapacity) {
        // The prefix of the next start code was gathered too: of 10 bytes, 7 belong to the unit.
        unit = {_code, {_unit.get(), _length - kStartCodeLength}};
        std::fill_n(&_unit[unit.bytes.size()], SliceBits::kPadding, 0);
    }
    _code = _input[*codePosition];
    _codePosition = _position - kStartCodeLength;
    ++_position;
    _input = _input.subspan(*codePosition + 1);
    // A new code now needs three new bytes, so `_length` is at least 3 when the prefix is cut off.
    _lastThreeBytes = kThreeBytes;
    _length = 0;
    return unit;
}

UnitReader::Unit UnitReader::unfinished() {
    if (_length > kCapacity) return {kNoCode, {}};
    std::fill_n(&_unit[_length], SliceBits::kPadding, 0);
    return {_code, {_unit.get(), _length}};
}

std::optional<std::size_t> UnitReader::findCode(ByteSpan input) {
    const auto remember = [this](std::uint8_t byte) {
        _lastThreeBytes = (_lastThreeBytes << 8 | byte) & kThreeBytes;
    };
    // Only a code among the first bytes can have its prefix in an earlier chunk.
    const std::size_t head = std::min(input.size(), kStartCodeLength);
    // Where the last chunk ended with 00 00, an input of 01 B3 gives 1.
    for (std::size_t i = 0; i < head; ++i) {
        if (_lastThreeBytes == kPrefix) return i;
        remember(input[i]);
    }
    const auto prefix = findStartCode(input);
    if (prefix && *prefix + kStartCodeLength < input.size()) return *prefix + kStartCodeLength;
    // The head is remembered already, so of 5 bytes only the last 2 are added.
    std::ranges::for_each(input.subspan(std::max(head, input.size() - head)), remember);
    return std::nullopt;
}

}  // namespace quarnel::codecs::mpeg2
