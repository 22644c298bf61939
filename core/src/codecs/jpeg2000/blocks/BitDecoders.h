#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <span>

namespace quarnel::codecs::jpeg2000 {

/// The probability estimate of one context: Qe in the top 16 bits, and in the low byte twice the
/// state's number plus the more probable symbol.
using Context = std::uint64_t;

/// ISO/IEC 15444-1 Table C.2.
struct Estimate {
    std::uint16_t qe;
    std::uint8_t afterMore, afterLess;
    bool swaps = false;
};

// clang-format off
inline constexpr Estimate kEstimates[] = {
    {0x5601, 1, 1, true}, {0x3401, 2, 6},   {0x1801, 3, 9},         {0x0AC1, 4, 12},
    {0x0521, 5, 29},      {0x0221, 38, 33}, {0x5601, 7, 6, true},   {0x5401, 8, 14},
    {0x4801, 9, 14},      {0x3801, 10, 14}, {0x3001, 11, 17},       {0x2401, 12, 18},
    {0x1C01, 13, 20},     {0x1601, 29, 21}, {0x5601, 15, 14, true}, {0x5401, 16, 14},
    {0x5101, 17, 15},     {0x4801, 18, 16}, {0x3801, 19, 17},       {0x3401, 20, 18},
    {0x3001, 21, 19},     {0x2801, 22, 19}, {0x2401, 23, 20},       {0x2201, 24, 21},
    {0x1C01, 25, 22},     {0x1801, 26, 23}, {0x1601, 27, 24},       {0x1401, 28, 25},
    {0x1201, 29, 26},     {0x1101, 30, 27}, {0x0AC1, 31, 28},       {0x09C1, 32, 29},
    {0x08A1, 33, 30},     {0x0521, 34, 31}, {0x0441, 35, 32},       {0x02A1, 36, 33},
    {0x0221, 37, 34},     {0x0141, 38, 35}, {0x0111, 39, 36},       {0x0085, 40, 37},
    {0x0049, 41, 38},     {0x0025, 42, 39}, {0x0015, 43, 40},       {0x0009, 44, 41},
    {0x0005, 45, 42},     {0x0001, 45, 43}, {0x5601, 46, 46}};
// clang-format on

constexpr Context makeContext(unsigned int state, unsigned int moreProbable = 0) {
    return Context{kEstimates[state].qe} << 48 | state << 1 | moreProbable;
}

/// By a context's low byte, what it becomes after the more and after the less probable symbol.
inline constexpr auto kNextContexts = [] {
    std::array<std::array<Context, 2>, 2 * std::size(kEstimates)> next{};
    for (unsigned int i = 0; i < next.size(); ++i) {
        const Estimate& estimate = kEstimates[i / 2];
        next[i] = {makeContext(estimate.afterMore, i & 1),
                   makeContext(estimate.afterLess, (i & 1) ^ estimate.swaps)};
    }
    return next;
}();

/// The bytes of one segment. Behind its end, or a marker, come ones for ever.
class SegmentBytes {
public:
    struct Byte {
        std::uint64_t value;
        int bits;  ///< 7 after a 0xFF.
    };

    explicit SegmentBytes(std::span<const std::uint8_t> data)
        : _next(data.data()), _end(_next + data.size()) {}

    [[gnu::always_inline]] Byte take() {
        if (_next == _end || (_stuffed && *_next > 0x8F)) return {0xFF, 8};
        const Byte byte{*_next++, _stuffed ? 7 : 8};
        _stuffed = byte.value == 0xFF;
        return byte;
    }

private:
    const std::uint8_t* _next;
    const std::uint8_t* _end;
    bool _stuffed = false;
};

/// The arithmetic decoder of Annex C. Its registers stand at the top of 64 bits, so that bytes are
/// fetched several at a time; and since its decisions cannot be predicted, it makes them with
/// masks.
class MQDecoder {
public:
    static constexpr bool kRaw = false;

    explicit MQDecoder(std::span<const std::uint8_t> data) : _bytes(data) { refill(); }

    [[gnu::always_inline]] unsigned int decode(Context& context) {
        const Context estimate = context;
        const std::uint64_t qe = estimate & 0xFFFFull << 48;
        const std::uint64_t upper = _interval - qe;
        const std::uint64_t inUpper = -std::uint64_t{_code >= qe};
        const unsigned int lessProbable = (_code < qe) ^ (upper < qe);
        _code -= qe & inUpper;
        _interval = qe ^ ((qe ^ upper) & inUpper);

        const auto unchanged =
            static_cast<std::uint64_t>(static_cast<std::int64_t>(_interval) >> 63);
        const Context next = kNextContexts[estimate & 0xFF][lessProbable];
        context = next ^ ((next ^ estimate) & unchanged);

        const int shift = __builtin_clzll(_interval);
        _interval <<= shift;
        _code <<= shift;
        _spareBits -= shift;
        if (_spareBits < 0) [[unlikely]]
            refill();
        return (estimate & 1) ^ lessProbable;
    }

private:
    [[gnu::always_inline]] void refill() {
        while (_spareBits <= 40) {
            const auto [value, bits] = _bytes.take();
            _spareBits += bits;
            _code += value << (48 - _spareBits);
        }
    }

    SegmentBytes _bytes;
    std::uint64_t _interval = 1ull << 63;
    std::uint64_t _code = 0;
    int _spareBits = -15;  ///< Those of `_code` below its top 16.
};

/// The bits of the passes that bypass arithmetic coding (D.6).
class RawDecoder {
public:
    static constexpr bool kRaw = true;

    explicit RawDecoder(std::span<const std::uint8_t> data) : _bytes(data) {}

    [[gnu::always_inline]] unsigned int decode(Context&) {
        if (_byte.bits == 0) _byte = _bytes.take();
        return _byte.value >> --_byte.bits & 1;
    }

private:
    SegmentBytes _bytes;
    SegmentBytes::Byte _byte{};
};

}  // namespace quarnel::codecs::jpeg2000
