/*
 * Feeds handwritten H.264 fields to a PictureWatch and checks which frames it reports as damaged
 * and where it sees a gap. makeField builds the bytes of a field, and follow wraps them in a PES
 * packet and hands it over with its number, its time and whether a loss came before it. The watch
 * carries state from field to field, so the tests feed them in stream order and ask about damage
 * only after the last.
 */
#include "core/src/codecs/pictures/PictureWatch.h"

#include <gtest/gtest.h>

#include "libs/bytes/BitWriter.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/h264/NALU.h"
#include "tests/support/Files.h"

namespace quarnel::codecs {
namespace {

// In the 90 kHz units of PES timestamps this is 20 ms, or 50 fields a second.
constexpr std::uint64_t kFieldTicks = 1800;

/// A field of H.264 video, written by hand as ffmpeg codes none. All but the first two are those of
/// B pictures, which have the same number.
Bytes makeField(unsigned int field) {
    Bytes stream = test::fromHex("00000001 674d001e da0b1248 00000001 68ce3880");
    const bool isReference = field < 2;
    bytes::BitWriter bits(stream);
    bits.write(24, 1).write(8, isReference << 5 | h264::NALU::NON_IDR_SLICE).ue(0).ue(2).ue(0);
    // The frame number is 0 for the first two fields and 1 for all others, so it cannot reveal
    // which later field is absent. The second flag marks odd fields as bottom ones.
    bits.write(4, !isReference).flag(true).flag(field % 2).se(0).flag(true).alignToByte();
    return stream;
}

bool follow(PictureWatch& watch, unsigned int field, std::uint64_t time, bool isAfterLoss) {
    const Bytes stream = makeField(field);
    Buffer payload;
    payload.write(stream.data(), static_cast<unsigned int>(stream.size()));
    const mpeg2::PESPacket packet(&payload, 0xE0, true, time, false, 0);
    return watch.follow(packet, field, {}, isAfterLoss);
}

// Field 9 is the second of the frame that starts with field 8. It is either left out without
// notice, or delivered and followed by a loss reported with field 10; both must damage the frame
// at 8 * 1800 and spare the one that starts at field 10.
TEST(PictureWatch, AFrameIsDamagedWithItsSecondField) {
    constexpr unsigned int kFields = 20, kDamaged = 9;
    for (const bool isMissing : {false, true}) {
        PictureWatch watch(VideoCodec::H264, [](std::uint64_t offset) {
            return PictureWatch::Recovery{0, offset, offset};
        });
        for (unsigned int field = 0; field < kFields; ++field) {
            if (isMissing && field == kDamaged) continue;
            follow(watch, field, field * kFieldTicks, !isMissing && field == kDamaged + 1);
        }
        for (unsigned int field = 0; field < kFields; field += 2) {
            EXPECT_EQ(watch.isDamaged(field * kFieldTicks, false), field == kDamaged - 1)
                << isMissing << field;
        }
    }
}

TEST(PictureWatch, FindsAGapAlsoAfterTheTimesHaveWrappedOrJumpedBack) {
    constexpr unsigned int kFieldsBefore = 20, kLost = 120, kNext = 130;
    constexpr std::uint64_t kRange = std::uint64_t{1} << 33;
    // The first start makes field 20 land exactly on 2^33, where the time wraps to 0; the second
    // starts at 2^31, from which the same 0 is a jump back.
    for (const std::uint64_t first : {kRange - kFieldsBefore * kFieldTicks, kRange / 4}) {
        PictureWatch watch(VideoCodec::H264);
        for (unsigned int field = 0; field < kLost; ++field) {
            const std::uint64_t time = field < kFieldsBefore
                                           ? first + field * kFieldTicks
                                           : (field - kFieldsBefore) * kFieldTicks;
            EXPECT_FALSE(follow(watch, field, time, false)) << field;
        }
        // Fields 120 to 129 are lost, so the time moves on by 11 fields instead of one.
        EXPECT_TRUE(follow(watch, kNext, (kNext - kFieldsBefore) * kFieldTicks, true)) << first;
    }
}

}  // namespace
}  // namespace quarnel::codecs
