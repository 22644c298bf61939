#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "quarnel/Export.h"

namespace quarnel {

class Buffer;

/// 32-bit cyclic redundancy checks of any polynomial. CRC-32/MPEG-2, for example, is
/// `initialize(0x04C11DB7, false, false)` and then `generate(data, length, 0xFFFFFFFF, 0)`.
/// Once initialised, safe to share between threads. The `Buffer` forms read, and so consume, at
/// most `length` bytes.
class QUARNEL_API CRCGenerator {
public:
    bool isInitialized() const { return _tables != nullptr; }
    /// `reflectIn` reverses the bits of each input byte, `reflectOut` those of the result.
    bool initialize(unsigned int polynomial, bool reflectIn, bool reflectOut);

    /// Eight bytes a step. 0 before `initialize` and for null `data`.
    unsigned int generate(const unsigned char* data, unsigned int length, unsigned int initial,
                          unsigned int finalXor) const;
    unsigned int generate(Buffer& buffer, unsigned int length, unsigned int initial,
                          unsigned int finalXor) const;

    /// Bit by bit: slower, but without set-up.
    static unsigned int generate(const unsigned char* data, unsigned int length,
                                 unsigned int initial, unsigned int finalXor,
                                 unsigned int polynomial, bool reflectIn, bool reflectOut);
    static unsigned int generate(Buffer& buffer, unsigned int length, unsigned int initial,
                                 unsigned int finalXor, unsigned int polynomial, bool reflectIn,
                                 bool reflectOut);

private:
    /// Table k holds the remainders of each byte followed by k zero bytes.
    using Tables = std::array<std::array<std::uint32_t, 256>, 8>;

    std::uint32_t update(std::uint32_t crc, const unsigned char* data, std::size_t length) const;

    std::unique_ptr<Tables> _tables;
    unsigned int _polynomial = 0;
    bool _reflectIn = false;
    bool _reflectOut = false;
};

}  // namespace quarnel
