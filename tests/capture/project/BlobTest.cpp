/*
 * Checks the size of a rotated blob and the split of its old origin codes into method, color and
 * status. The first test changes one blob step by step, so a later check depends on the fields set
 * earlier.
 */
#include <gmock/gmock.h>

#include <numbers>

#include "capture/project/LegacyBlob.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;

TEST(Blob, ExtentsFollowTheRotatedEllipse) {
    VBlob_V3 blob{.width = 4, .height = 2};
    EXPECT_THAT(blob.GetPatchExtents(1.5, 2), ElementsAre(4, 4, 5, 5));
    // A quarter turn swaps the sides, so 4 by 2 becomes 2 by 4. The float pi is inexact, hence the
    // tolerance.
    blob.angle = std::numbers::pi_v<float> / 2;
    EXPECT_THAT(blob.GetBoundingBoxSize(), ElementsAre(DoubleNear(2, 1e-6), DoubleNear(4, 1e-6)));
    blob.width = std::numeric_limits<float>::quiet_NaN();
    EXPECT_THAT(blob.GetPatchExtents(1, 0), ElementsAre(0, 0, 0, 0));
}

TEST(Blob, OldCodesSplitIntoThree) {
    // No valid code yields 9, so a 9 still present after decoding shows that codes -1 and 9 leave
    // the outputs alone.
    constexpr int kUntouched = 9;
    const struct {
        int code, method, color, status, oldMethod;
    } cases[] = {{0, 2, 0, 1, 0},
                 {1, 4, 0, 2, 4},
                 {2, 0, 0, 2, 0},
                 {3, 3, 0, 2, 3},
                 {4, 2, 1, 1, 2},
                 {5, 2, 2, 1, 2},
                 {6, 2, 0, 1, 0},
                 {7, 1, 1, 1, 1},
                 {8, 1, 2, 1, 1},
                 {-1, kUntouched, kUntouched, kUntouched, 0},
                 {9, kUntouched, kUntouched, kUntouched, 0}};
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.code);
        const VBlob_V2 old{.HowWasItGenerated = EHowWasItGenerated{expected.code}};
        std::array<std::uint8_t, 3> codes{kUntouched, kUntouched, kUntouched};
        Fenra::DecodeLegacyDetectionOrigin(old.HowWasItGenerated, codes[0], codes[1], codes[2]);
        EXPECT_THAT(codes, ElementsAre(expected.method, expected.color, expected.status));
        EXPECT_EQ(old.GetDetectionMethod(), expected.oldMethod);
        EXPECT_EQ(old.IsDetected(), expected.status == 1);
    }
    EXPECT_EQ(testing::PrintToString(EHowWasItGenerated{6}), "CascadeDetector");
}

}  // namespace
