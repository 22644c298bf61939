/*
 * Writes bytes and bits, reads them back, and checks that both directions agree with fixed hex
 * strings or a plain bit-by-bit reference. Readers report a short read through ok() and return
 * zeros instead of throwing, so a caller may read a whole record and test once at the end.
 */
#include <gtest/gtest.h>

#include "libs/bytes/BitReader.h"
#include "libs/bytes/BitWriter.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"
#include "tests/support/Mutator.h"

namespace quarnel::bytes {
namespace {

using namespace test;

template <std::endian Order>
void expectRecord(std::string_view hex) {
    Bytes record;
    BasicByteWriter<Order> writer(record);
    // The leading zero holds the place of a value that is patched in once the rest is written.
    writer.u16(0).u24(0x010203).i32(-2).f64(1.0).unsignedOf(2, -3).text("ab");
    EXPECT_TRUE(writer.patch(0, std::uint16_t{0x1234}));
    // Two bytes do not fit at the last position, so the patch is refused and the record stays as
    // it was.
    EXPECT_FALSE(writer.patch(record.size() - 1, std::uint16_t{}));
    EXPECT_EQ(record, fromHex(hex));

    BasicByteReader<Order> reader(record);
    EXPECT_EQ(reader.u16(), 0x1234);
    EXPECT_EQ(reader.u24(), 0x010203u);
    EXPECT_EQ(reader.i32(), -2);
    EXPECT_EQ(reader.f64(), 1.0);
    EXPECT_EQ(reader.signedOf(2), -3);
    EXPECT_EQ(reader.text(2), "ab");
    EXPECT_TRUE(reader.ok());
    EXPECT_TRUE(reader.atEnd());
}

TEST(Bytes, BothOrders) {
    expectRecord<std::endian::big>("1234 010203 fffffffe 3ff0000000000000 fffd 6162");
    expectRecord<std::endian::little>("3412 030201 feffffff 000000000000f03f fdff 6162");
}

TEST(Bytes, AShortReadFailsForGood) {
    const Bytes data = fromHex("010203");
    ByteReader reader(data);
    ByteReader inner = reader.sub(1);
    // A failure inside a sub-reader leaves the outer one in order, and so does a peek past the
    // end. Asking for a sub-reader that is too long fails the outer reader, and seeking back does
    // not revive it.
    EXPECT_EQ(inner.u16(), 0);
    EXPECT_FALSE(inner.ok());
    EXPECT_EQ(reader.peek<std::uint32_t>(), 0u);
    EXPECT_TRUE(reader.ok());
    EXPECT_FALSE(reader.sub(SIZE_MAX).ok());
    EXPECT_FALSE(reader.seek(0));
    EXPECT_EQ(reader.u8(), 0);
}

std::uint64_t bitsAt(const Bytes& data, std::size_t position, unsigned count) {
    std::uint64_t value = 0;
    for (std::size_t bit = position; bit < position + count; ++bit) {
        // Bits count from the top of each byte, so bit 8 is the highest of data[1]. Past the end
        // they read as zero.
        value = value << 1 | (bit / 8 < data.size() ? data[bit / 8] >> (7 - bit % 8) & 1 : 0);
    }
    return value;
}

TEST(Bits, AgreeWithBitByBitReadingUpToAndPastTheEnd) {
    Mutator random(1);
    for (std::uint32_t size = 0; size < 200; ++size) {
        const Bytes data = randomBytes(size, size);
        BitReader reader(data);
        Bytes copy;
        BitWriter writer(copy);
        // The loop also runs at the very end of the data, where the reader is still in order with
        // 0 bits left. It stops only after a step has gone beyond, which is why the reader must
        // have failed afterwards.
        for (std::size_t position = 0; position <= 8 * size;) {
            ASSERT_TRUE(reader.ok());
            ASSERT_EQ(reader.remaining(), 8 * size - position);
            const auto count = static_cast<unsigned>(random.below(33));
            const std::uint64_t expected = bitsAt(data, position, count);
            if (random.below(4) == 0) {
                reader.skip(count);
            } else {
                ASSERT_EQ(reader.read(count), expected);
            }
            writer.write(count, expected);
            position += count;
        }
        EXPECT_FALSE(reader.ok());
        EXPECT_TRUE(reader.rest().empty());
        // The last write carried zeros past the end, and these are cut off before comparing.
        copy.resize(size);
        EXPECT_EQ(copy, data);
    }
}

TEST(Bits, ExpGolombCodes) {
    Bytes data;
    // The first four codes are 1, 00100, 010 and 00101; two one bits then fill the byte, giving 91
    // 17. The large value takes 31 zeros and 32 ones. The 41 zeros at the end never reach a one
    // bit, so the last read must fail.
    BitWriter(data).ue(0).ue(3).se(1).se(-2).alignToByte(true).ue(UINT32_MAX - 1).write(41, 0);
    EXPECT_EQ(toHex(data), "911700000001fffffffe0000000000");

    BitReader reader(data);
    EXPECT_EQ(reader.ue(), 0u);
    EXPECT_EQ(reader.ue(), 3u);
    EXPECT_EQ(reader.se(), 1);
    EXPECT_EQ(reader.se(), -2);
    reader.alignToByte();
    EXPECT_EQ(reader.ue(), UINT32_MAX - 1);
    EXPECT_TRUE(reader.ok());
    reader.ue();
    EXPECT_FALSE(reader.ok());
}

}  // namespace
}  // namespace quarnel::bytes
