/*
 * Computes the CRC-16 of up to `length` bytes taken from a buffer; if none can be taken, the
 * result is 0x1D0F.
 */
#include "quarnel/misb/Utilities.h"

#include "core/src/misb/items/Checksums.h"

namespace quarnel::misb {

unsigned short Utilities::generateCRC16CCITT(Buffer& data, unsigned int length) {
    const auto taken = codecs::takeBytes(data, std::min(length, data.getLength()));
    return static_cast<unsigned short>(
        items::crc16(taken ? codecs::ByteSpan(*taken) : codecs::ByteSpan()));
}

}  // namespace quarnel::misb
