/*
 * Checks the way from a raw H.264 byte stream to single units and their bits. NALUDecoder cuts the
 * stream at its start codes, NALU converts one unit between its escaped form and RBSP, and
 * BitBuffer reads codes from the bits. The split helper feeds a stream in chunks from either end
 * and drains the decoder after each one, because a decoder that still holds units refuses more
 * input.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/codecs/h264/BitBuffer.h"
#include "quarnel/codecs/h264/NALUDecoder.h"
#include "quarnel/codecs/h264/SEIMessage.h"
#include "tests/support/Mutator.h"

namespace quarnel::codecs::h264 {
namespace {

using test::fromHex;
using test::toHex;
using Units = std::vector<std::pair<std::uint64_t, std::string>>;

// chunkSize must not be 0 for a stream with bytes, or the loop would make no progress. In reverse
// the chunks come from the end, with the base offset at the stream's size, and the result is
// turned round so that both directions list the units in stream order.
Units split(ByteSpan stream, DirectionEnum direction, std::size_t chunkSize) {
    const bool forward = direction == DirectionEnum::FORWARD;
    NALUDecoder decoder;
    decoder.setDirection(direction);
    decoder.setBaseOffset(forward ? 0 : stream.size());
    Units units;
    const auto drain = [&] {
        NALU unit;
        for (std::uint64_t offset = 0; decoder.decode(unit, offset);) {
            units.emplace_back(offset, toHex(unit.getBytes()));
        }
    };
    while (!stream.empty()) {
        const std::size_t size = std::min(chunkSize, stream.size());
        EXPECT_TRUE(decoder.read((forward ? stream.first(size) : stream.last(size)).data(), size));
        stream = forward ? stream.subspan(size) : stream.first(stream.size() - size);
        drain();
    }
    EXPECT_TRUE(decoder.flush());
    drain();
    if (!forward) std::ranges::reverse(units);
    return units;
}

TEST(BitBuffer, ReadsCodesAndNeverPassesItsBound) {
    Buffer source;
    appendBytes(source, fromHex("a6 7c 80 ff"));  // 1 010 011 00111 1100 10000000
    BitBuffer bits;
    ASSERT_FALSE(bits.initialize(&source, 5));
    // Takes three of the four bytes. The four codes use 1 + 3 + 3 + 5 = 12 bits, so asking for 13
    // of the other 12 fails, and without moving the position: the next four bits are still 1100,
    // or 12. What follows is just the stop bit and its padding.
    ASSERT_TRUE(bits.initialize(&source, 3));
    for (const std::int64_t expected : {0, 1, -1, -3}) {
        std::int64_t value = 99;
        EXPECT_TRUE(bits.readSE(value));
        EXPECT_EQ(value, expected);
    }
    std::uint64_t value = 0;
    EXPECT_FALSE(bits.readBits(value, 13));
    EXPECT_TRUE(bits.moreRBSPData());
    EXPECT_TRUE(bits.readBits(value, 4));
    EXPECT_EQ(value, 12u);
    EXPECT_FALSE(bits.moreRBSPData());
    EXPECT_EQ(bits.getLength(), 8u);
    EXPECT_EQ(source.getLength(), 1u);
}

TEST(NALU, ConvertsBetweenItsTwoForms) {
    const auto convert = [](std::string_view hex, bool isRBSP, bool escaped) {
        Buffer buffer;
        appendBytes(buffer, fromHex(hex));
        NALU unit;
        EXPECT_TRUE(unit.set(buffer, buffer.getLength(), isRBSP));
        EXPECT_TRUE(unit.get(buffer, escaped));
        return toHex(takeUnreadBytes(buffer));
    };
    // A 03 goes in after two zeros when the next byte is 3 or less, and also after a final zero,
    // since a unit may not end in 00.
    EXPECT_EQ(convert("6500000100", true, true), "65000003010003");
    EXPECT_EQ(convert("65000000000004", true, true), "650000030000030004");
    EXPECT_EQ(convert("6500000100", true, false), "6500000100");
    EXPECT_EQ(convert("6500000300000303", false, false), "650000000003");
}

TEST(NALUDecoder, FindsTheSameUnitsInAnyChunksAndBothDirections) {
    // Rubbish, a four-byte code, an empty unit, a forbidden one, and trailing zeros.
    const Bytes stream = fromHex("ff 00000001 6742 000001 000001 80aa 000001 680100 00000001 6588");
    // An offset points at the start code, including the extra zero of a four-byte one. Read
    // backwards, the last unit has no code after it to mark its end and is not reported.
    const Units all = {{1, "6742"}, {15, "6801"}, {21, "6588"}};
    for (std::size_t chunk = 1; chunk <= stream.size(); ++chunk) {
        EXPECT_EQ(split(stream, DirectionEnum::FORWARD, chunk), all) << chunk;
        EXPECT_EQ(split(stream, DirectionEnum::REVERSE, chunk), Units(all.begin(), all.end() - 1));
    }
    test::Mutator mutator(1);
    for (int round = 0; round < 1000; ++round) {
        const Bytes damaged = mutator.mutate(stream);
        for (const auto direction : {DirectionEnum::FORWARD, DirectionEnum::REVERSE}) {
            ASSERT_EQ(split(damaged, direction, 1 + mutator.below(5)),
                      split(damaged, direction, damaged.size()))
                << toHex(damaged);
        }
    }
}

// Searching or moving the held bytes anew for each chunk would take hours.
TEST(NALUDecoder, TakesALongUnitInSmallChunks) {
    Bytes stream(2'000'000, 0x41);
    std::ranges::copy(fromHex("000001"), stream.begin());
    // This closing code gives the long unit an end in both directions; the empty unit behind it is
    // not counted.
    std::ranges::copy(fromHex("000001"), stream.end() - 3);
    EXPECT_EQ(split(stream, DirectionEnum::FORWARD, 8).size(), 1u);
    EXPECT_EQ(split(stream, DirectionEnum::REVERSE, 8).size(), 1u);
}

TEST(NALUDecoder, RefusesInputUntilItIsDrained) {
    const Bytes stream = fromHex("000001 67 000001 68");
    NALUDecoder decoder;
    ASSERT_TRUE(decoder.read(stream.data(), stream.size()));
    EXPECT_FALSE(decoder.read(stream.data(), stream.size()));
    EXPECT_FALSE(decoder.flush());
}

TEST(SEIMessage, CopiesItsPayloadAndForgetsItOnFailure) {
    Buffer buffer;
    appendBytes(buffer, fromHex("0102"));
    SEIMessage message;
    ASSERT_TRUE(message.set(5, buffer));
    // set left the buffer as it was, and getPayload appends, hence the bytes twice.
    EXPECT_TRUE(message.getPayload(buffer));
    EXPECT_EQ(toHex(takeUnreadBytes(buffer)), "01020102");
    EXPECT_FALSE(message.set(5, nullptr, 2));
    EXPECT_EQ(message.getType(), 0u);
    EXPECT_FALSE(message.getPayload(buffer));
}

}  // namespace
}  // namespace quarnel::codecs::h264
