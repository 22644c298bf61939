/*
 * Computes MD5 digests of strings, as bytes and as hexadecimal text. generate() runs transform()
 * over each whole 64-byte block where it lies, then finalize() pads the remainder and digests that
 * too. The state carried through these calls becomes the 16 digest bytes. Words are little-endian
 * on the way in and out, whatever the host uses.
 */
#include "quarnel/base/MD5Generator.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "core/src/base/text/Hex.h"
#include "libs/bytes/Endian.h"

namespace quarnel {

namespace {

using State = std::array<std::uint32_t, 4>;

constexpr std::size_t kBlockLength = 64;
constexpr State kInitialState = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};

/// Step i of a round takes the block's word (firstWord + i * wordStride) mod 16.
struct Round {
    unsigned int firstWord;
    unsigned int wordStride;
    // Used in turn, repeating every four steps.
    int shifts[4];
};

constexpr Round kRounds[] = {
    {0, 1, {7, 12, 17, 22}},
    {1, 5, {5, 9, 14, 20}},
    {5, 3, {4, 11, 16, 23}},
    {0, 7, {6, 10, 15, 21}},
};

/// The table T of RFC 1321, 3.4.
const std::array<std::uint32_t, 64>& sines() {
    static const auto table = [] {
        std::array<std::uint32_t, 64> values{};
        for (std::size_t i = 0; i < values.size(); ++i) {
            // The angles are 1 to 64 radians. The absolute sine stays below 1, so the product fits
            // in 32 bits.
            values[i] = static_cast<std::uint32_t>(0x1p32 * std::abs(std::sin(i + 1.0)));
        }
        return values;
    }();
    return table;
}

/// The functions F, G, H and I of the four rounds.
std::uint32_t mix(unsigned int round, std::uint32_t x, std::uint32_t y, std::uint32_t z) {
    switch (round) {
        case 0: return (x & y) | (~x & z);
        case 1: return (x & z) | (y & ~z);
        case 2: return x ^ y ^ z;
        default: return y ^ (x | ~z);
    }
}

void transform(State& state, const unsigned char* block) {
    const auto& constants = sines();
    State work = state;
#pragma GCC unroll 64
    for (unsigned int step = 0; step < 64; ++step) {
        const Round& round = kRounds[step / 16];
        // The step may count on from 0 to 63 across rounds because 16 strides are a multiple of
        // 16. Step 17 takes word (1 + 17 * 5) % 16 = 6.
        const unsigned int index = (round.firstWord + step * round.wordStride) % 16;
        const auto word = bytes::load<std::uint32_t, std::endian::little>(block + 4 * index);
        const auto [a, b, c, d] = work;
        const std::uint32_t sum = a + word + constants[step] + mix(step / 16, b, c, d);
        // One word is new and the other three move along a place, so after 64 steps the places
        // line up with those in state again.
        work = {d, b + std::rotl(sum, round.shifts[step % 4]), b, c};
    }
    for (std::size_t i = 0; i < state.size(); ++i) state[i] += work[i];
}

/// Digests the last, partial block, a one bit, zeros, and the message's length in bits.
void finalize(State& state, const unsigned char* rest, std::uint64_t messageLength) {
    const std::size_t restLength = messageLength % kBlockLength;
    unsigned char tail[2 * kBlockLength] = {};
    std::copy_n(rest, restLength, tail);
    tail[restLength] = 0x80;
    // The one bit and the length need 9 bytes. A rest of 55 bytes fills one block exactly; 56
    // needs a second.
    const std::size_t end = restLength + 1 + 8 <= kBlockLength ? kBlockLength : sizeof tail;
    bytes::store<std::uint64_t, std::endian::little>(tail + end - 8, 8 * messageLength);
    for (std::size_t start = 0; start < end; start += kBlockLength) transform(state, tail + start);
}

}  // namespace

void MD5Generator::Hash::updateString() {
    text = hex::encode(bytes);
}

bool MD5Generator::generate(const std::string& text, std::string& hex) {
    Hash hash;
    generate(text, hash);
    hex = hash.text;
    return true;
}

bool MD5Generator::generate(const std::string& text, Hash& hash) {
    State state = kInitialState;
    const auto* next = reinterpret_cast<const unsigned char*>(text.data());
    for (std::size_t blocks = text.size() / kBlockLength; blocks > 0; --blocks) {
        transform(state, next);
        next += kBlockLength;
    }
    // Here next points just past the whole blocks, but the length passed is that of the entire
    // message.
    finalize(state, next, text.size());
    for (std::size_t i = 0; i < state.size(); ++i) {
        bytes::store<std::uint32_t, std::endian::little>(&hash.bytes[4 * i], state[i]);
    }
    hash.updateString();
    return true;
}

}  // namespace quarnel
