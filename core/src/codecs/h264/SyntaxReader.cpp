/*
 * Wraps the bit reader so that the first missing or out-of-range element fails the whole parse:
 * `_ok` is tested first, so no more bits are consumed and each value becomes 0. It also unpacks
 * scaling lists and strips NAL units down to the bytes that the parsers read.
 */
#include "core/src/codecs/h264/SyntaxReader.h"

#include <algorithm>

namespace quarnel::codecs::h264 {

std::uint64_t SyntaxReader::readU(unsigned int bits, std::uint64_t highest) {
    std::uint64_t value = 0;
    _ok = _ok && _bits.readBits(value, bits) && value <= highest;
    return _ok ? value : 0;
}

std::uint64_t SyntaxReader::readUE(std::uint64_t highest) {
    std::uint64_t value = 0;
    _ok = _ok && _bits.readUE(value) && value <= highest;
    return _ok ? value : 0;
}

std::int64_t SyntaxReader::readSE(std::int64_t lowest, std::int64_t highest) {
    std::int64_t value = 0;
    _ok = _ok && _bits.readSE(value) && value >= lowest && value <= highest;
    return _ok ? value : 0;
}

void SyntaxReader::scalingLists(unsigned int count, std::vector<bool>& present,
                                std::vector<Bytes>& lists) {
    constexpr unsigned int kSmallLists = 6;
    for (unsigned int index = 0; index < count; ++index) {
        // The first six lists are 4x4, the rest 8x8.
        const bool coded = readFlag();
        append(present, coded);
        append(lists, coded ? readScalingList(index < kSmallLists ? 4 * 4 : 8 * 8) : Bytes{});
    }
}

Bytes SyntaxReader::readScalingList(std::size_t size) {
    Bytes list;
    std::uint8_t last = 8;
    while (list.size() < size) {
        // Sums wrap modulo 256: 8 with a delta of -8 gives 0 and ends the list. After a failure
        // the delta is 0, so the list still fills up, and `append` drops it.
        const auto next = static_cast<std::uint8_t>(last + static_cast<std::uint8_t>(readSE()));
        if (next == 0) break;
        list.push_back(last = next);
    }
    // A 0 repeats the last value to the end; in first place, it asks for the default matrix.
    if (!list.empty()) list.resize(size, last);
    return list;
}

RBSP::RBSP(const NALU& unit, unsigned int limit) {
    NALU start;
    // The limit counts bytes before emulation prevention is undone.
    start.set(unit.getBytes().data(), std::min(unit.getLength(), limit), unit.isRBSP());
    start.get(buffer, false);
    buffer.seek(1);
}

RBSP::RBSP(const unsigned char* data, unsigned int length) {
    if (data) appendBytes(buffer, {data, length});
}

}  // namespace quarnel::codecs::h264
