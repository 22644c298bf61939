#pragma once

#include <span>
#include <vector>

#include "libs/bytes/BitReader.h"

namespace quarnel::codecs::mpeg2 {

/// One of the layer III code tables of ISO/IEC 11172-3 table 3-B.7.
class HuffmanTable {
public:
    struct Code {
        std::uint8_t length;
        std::uint16_t bits;
    };

    /// Tables 0 to 31 code pairs, 32 and 33 quadruples.
    static constexpr unsigned int kFirstQuadrupleTable = 32;
    static constexpr int kLargestValue = 15 + 8191;

    static const HuffmanTable& get(unsigned int number);

    /// `codes` are listed by x, then y. Without any, every value is 0 and takes no bits.
    HuffmanTable(std::span<const Code> codes, unsigned int ylen, unsigned int linbits = 0);

    void decodePair(bytes::BitReader& bits, int* values) const {
        const unsigned int symbol = decode(bits);
        const int x = symbol >> 4;
        const int y = symbol & 15;
        if (x == 15 || y == 15) [[unlikely]] {
            values[0] = readValue(bits, x);
            values[1] = readValue(bits, y);
            return;
        }
        const unsigned int signs = bits.peek(2);
        values[0] = withSign(x, signs >> 1);
        values[1] = withSign(y, signs >> (x == 0) & 1);
        bits.consume((x != 0) + (y != 0));
    }

    void decodeQuadruple(bytes::BitReader& bits, int* values) const {
        const unsigned int symbol = decode(bits);
        for (int i = 0; i < 4; ++i) values[i] = readSign(bits, symbol >> (3 - i) & 1);
    }

private:
    static constexpr unsigned int kFirstStep = 8;  // bits looked up at once
    static constexpr unsigned int kLaterStep = 4;

    struct Entry {
        std::uint16_t value = 0;  ///< The symbol, or where the next step's entries begin.
        std::uint8_t length = 0;  ///< The bits that this step takes.
        bool isLink = false;
    };

    void insert(Code code, std::uint16_t symbol);

    unsigned int decode(bytes::BitReader& bits) const {
        Entry entry = _entries[bits.peek(kFirstStep)];
        while (entry.isLink) [[unlikely]] {
                bits.consume(entry.length);
                entry = _entries[entry.value + bits.peek(kLaterStep)];
            }
        bits.consume(entry.length);
        return entry.value;
    }

    int readValue(bytes::BitReader& bits, int magnitude) const {
        return readSign(bits, magnitude == 15 ? magnitude + bits.read(_linbits) : magnitude);
    }

    /// Zero has no sign. Free of branches, since signs cannot be predicted.
    static int readSign(bytes::BitReader& bits, int magnitude) {
        return withSign(magnitude, bits.read(magnitude != 0));
    }

    static int withSign(int magnitude, int sign) { return (magnitude ^ -sign) + sign; }

    std::vector<Entry> _entries;
    unsigned int _linbits;
};

}  // namespace quarnel::codecs::mpeg2
