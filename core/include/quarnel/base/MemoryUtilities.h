#pragma once

#include "quarnel/Export.h"

namespace quarnel {

/// Aligned memory, byte order and bit order.
class QUARNEL_API MemoryUtilities {
public:
    enum EndianEnum { ENDIAN_BIG = 0, ENDIAN_LITTLE = 1 };

    /// Null on failure, or when `alignment` is not a power of two.
    static void* allocateAlignedMemory(unsigned int size, unsigned int alignment);
    /// Releases what `allocateAlignedMemory` returned; accepts null.
    static void deallocateAlignedMemory(void* memory);

    static bool isLittleEndian();
    static EndianEnum getEndianness();

    /// The two ranges must not overlap.
    static void reverseBytes(const unsigned char* source, unsigned char* destination,
                             unsigned int length);
    static void reverseBytesInPlace(unsigned char* data, unsigned int length);

    /// `value` with the order of its bits reversed.
    static unsigned char reflect(unsigned char value);
    static unsigned short reflect(unsigned short value);
    static unsigned int reflect(unsigned int value);
};

}  // namespace quarnel
