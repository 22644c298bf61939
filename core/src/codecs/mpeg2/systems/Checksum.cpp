/*
 * Appends a 32-bit CRC to a run of bytes and checks a run that already ends in one.
 */
#include "core/src/codecs/mpeg2/systems/Checksum.h"

#include "libs/bytes/ByteWriter.h"
#include "quarnel/base/CRCGenerator.h"

namespace quarnel::codecs::mpeg2 {
namespace {

struct Generator : CRCGenerator {
    Generator() { initialize(0x04C11DB7, false, false); }
};

std::uint32_t checksumOf(ByteSpan bytes) {
    static const Generator generator;
    return generator.generate(bytes.data(), static_cast<unsigned int>(bytes.size()), 0xFFFFFFFF, 0);
}

}  // namespace

void appendChecksum(Bytes& bytes) {
    bytes::ByteWriter(bytes).u32(checksumOf(bytes));
}

// Running the CRC on over its own stored value leaves zero, so the last four bytes need no
// separate comparison.
bool endsInItsChecksum(ByteSpan bytes) {
    return checksumOf(bytes) == 0;
}

}  // namespace quarnel::codecs::mpeg2
