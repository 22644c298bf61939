/*
 * Runs the Stabilizer on views cut from photographs, so that the true motion between two frames is
 * known to the pixel. Moving the cut to the right plays a camera moving right, and the correction
 * should then have the same sign and size. Translations come in units of 1/256 of the frame's
 * width, in x and y alike, and the tests multiply by width / 256 to get pixels. The stabilizer
 * remembers earlier frames, so a test that starts a new sequence clears the history or relies on a
 * cut or a new frame shape to do so.
 */
#include "quarnel/vision/Stabilizer.h"

#include <gtest/gtest.h>

#include <random>

#include "core/src/image/Planes.h"
#include "tests/support/frames/Frames.h"
#include "tests/support/shaky/ShakyVideo.h"

namespace quarnel::vision {
namespace {

using test::GreyFrame;
using test::ShakyVideo;
using enum Stabilizer::ResultEnum;

/// 400 x 300 pixels of a photograph, from (x, y).
struct View : Image {
    View(const Image& scene, int x, int y) { scene.clip(*this, x, y, Size(400, 300)); }
};

// Mean absolute difference of the grey values, or of the first plane. The region has to lie within
// both images and must not be empty, since the sum is divided by its width and height.
double meanDifference(const Image& a, const Image& b, const Rectangle& region) {
    double sum = 0;
    for (int y = region.getY(); y < region.getTop(); ++y) {
        for (int x = region.getX(); x < region.getRight(); ++x) {
            sum += std::abs(*planes::at(a, x, y) - *planes::at(b, x, y));
        }
    }
    return sum / region.getWidth() / region.getHeight();
}

const Rectangle kWhole(0, 0, Size(400, 300));
// Leaves out 50 pixels on each side, where a shifted frame has nothing to show.
const Rectangle kMiddle(50, 50, Size(300, 200));

class StabilizerTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(stabilizer.initialize()); }

    /// Whether a jolt is taken out, starting from a cleared history.
    void expectSteadied(const Image& photograph) {
        const View first(photograph, 100, 100);
        const View jolted(photograph, 106, 96);
        ASSERT_EQ(stabilizer.stabilize(output, first), SUCCESS);
        EXPECT_EQ(meanDifference(output, first, kMiddle), 0);
        ASSERT_EQ(stabilizer.stabilize(output, jolted), SUCCESS);
        EXPECT_LT(meanDifference(output, first, kMiddle),
                  meanDifference(jolted, first, kMiddle) / 6);
    }

    const GreyFrame scene{"aero1.jpg"};
    Stabilizer stabilizer;
    Image output;
};

TEST(Stabilizer, TakesTheJitterOutOfAPan) {
    const test::Bytes shaky = ShakyVideo("aero1.jpg", 40, 3).frames();
    const double before = ShakyVideo::jitterOf(shaky);
    for (const auto edgeMode : {Stabilizer::CROP, Stabilizer::FILL}) {
        Stabilizer stabilizer;
        ASSERT_TRUE(stabilizer.initialize(Stabilizer::SMOOTH, Stabilizer::RIGID, edgeMode));
        // Frames are overwritten in place, so each edge mode needs its own copy of the shaky
        // video.
        test::Bytes video = shaky;
        for (std::size_t at = 0; at < video.size(); at += ShakyVideo::kFrameBytes) {
            const Size size(ShakyVideo::kWidth, ShakyVideo::kHeight);
            // The two chroma planes follow the luma plane. In YUV420 each has a quarter as many
            // samples, so a frame is 1.5 times the luma and one chroma plane is a sixth of the
            // frame.
            unsigned char* chroma = &video[at] + ShakyVideo::kWidth * ShakyVideo::kHeight;
            unsigned char* planes[] = {&video[at], chroma, chroma + ShakyVideo::kFrameBytes / 6};
            Image frame;
            // The image refers to the bytes of the video and copies nothing. Stabilizing it into
            // itself therefore writes the result back to where the jitter is measured afterwards.
            ASSERT_TRUE(frame.assignReference(planes, size, Image::YUV420, Image::TOP_LEFT, 3));
            ASSERT_EQ(stabilizer.stabilize(frame, frame), SUCCESS);
        }
        const double after = ShakyVideo::jitterOf(video);
        RecordProperty("jitter" + std::to_string(edgeMode), std::to_string(after / before));
        EXPECT_LT(after, 0.3 * before) << edgeMode;
    }
}

// As between the frames of a slow camera, or of one that is knocked.
TEST_F(StabilizerTest, TakesOutJoltsOfATenthOfTheFrame) {
    // At full strength and with the widest limit, neither smoothing nor clipping takes anything
    // off, so the correction is the jolt as it was measured.
    stabilizer.setStabilizationStrength(1);
    stabilizer.setMaximumCorrection(1);
    for (const char* name : {"aero1.jpg", "building.jpg", "fruits.jpg"}) {
        const GreyFrame photograph(name);
        // 40 pixels are a tenth of the width of 400. The start at 50 leaves room for the cut to
        // move 40 either way.
        for (const auto& [x, y] : {std::pair{40, 0}, {-40, 25}, {0, 40}, {35, 35}}) {
            Homography correction;
            stabilizer.clearHistory();
            ASSERT_EQ(stabilizer.stabilize(correction, View(photograph, 50, 50)), SUCCESS);
            ASSERT_EQ(stabilizer.stabilize(correction, View(photograph, 50 + x, 50 + y)), SUCCESS);
            // A jolt of 40 pixels is a correction of 25.6, and 25.6 * 400 / 256 is 40 again. The
            // vertical one is scaled by the width as well.
            EXPECT_NEAR(correction(0, 2) * 400 / 256, x, 1) << name << ' ' << y;
            EXPECT_NEAR(correction(1, 2) * 400 / 256, y, 1) << name << ' ' << x;
        }
    }
}

TEST_F(StabilizerTest, LockHoldsStillWhereSmoothFollows) {
    const auto driftOfView = [&](Stabilizer::StabilizationModeEnum mode) {
        stabilizer.setStabilizationMode(mode);
        stabilizer.clearHistory();
        // The fixed seed gives both modes the same jitter.
        std::mt19937 random(1);
        double start = 0;
        double viewX = 0;
        for (int i = 0; i < 170; ++i) {
            // Jitter of 0 to 4 pixels, and from frame 110 on a pan of half a pixel per frame. The
            // integer division makes it 59 / 2 = 29 pixels at the last frame.
            const int x = 100 + random() % 5 + std::max(i - 110, 0) / 2;
            Homography correction;
            EXPECT_EQ(stabilizer.stabilize(correction, View(scene, x, 100 + random() % 5)),
                      SUCCESS);
            // Where the steadied view looks in the scene: the position of the camera less the
            // correction.
            viewX = x - correction(0, 2) * 400 / 256;
            if (i == 110) start = viewX;
        }
        return std::abs(viewX - start);
    };
    EXPECT_LT(driftOfView(Stabilizer::LOCK), 0.5);
    EXPECT_GT(driftOfView(Stabilizer::SMOOTH), 10);
}

TEST_F(StabilizerTest, PassesACutThroughAndStartsAgain) {
    const GreyFrame other("building.jpg");
    expectSteadied(scene);
    // Starts as a rotation, so that the check below can tell a correction that was reset from one
    // left untouched.
    Homography correction = test::motionOf(scene, 5, 1, 0, 0);
    const View cut(other, 100, 100);
    // A cut is reported as a failure, yet the output is the new frame unchanged and the correction
    // is the identity, so a caller can go on showing frames.
    EXPECT_EQ(stabilizer.stabilize(output, correction, cut), TRACKING_FAILED);
    EXPECT_EQ(meanDifference(output, cut, kWhole), 0);
    EXPECT_EQ(test::cornerError(correction, Homography(), kWhole), 0);
    // No clearHistory is needed before this: the frame after a cut already starts a new history.
    expectSteadied(other);

    // Without the detection it is up to the alignment.
    stabilizer.setDetectSceneChange(false);
    EXPECT_EQ(stabilizer.stabilize(output, View(other, 100, 100)), SUCCESS);
    EXPECT_EQ(stabilizer.stabilize(output, View(other, 103, 100)), SUCCESS);
    // With the detection off an unrelated picture still fails, now because it cannot be aligned.
    EXPECT_EQ(stabilizer.stabilize(output, View(scene, 100, 100)), TRACKING_FAILED);
}

TEST_F(StabilizerTest, APanoramaIsNoCut) {
    const auto strip = [&](int x, int y) {
        Image frame;
        Homography correction;
        scene.clip(frame, x, y, Size(600, 170));
        return stabilizer.stabilize(correction, frame);
    };
    EXPECT_EQ(strip(10, 100), SUCCESS);
    EXPECT_EQ(strip(13, 102), SUCCESS);
    // The previous strip ended at row 271 and this one starts at 300. They share no row, so even
    // the same photograph counts as lost.
    EXPECT_EQ(strip(13, 300), TRACKING_FAILED);
}

// Few rows of it are left to go by when a frame moves across its length.
TEST_F(StabilizerTest, AJoltOfAPanoramaIsFollowedOrRefused) {
    stabilizer.setStabilizationStrength(1);
    stabilizer.setMaximumCorrection(1);
    int followed = 0;
    for (int shift = 5; shift <= 50; shift += 3) {
        // A strip has 84 rows, so a shift of 50 leaves 34 of them in common.
        for (const int y : {-shift, shift}) {
            Image first, jolted;
            scene.clip(first, 60, 150, Size(504, 84));
            scene.clip(jolted, 60 + shift, 150 + y, Size(504, 84));
            Homography correction;
            stabilizer.clearHistory();
            ASSERT_EQ(stabilizer.stabilize(correction, first), SUCCESS);
            // A refusal is allowed; a wrong answer is not. What is followed has to be right within
            // 2 pixels.
            if (stabilizer.stabilize(correction, jolted) != SUCCESS) continue;
            ++followed;
            EXPECT_NEAR(correction(0, 2) * 504 / 256, shift, 2) << y;
            EXPECT_NEAR(correction(1, 2) * 504 / 256, y, 2) << shift;
        }
    }
    // Of 32 jolts more than 10 have to be followed, or refusing everything would pass.
    EXPECT_GT(followed, 10);
}

// As when clouds pass, the camera's exposure follows what it sees, or dusk falls.
TEST_F(StabilizerTest, ChangesOfLightDoNotShakeTheView) {
    stabilizer.setStabilizationMode(Stabilizer::LOCK);
    stabilizer.setStabilizationStrength(1);
    // The light swings between full and half.
    const auto clouds = [](int i) { return 0.75 + 0.25 * std::cos(0.3 * i); };
    // By frame 49 about 37% of the light is left.
    const auto dusk = [](int i) { return std::pow(0.98, i); };
    // Hides the method of the fixture that has the same name. The first frame has no shake, so
    // under the lock the correction has to equal the shake itself, and an error caused by the
    // light shows up directly.
    const auto expectSteadied = [&](const char* name, const auto& exposure) {
        const GreyFrame ground(name);
        stabilizer.clearHistory();
        for (int i = 0; i < 50; ++i) {
            const int shake = static_cast<int>(std::lround(3 * std::sin(0.8 * i)));
            View frame(ground, 50 + shake, 20);
            for (int y = 0; y < 300; ++y) {
                for (int x = 0; x < 400; ++x) *planes::at(frame, x, y) *= exposure(i);
            }
            Homography correction;
            ASSERT_EQ(stabilizer.stabilize(correction, frame), SUCCESS) << i;
            EXPECT_NEAR(correction(0, 2) * 400 / 256, shake, 0.3) << name << ' ' << i;
        }
    };
    for (const char* name : {"aero1.jpg", "building.jpg", "messi5.jpg", "fruits.jpg", "home.jpg"}) {
        expectSteadied(name, clouds);
    }
    for (const char* name : {"stuff.jpg", "leuvenA.jpg"}) expectSteadied(name, dusk);
}

// Not even by a fraction of a pixel, which shows in a large frame.
TEST_F(StabilizerTest, ASlowPanIsFollowedWithoutJumps) {
    stabilizer.setStabilizationMode(Stabilizer::LOCK);
    stabilizer.setStabilizationStrength(1);
    // The pan ends 102.7 pixels from its start, more than a quarter of the width, which a smaller
    // limit could cut.
    stabilizer.setMaximumCorrection(1);
    const GreyFrame photograph("fruits.jpg");
    double last = 0;
    for (int i = 0; i < 80; ++i) {
        const double x = 1.3 * i;
        // The photograph itself is moved, by fractions of a pixel, and then cut at a fixed place.
        // Moving the cut could only give whole pixels.
        const View frame(GreyFrame(photograph, test::motionOf(photograph, 0, 1, -x, 0)), 0, 60);
        Homography correction;
        ASSERT_EQ(stabilizer.stabilize(correction, frame), SUCCESS) << i;
        const double miss = correction(0, 2) * 400 / 256 - x;
        // Compares the error with that of the frame before. A slow drift is tolerated, a jump of
        // more than 0.2 pixels is not.
        EXPECT_NEAR(miss, last, 0.2) << i;
        last = miss;
    }
}

// As between the frames of quick cameras, whose errors would add up.
TEST_F(StabilizerTest, SmallStepsAreMeasuredInFull) {
    stabilizer.setStabilizationMode(Stabilizer::LOCK);
    stabilizer.setStabilizationStrength(1);
    for (const char* name : {"aero1.jpg", "building.jpg"}) {
        const GreyFrame photograph(name);
        stabilizer.clearHistory();
        Homography correction;
        for (int i = 0; i <= 40; ++i) {
            const Homography motion = test::motionOf(photograph, 0, 1, -0.15 * i, 0);
            const View frame(GreyFrame(photograph, motion), 100, 60);
            ASSERT_EQ(stabilizer.stabilize(correction, frame), SUCCESS) << i;
        }
        // 40 steps of 0.15 add up to 6 pixels. Losing a tenth of each step would leave an error of
        // 0.6 and fail.
        EXPECT_NEAR(correction(0, 2) * 400 / 256, 0.15 * 40, 0.55) << name;
    }
}

// 640 x 360 and 1280 x 960 are as usual as 640 x 480 and 1280 x 720.
TEST_F(StabilizerTest, PixelsOfUsualWidthsAreSquare) {
    stabilizer.setStabilizationStrength(1);
    for (const Size& size : {Size(640, 360), Size(640, 480), Size(960, 640)}) {
        Image large, first, second;
        ASSERT_TRUE(scene.scale(large, 1.8));
        ASSERT_TRUE(large.clip(first, 40, 40, size));
        // 12 pixels further both ways. If pixels are taken as square, the two parts of the
        // correction agree: at a width of 640 both are 12 * 256 / 640 = 4.8.
        ASSERT_TRUE(large.clip(second, 52, 52, size));
        Homography correction;
        ASSERT_EQ(stabilizer.stabilize(correction, first), SUCCESS);
        ASSERT_EQ(stabilizer.stabilize(correction, second), SUCCESS);
        EXPECT_NEAR(correction(0, 2), correction(1, 2), 0.05) << size.getHeight();
    }
}

// Such as gravel and grass, which only large frames show.
TEST_F(StabilizerTest, FineDetailDoesNotShakeLargeFrames) {
    stabilizer.setStabilizationMode(Stabilizer::LOCK);
    stabilizer.setStabilizationStrength(1);
    const Size size(2400, 1350);
    Image large;
    ASSERT_TRUE(scene.scale(large, 4));
    std::mt19937 random(1);
    // The noise covers 2450 x 1400 pixels, enough for the frames below, which start at most 40
    // pixels in. It belongs to the scene and moves with it.
    for (int y = 0; y < 1400; ++y) {
        for (int x = 0; x < 2450; ++x) {
            unsigned char& grey = *planes::at(large, x, y);
            // The cast comes before the subtraction because the generator returns unsigned
            // numbers, which would wrap below zero. The noise runs from -40 to 40.
            grey = std::clamp<int>(grey + static_cast<int>(random() % 81) - 40, 0, 255);
        }
    }
    for (int i = 0; i < 6; ++i) {
        // Gives 0, 17, 34, 11, 28 and 5. The cut moves up by as much as it moves right, hence -x
        // for the vertical correction.
        const int x = i * 17 % 40;
        Image frame;
        Homography correction;
        ASSERT_TRUE(large.clip(frame, x, 40 - x, size));
        ASSERT_EQ(stabilizer.stabilize(correction, frame), SUCCESS);
        EXPECT_NEAR(correction(0, 2) * 2400 / 256, x, 1.5);
        EXPECT_NEAR(correction(1, 2) * 2400 / 256, -x, 1.5);
        // 1200 is half the width, so this is how many pixels a wrongly measured rotation would
        // move the side edge.
        EXPECT_NEAR(correction(0, 1) * 1200, 0, 0.3);
    }
}

TEST_F(StabilizerTest, RotationIsCorrectedOnlyInRigidMode) {
    const GreyFrame turned(scene, test::motionOf(scene, 1, 1, 0, 0));
    for (const auto mode : {Stabilizer::TRANSLATION, Stabilizer::RIGID}) {
        stabilizer.setMotionMode(mode);
        Homography correction;
        ASSERT_EQ(stabilizer.stabilize(correction, scene), SUCCESS);
        ASSERT_EQ(stabilizer.stabilize(correction, turned), SUCCESS);
        // The scene was turned by one degree, 0.01745 radians. At the default strength 98% of a
        // sudden turn is taken out at once, and in TRANSLATION mode no rotation may appear at all.
        EXPECT_NEAR(correction(0, 1), mode == Stabilizer::RIGID ? 0.98 * 0.01745 : 0, 5e-4);
    }
}

TEST_F(StabilizerTest, BordersAreBlackZoomedAwayOrFilled) {
    const View first(scene, 100, 100);
    // Columns 20 to 27 lie in the part that the corrected frame no longer covers at the end of the
    // pan.
    const Rectangle uncovered(20, 50, Size(8, 200));
    const GreyFrame black(kWhole.getSize(), [](int, int) { return 0; });
    // Plays 32 pixels of pan in steps of 8 from a cleared history, so each setting is judged on
    // the same frames. A failed ASSERT leaves this lambda only, and the test goes on.
    const auto pan = [&] {
        stabilizer.clearHistory();
        for (int x = 100; x <= 132; x += 8) {
            ASSERT_EQ(stabilizer.stabilize(output, View(scene, x, 100)), SUCCESS);
        }
    };
    pan();
    EXPECT_EQ(meanDifference(output, black, uncovered), 0);

    ASSERT_TRUE(stabilizer.setCropMargin(0.25));
    pan();
    // With the margin the picture is enlarged until the gap lies outside, so the same columns now
    // show the scene.
    EXPECT_GT(meanDifference(output, black, uncovered), 50);

    stabilizer.setEdgeMode(Stabilizer::FILL);
    stabilizer.setStabilizationMode(Stabilizer::LOCK);
    pan();
    // The lock keeps the view where the first frame was, so what earlier frames fill in has to
    // resemble that frame.
    EXPECT_LT(meanDifference(output, first, {24, 50, Size(24, 200)}), 3);
    EXPECT_EQ(meanDifference(output, black, {0, 0, Size(18, 300)}), 0);  // Never drawn.
}

// A margin of 15% is no whole number of pixels then.
TEST_F(StabilizerTest, FillingShiftsNoFrameOfAnOddSize) {
    stabilizer.setEdgeMode(Stabilizer::FILL);
    Image first;
    ASSERT_TRUE(scene.clip(first, 100, 100, Size(404, 306)));
    ASSERT_EQ(stabilizer.stabilize(output, first), SUCCESS);
    // 15% of 404 is 60.6 and of 306 is 45.9. A shift by the lost fraction would resample the
    // picture, and the difference would no longer be exactly zero.
    EXPECT_EQ(meanDifference(output, first, {20, 20, Size(364, 266)}), 0);
}

TEST_F(StabilizerTest, AMaskOrARegionHidesWhatStandsStill) {
    // Builds a frame whose right part has moved by 5 pixels while the left 260 columns stand
    // still, as an overlay would, and returns the horizontal correction in pixels. The detection
    // of cuts is off, so that such a mixture is left to the alignment.
    const auto measured = [&] {
        stabilizer.clearHistory();
        stabilizer.setDetectSceneChange(false);
        View moved(scene, 105, 100);
        const View first(scene, 100, 100);
        first.copy(moved, {0, 0, Size(260, 300)});
        Homography correction;
        EXPECT_EQ(stabilizer.stabilize(correction, first), SUCCESS);
        EXPECT_EQ(stabilizer.stabilize(correction, moved), SUCCESS);
        return correction(0, 2) * 400 / 256;
    };
    // The still part covers more than half of the frame and holds the result down.
    EXPECT_LT(measured(), 2.5);
    stabilizer.setRegionOfInterest({270, 40, Size(100, 220)});
    // The region has only moving content, and 98% of 5 pixels is 4.9.
    EXPECT_NEAR(measured(), 4.9, 0.2);

    stabilizer.setRegionOfInterest({});
    Mask mask;
    mask.setSize(400, 300);
    // Cleared pixels are ignored, so columns 270 to 399 are left to measure by.
    mask.clear({0, 0, Size(270, 300)});
    ASSERT_TRUE(stabilizer.setMask(mask));
    EXPECT_NEAR(measured(), 4.9, 0.2);

    Image wider;
    scene.clip(wider, 0, 0, Size(500, 300));
    // Tried twice, because the refusal must not adopt the new size and let the next such frame
    // pass. The mask has to work for the right size afterwards.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(stabilizer.stabilize(output, wider), INVALID_MASK);
    EXPECT_NEAR(measured(), 4.9, 0.2);

    mask.setSize(200, 300);
    // A mask of any size is accepted here, and a mismatch shows only when a frame arrives.
    ASSERT_TRUE(stabilizer.setMask(mask));
    EXPECT_EQ(stabilizer.stabilize(output, View(scene, 0, 0)), INVALID_MASK);
    // The output is the frame itself even though the call failed. The view was cut at (0, 0), so
    // it can be compared with the scene directly.
    EXPECT_EQ(meanDifference(output, scene, kWhole), 0);
    // An empty mask removes the one that was set, after which there is none to get.
    ASSERT_TRUE(stabilizer.setMask(Mask()));
    EXPECT_FALSE(stabilizer.getMask(mask));
    EXPECT_LT(measured(), 2.5);
}

TEST_F(StabilizerTest, FollowsChangesOfTheFramesShape) {
    stabilizer.setEdgeMode(Stabilizer::FILL);
    ASSERT_EQ(stabilizer.stabilize(output, GreyFrame("graf1.png")), SUCCESS);
    expectSteadied(scene);
    // The region follows the new size with 15% off each side: 60 of 400 and 45 of 300, which
    // leaves 280 x 210.
    EXPECT_EQ(stabilizer.getRegionOfInterest(), Rectangle(60, 45, Size(280, 210)));

    Image frame;
    for (const auto space : {Image::BGR24, Image::RGBA32, Image::YUV422}) {
        ASSERT_TRUE(View(scene, 0, 0).convert(frame, space));
        // The same origin twice gives a frame that is aligned with a like one, then the origin
        // flips while the history is still there.
        for (const auto origin : {Image::TOP_LEFT, Image::TOP_LEFT, Image::BOTTOM_LEFT}) {
            frame.setOrigin(origin);
            ASSERT_EQ(stabilizer.stabilize(output, frame), SUCCESS);
            EXPECT_EQ(output.getColorSpace(), space);
        }
    }

    // At 640 x 480 deinterlacing is reported from the second frame on, but it must not alter a
    // progressive picture, as the comparison below checks.
    for (const bool isDeinterlaced : {false, true}) {
        ASSERT_EQ(stabilizer.stabilize(output, scene), SUCCESS);  // 640 x 480
        EXPECT_EQ(stabilizer.getDeinterlace(), isDeinterlaced);
    }
    const Rectangle middle(100, 100, Size(400, 280));
    EXPECT_EQ(meanDifference(output, scene, middle), 0) << "progressive frames keep their rows";

    Image interlaced;
    ASSERT_TRUE(scene.copy(interlaced));
    for (int y = 0; y + 1 < 480; y += 2) {  // The odd field is 8 pixels further.
        // Copies 632 pixels, as a row of 640 read from column 8 has no more.
        std::copy_n(planes::at(scene, 8, y + 1), 632, planes::at(interlaced, 0, y + 1));
    }
    ASSERT_EQ(stabilizer.stabilize(output, interlaced), SUCCESS);
    // Here the fields disagree, so the output has to differ from the input.
    EXPECT_GT(meanDifference(output, interlaced, middle), 3);
    stabilizer.clearHistory();
    ASSERT_EQ(stabilizer.stabilize(output, scene), SUCCESS);
    EXPECT_EQ(meanDifference(output, scene, middle), 0) << "nor need the next video be interlaced";
}

TEST_F(StabilizerTest, RefusesWhatItCannotUse) {
    EXPECT_EQ(Stabilizer().stabilize(output, scene), NOT_INITIALIZED);
    EXPECT_EQ(stabilizer.stabilize(output, Image()), INVALID_IMAGE);
    for (const Size& size : {Size(1, 1), Size(30, 30), Size(2000, 2), Size(2, 40)}) {
        const GreyFrame flat(size, [](int, int) { return 90; });
        for (const auto mode : {Stabilizer::CROP, Stabilizer::FILL}) {
            stabilizer.setEdgeMode(mode);
            // The result is not checked, as a first frame has nothing to be aligned with. The
            // second has to fail for want of any detail, and the output must still have the size
            // of the frame.
            stabilizer.stabilize(output, flat);
            EXPECT_NE(stabilizer.stabilize(output, flat), SUCCESS);
            EXPECT_EQ(output.getSize(), size);
        }
    }
    const GreyFrame thin(Size(2000, 2), [](int, int) { return 90; });
    // A width of 2000 brought down to 256 leaves 2 * 256 / 2000 rows, about a quarter of one.
    EXPECT_EQ(stabilizer.stabilize(output, thin), CONVERSION_FAILED) << "no row is left of it";
    // These values lie just outside what is accepted: a margin of 0.25 was taken above, and 0.26
    // is refused.
    EXPECT_FALSE(stabilizer.setMaximumCorrection(0.04));
    EXPECT_FALSE(stabilizer.setCropMargin(0.26));
    // NAN compares false with everything, so a check that merely looks for values below or above
    // the range would let it in.
    EXPECT_FALSE(stabilizer.setStabilizationStrength(NAN));
    EXPECT_FALSE(stabilizer.setSceneChangeThreshold(-1));
    // A refused value leaves the setting as it was, here at its default.
    EXPECT_EQ(stabilizer.getStabilizationStrength(), 0.9);
}

}  // namespace
}  // namespace quarnel::vision
