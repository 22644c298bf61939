#pragma once

#include <array>
#include <cstdint>

#include "core/src/codecs/mpeg2/video/slices/SliceBits.h"

// The variable-length codes of ISO/IEC 13818-2 Annex B, as look-up tables.
namespace quarnel::codecs::mpeg2 {

/// Decodes codes of up to `Bits` bits in one step.
template <unsigned Bits>
struct CodeTable {
    struct Entry {
        std::uint8_t value = 0;
        std::uint8_t length = 0;
    };
    std::array<Entry, 1 << Bits> entries;

    unsigned read(SliceBits& bits) const {
        const Entry entry = entries[bits.peek(Bits)];
        bits.skip(entry.length);
        return entry.value;
    }
};

/// Values of `kAddressIncrements` beside the increments 1 to 33.
enum AddressCode : unsigned { kNoAddress = 0, kAddressEscape = 34, kAddressStuffing = 35 };

/// The values of the macroblock type tables are sets of these; the empty one for a damaged code.
enum MacroblockFlag : unsigned {
    kIntra = 1,
    kPattern = 2,
    kBackward = 4,
    kForward = 8,
    kQuant = 16,
};

extern const CodeTable<11> kAddressIncrements;
/// By picture_coding_type - 1.
extern const std::array<CodeTable<6>, 4> kMacroblockTypes;
/// Block 0 is the highest of six bits.
extern const CodeTable<9> kCodedBlockPatterns;
/// The magnitude; the sign bit is left unread.
extern const CodeTable<10> kMotionCodes;
extern const CodeTable<10> kLumaDCSizes;
extern const CodeTable<10> kChromaDCSizes;

/// Table B-14 or B-15.
struct CoefficientTable {
    /// Steps that lead out of any block, so that one comparison finds all that is not a
    /// coefficient.
    static constexpr int kEscape = 65;
    static constexpr int kEndOfBlock = 129;

    static constexpr unsigned kShortBits = 10;
    static constexpr unsigned kLongBits = 16;
    /// Every code of more than `kShortBits` starts with this many zeros.
    static constexpr unsigned kLongPrefix = 7;

    struct alignas(4) Entry {
        std::uint8_t length = 0;          ///< With the sign bit.
        std::uint8_t step = kEndOfBlock;  ///< The run plus one.
        std::uint8_t level = 0;
    };

    std::array<Entry, 1 << kShortBits> shortCodes;
    std::array<Entry, 1 << (kLongBits - kLongPrefix)> longCodes;
    unsigned endOfBlockLength;

    const Entry& find(const SliceBits& bits) const {
        const unsigned index = bits.peek(kShortBits);
        if (index >> (kShortBits - kLongPrefix)) [[likely]]
            return shortCodes[index];
        return longCodes[bits.peek(kLongBits)];
    }
};

/// By intra_vlc_format.
extern const std::array<CoefficientTable, 2> kCoefficientTables;

}  // namespace quarnel::codecs::mpeg2
