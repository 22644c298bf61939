/*
 * Checks which codec findCodec reads from the first bytes of a packet, and whether a CodecGuard
 * lets the packet through. Bytes that settle nothing must give an empty result instead of a guess.
 */
#include "core/src/codecs/stream/CodecGuard.h"

#include <gtest/gtest.h>

namespace quarnel::codecs {
namespace {

TEST(CodecGuard, KnowsACodecByTheStartOfAPacket) {
    const std::pair<std::vector<unsigned char>, std::optional<VideoCodec>> kStarts[] = {
        {{0, 0, 1, 0xB3, 45, 2, 64, 0x33, 0, 0, 0, 0}, VideoCodec::MPEG2},
        {{0, 0, 1, 0xB0, 1, 0, 0, 1, 0xB5}, VideoCodec::MPEG4},
        {{0, 0, 0, 1, 0x09, 0xF0, 0, 0, 0, 1, 0x67}, VideoCodec::H264},
        {{0, 0, 0, 1, 0x67, 77, 0x40, 31, 0x95, 0xA0}, VideoCodec::H264},  // without a delimiter
        {{0, 0, 0, 1, 0x46, 1, 0x50, 0, 0, 0, 1, 0x40}, VideoCodec::HEVC},
        {{0, 0, 1, 0x09, 0x2B, 0xF8, 0x7D, 0x29, 0x48, 0x8B, 0x1A}, {}},  // MPEG-2 slices
        {{0, 0, 1, 0x09, 0x22, 0xB0, 0x38, 0xB0, 0, 0, 1, 0x0A}, {}},     // in which nothing moves
        {{0, 0, 1, 0x27, 0x2B, 0xF8, 0x7D, 0x29, 0x48, 0x8B, 0x1A}, {}},
        {{0, 0, 1}, {}},
    };
    for (const auto& [bytes, codec] : kStarts) {
        Buffer payload;
        payload.write(bytes.data(), bytes.size());
        // The last byte identifies the failing row, except for the two that end in 0x1A; the cast
        // prints it as a number, not a character.
        EXPECT_EQ(findCodec(payload), codec) << int(bytes.back());
    }
}

TEST(CodecGuard, IsNotMisledByTheMiddleOfAPicture) {
    // The code 0x27 lies in the range of MPEG-2 slices, but its low five bits are 7, an H.264
    // sequence parameter set, so findCodec takes it for H.264. Only the flag given to admits
    // decides whether an MPEG-2 guard accepts it.
    constexpr unsigned char kSlice[] = {0, 0, 1, 0x27, 0x42, 0xA8, 0x1F, 0x40, 0x91, 0x7A};
    Buffer payload;
    payload.write(kSlice, sizeof kSlice);
    EXPECT_EQ(findCodec(payload), VideoCodec::H264);
    EXPECT_TRUE(CodecGuard(VideoCodec::MPEG2).admits(payload, false));
    EXPECT_FALSE(CodecGuard(VideoCodec::MPEG2).admits(payload, true));
}

}  // namespace
}  // namespace quarnel::codecs
