/*
 * Computes 32-bit CRCs for a given polynomial, from memory or from a Buffer. After initialize(),
 * the member functions use tables that take eight bytes per step; the static ones need no tables
 * and go bit by bit. Both keep a register that shifts out its highest bit first, so reflection is
 * applied to the input bytes and to the final value, not to the register. The initial value enters
 * the register unreflected.
 */
#include "quarnel/base/CRCGenerator.h"

#include <algorithm>
#include <new>

#include "libs/bytes/Endian.h"
#include "quarnel/base/Buffer.h"

namespace quarnel {

namespace {

std::uint64_t reflectEachByte(std::uint64_t bits) {
    // Swaps neighbouring bits, then pairs, then the halves of each byte: 0x01 becomes 0x02, 0x08
    // and at last 0x80.
    bits = (bits >> 1 & 0x5555555555555555) | (bits & 0x5555555555555555) << 1;
    bits = (bits >> 2 & 0x3333333333333333) | (bits & 0x3333333333333333) << 2;
    return (bits >> 4 & 0x0F0F0F0F0F0F0F0F) | (bits & 0x0F0F0F0F0F0F0F0F) << 4;
}

std::uint32_t inputByte(unsigned char byte, bool reflect) {
    return reflect ? static_cast<std::uint32_t>(reflectEachByte(byte)) : byte;
}

std::uint32_t finish(std::uint32_t crc, bool reflect, std::uint32_t finalXor) {
    // Reflecting each byte and then reversing the bytes reverses all 32 bits: 1 becomes 0x80, then
    // 0x80000000.
    if (reflect) crc = __builtin_bswap32(static_cast<std::uint32_t>(reflectEachByte(crc)));
    return crc ^ finalXor;
}

std::uint32_t shiftOutByte(std::uint32_t crc, std::uint32_t polynomial) {
    for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc >> 31 ? polynomial : 0);
    return crc;
}

/// Reads up to `length` bytes and shows them to `visit` where they lie.
template <class Visitor>
void consume(Buffer& buffer, unsigned int length, Visitor visit) {
    for (length = std::min(length, buffer.getLength()); length > 0;) {
        const auto piece = buffer.peekContiguous();
        // A contiguous piece may be shorter than what is still wanted, hence the loop.
        const unsigned int count = std::min(length, static_cast<unsigned int>(piece.size()));
        visit(piece.data(), count);
        buffer.seek(count, true);
        length -= count;
    }
}

}  // namespace

bool CRCGenerator::initialize(unsigned int polynomial, bool reflectIn, bool reflectOut) {
    _reflectIn = reflectIn;
    _reflectOut = reflectOut;
    // The tables depend on the polynomial alone, so a change of reflection keeps them.
    if (_tables && polynomial == _polynomial) return true;
    if (!_tables) _tables.reset(new (std::nothrow) Tables);
    if (!_tables) return false;

    _polynomial = polynomial;
    Tables& tables = *_tables;
    for (std::uint32_t byte = 0; byte < 256; ++byte) {
        tables[0][byte] = shiftOutByte(byte << 24, polynomial);
    }
    for (std::size_t k = 1; k < tables.size(); ++k) {
        // tables[k][b] is the register after byte b and k zero bytes, made by sending one more
        // zero byte through the entry of tables[k - 1].
        std::ranges::transform(tables[k - 1], tables[k].begin(),
                               [&](std::uint32_t crc) { return crc << 8 ^ tables[0][crc >> 24]; });
    }
    return true;
}

std::uint32_t CRCGenerator::update(std::uint32_t crc, const unsigned char* data,
                                   std::size_t length) const {
    const Tables& tables = *_tables;
    for (; length >= 8; data += 8, length -= 8) {
        auto word = bytes::load<std::uint64_t>(data);
        if (_reflectIn) word = reflectEachByte(word);
        // The old register overlaps the first four bytes. Eight bytes shift it out completely, so
        // crc can restart at 0 and gather the share of each byte. The first byte has seven more
        // behind it and therefore uses tables[7].
        word ^= std::uint64_t{crc} << 32;
        crc = 0;
        for (std::size_t k = 0; k < 8; ++k) crc ^= tables[k][word >> (8 * k) & 0xFF];
    }
    for (; length > 0; ++data, --length) {
        crc = crc << 8 ^ tables[0][crc >> 24 ^ inputByte(*data, _reflectIn)];
    }
    return crc;
}

unsigned int CRCGenerator::generate(const unsigned char* data, unsigned int length,
                                    unsigned int initial, unsigned int finalXor) const {
    return data && _tables ? finish(update(initial, data, length), _reflectOut, finalXor) : 0;
}

unsigned int CRCGenerator::generate(Buffer& buffer, unsigned int length, unsigned int initial,
                                    unsigned int finalXor) const {
    if (!_tables) return 0;
    std::uint32_t crc = initial;
    consume(buffer, length,
            [&](const unsigned char* data, unsigned int count) { crc = update(crc, data, count); });
    return finish(crc, _reflectOut, finalXor);
}

unsigned int CRCGenerator::generate(const unsigned char* data, unsigned int length,
                                    unsigned int initial, unsigned int finalXor,
                                    unsigned int polynomial, bool reflectIn, bool reflectOut) {
    // Null with a length of 0 counts as an empty message and still gives the finished initial
    // value.
    if (!data && length > 0) return 0;
    std::uint32_t crc = initial;
    for (unsigned int i = 0; i < length; ++i) {
        crc = shiftOutByte(crc ^ inputByte(data[i], reflectIn) << 24, polynomial);
    }
    return finish(crc, reflectOut, finalXor);
}

unsigned int CRCGenerator::generate(Buffer& buffer, unsigned int length, unsigned int initial,
                                    unsigned int finalXor, unsigned int polynomial, bool reflectIn,
                                    bool reflectOut) {
    std::uint32_t crc = initial;
    consume(buffer, length, [&](const unsigned char* data, unsigned int count) {
        // Without output reflection or a final XOR the result is the bare register, which can
        // start the next piece.
        crc = generate(data, count, crc, 0, polynomial, reflectIn, false);
    });
    return finish(crc, reflectOut, finalXor);
}

}  // namespace quarnel
