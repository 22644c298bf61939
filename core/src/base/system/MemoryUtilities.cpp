#include "quarnel/base/MemoryUtilities.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace quarnel {

void* MemoryUtilities::allocateAlignedMemory(unsigned int size, unsigned int alignment) {
    if (!std::has_single_bit(alignment)) return nullptr;
    void* memory = nullptr;
    const std::size_t supported = std::max<std::size_t>(alignment, sizeof(void*));
    return ::posix_memalign(&memory, supported, size) == 0 ? memory : nullptr;
}

void MemoryUtilities::deallocateAlignedMemory(void* memory) {
    std::free(memory);
}

bool MemoryUtilities::isLittleEndian() {
    return std::endian::native == std::endian::little;
}

MemoryUtilities::EndianEnum MemoryUtilities::getEndianness() {
    return isLittleEndian() ? ENDIAN_LITTLE : ENDIAN_BIG;
}

void MemoryUtilities::reverseBytes(const unsigned char* source, unsigned char* destination,
                                   unsigned int length) {
    std::reverse_copy(source, source + length, destination);
}

void MemoryUtilities::reverseBytesInPlace(unsigned char* data, unsigned int length) {
    std::reverse(data, data + length);
}

unsigned char MemoryUtilities::reflect(unsigned char value) {
    return reflect(static_cast<unsigned int>(value)) >> 24;
}

unsigned short MemoryUtilities::reflect(unsigned short value) {
    return reflect(static_cast<unsigned int>(value)) >> 16;
}

unsigned int MemoryUtilities::reflect(unsigned int value) {
    // Swap neighbouring bits, then pairs, then nibbles, then the bytes.
    value = (value & 0x55555555) << 1 | (value >> 1 & 0x55555555);
    value = (value & 0x33333333) << 2 | (value >> 2 & 0x33333333);
    value = (value & 0x0F0F0F0F) << 4 | (value >> 4 & 0x0F0F0F0F);
    return __builtin_bswap32(value);
}

}  // namespace quarnel
