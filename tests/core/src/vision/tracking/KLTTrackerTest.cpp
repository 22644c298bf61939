/*
 * Aligns a region of a photograph with warped, darkened, partly covered or unrelated pictures and
 * compares the homography found with the true one at the region's corners. The fixture's align
 * builds pyramids of both pictures and passes them to the tracker, which keeps them, so a later
 * call can run on the same inputs. Settings such as the motion model, the mask and the pyramid
 * levels also stay from one call to the next within a test. A failed alignment must leave the
 * caller's result untouched. The last test checks the matrix arithmetic of the supplement on its
 * own.
 */
#include <gtest/gtest.h>

#include "core/src/vision/tracking/klt/KLTTrackerSupplement.h"
#include "quarnel/vision/KLTTracker.h"
#include "tests/support/frames/Frames.h"

namespace quarnel::vision {
namespace {

using test::cornerError;
using test::GreyFrame;

ImagePyramid pyramidOf(const Image& image, unsigned int levels = 4) {
    ImagePyramid pyramid;
    EXPECT_TRUE(pyramid.buildGaussianPyramid(image, levels));
    return pyramid;
}

struct KLT : testing::Test {
    KLT() { tracker.initialize(); }

    // Overwrites `result` on success. The start defaults to the identity, so the tracker has to
    // cover the whole motion itself.
    KLTTracker::ResultEnum align(const Image& target, const Homography& start = {}) {
        return tracker.track(result, start, pyramidOf(photo), region, pyramidOf(target), {});
    }

    const GreyFrame photo{"aero1.jpg"};
    const Rectangle region{101, 83, {401, 299}};
    // Uses `photo`, which therefore has to be declared before it.
    const Homography motion = test::motionOf(photo, 1.5, 1.02, 6.4, -4.7);
    KLTTracker tracker;
    Homography result;
};

TEST_F(KLT, RecoversEachModelsMotion) {
    Homography affine = motion;
    // Shear and an uneven change of height, which a similarity cannot express, so the last case
    // passes only if the affine model really fits its extra parameters.
    affine(0, 1) += 0.02;
    affine(1, 1) -= 0.03;
    const std::pair<KLTTracker::MotionModelEnum, Homography> cases[] = {
        {KLTTracker::TRANSLATION, test::motionOf(photo, 0, 1, 13.5, -9.25)},
        {KLTTracker::RIGID, test::motionOf(photo, -2.5, 1, 7.3, 5.1)},
        {KLTTracker::SIMILARITY, motion},
        {KLTTracker::AFFINE, affine}};
    for (const auto& [model, truth] : cases) {
        tracker.setMotionModel(model);
        ASSERT_EQ(align(GreyFrame(photo, truth)), KLTTracker::SUCCESS);
        EXPECT_LT(cornerError(result, truth, region), 0.1) << model;
        // Accepts an error from 0.5 to 7.5. It may not be 0, because the target has been
        // resampled.
        EXPECT_NEAR(tracker.getRMSError(), 4, 3.5);
        const std::vector<unsigned int> iterations = tracker.getIterationsPerLevel();
        ASSERT_EQ(iterations.size(), 4U);
        // Index 0 is the finest level. The coarser ones should have done most of the work, leaving
        // it fewer than ten steps, but it must take at least one.
        EXPECT_TRUE(iterations[0] >= 1 && iterations[0] < 10) << iterations[0];
    }
    ASSERT_TRUE(tracker.initialize(KLTTracker::AFFINE, 10));
    // Runs on the pyramids of the last case, the affine one, which survive another initialize.
    // That is why the result is compared with `affine`.
    ASSERT_EQ(tracker.track(result, {}), KLTTracker::SUCCESS) << "the inputs stay";
    EXPECT_LT(cornerError(result, affine, region), 0.1);
}

TEST_F(KLT, AMaskHidesWhatMovesOtherwiseAlsoWithoutLevelZero) {
    const GreyFrame moved(photo, motion);
    const GreyFrame target(photo.getSize(), [&](int x, int y) {
        // The picture stands still left of column 300 and moves right of it.
        return (x < 300 ? photo : moved).getBaseAddress()[y * photo.getStride() + x];
    });
    Mask ofImage, ofRegion, wrong;
    ofImage.setSize(photo.getSize());
    // Hides 30 columns more than the seam at 300, so that the motion does not carry visible parts
    // of the template across it.
    ofImage.clear({0, 0, {330, 480}});
    // A mask may have the size of the whole image or that of the region; both forms are tried
    // below. The one of 50 by 50 fits neither.
    ASSERT_TRUE(ofImage.clip(ofRegion, region));
    ASSERT_TRUE(wrong.setSize(50, 50));

    ASSERT_TRUE(tracker.setPyramidLevels(1, 3));
    // The status is not checked: whether the tracker settles on a mixture or gives up, the result
    // has to be more than 2 pixels wrong without a mask.
    align(target);
    EXPECT_GT(cornerError(result, motion, region), 2);
    for (const Mask* mask : {&ofImage, &ofRegion}) {
        ASSERT_TRUE(tracker.setTemplateMask(*mask));
        for (int finest : {1, 0}) {
            ASSERT_TRUE(tracker.setPyramidLevels(finest, 3));
            ASSERT_EQ(align(target), KLTTracker::SUCCESS);
            EXPECT_LT(cornerError(result, motion, region), 0.2);
            // A level that is left out reports no iterations, so the count is 0 exactly when the
            // finest level in use is 1.
            EXPECT_EQ(tracker.getIterationsPerLevel()[0] == 0, finest == 1);
        }
    }
    // The mismatch shows when the images are aligned. An empty mask then removes the setting,
    // after which there is none to get.
    tracker.setTemplateMask(wrong);
    EXPECT_EQ(align(target), KLTTracker::INVALID_MASK);
    EXPECT_TRUE(tracker.setTemplateMask(Mask()));
    EXPECT_FALSE(tracker.getTemplateMask(wrong));
    EXPECT_EQ(align(moved), KLTTracker::SUCCESS);
}

TEST_F(KLT, TheOutlierThresholdLimitsErrorsAndThePriorLimitsMotion) {
    GreyFrame target(photo, motion);
    target.clear({120, 100, {120, 90}});
    tracker.setOutlierThreshold(51);
    ASSERT_EQ(align(target), KLTTracker::SUCCESS);
    Matrix<float> residual;
    float least = 0;
    ASSERT_TRUE(tracker.getResidual(residual));
    ASSERT_TRUE(residual.getMinimum(least, {0, 0, region.getSize()}));
    // Errors are cut off at the threshold, and the residual is in units of the full grey range: 51
    // / 255 = 0.2. The sign is negative because the cleared patch is darker than the template.
    EXPECT_FLOAT_EQ(least, -0.2F);

    const Homography start = test::motionOf(photo, 0, 1, 2, 1);
    EXPECT_FALSE(tracker.setInitialEstimateWeight(1.5));
    ASSERT_TRUE(tracker.setInitialEstimateWeight(0.5));
    for (unsigned int model = 0; model <= KLTTracker::AFFINE; ++model) {
        tracker.setMotionModel(KLTTracker::MotionModelEnum(model));
        ASSERT_EQ(align(target, start), KLTTracker::SUCCESS);
        // The shift of the true motion is hypot(4.4, 5.7) = 7.2 pixels from this start, so staying
        // within 0.1 shows that the weight holds back every model.
        EXPECT_LT(cornerError(result, start, region), 0.1) << model;
    }
}

TEST_F(KLT, BearsChangesOfLight) {
    const GreyFrame moved(photo, motion);
    // The second light takes greys above 182 past 255 and the third takes those under 40 below 0,
    // so these cases also leave the range of a byte.
    const std::function<double(double, int)> lights[] = {
        [](double grey, int) { return 0.5 * grey + 60; },
        [](double grey, int) { return 1.4 * grey; }, [](double grey, int) { return grey - 40; },
        [](double grey, int x) { return grey * (x < 300 ? 0.6 : 1); }};  // A cloud's shade.
    for (const auto& light : lights) {
        const GreyFrame target(photo.getSize(), [&](int x, int y) {
            return light(moved.getBaseAddress()[y * moved.getStride() + x], x);
        });
        ASSERT_EQ(align(target), KLTTracker::SUCCESS);
        // The loop has to bind `light` by reference, since this difference of addresses gives the
        // index of the case.
        EXPECT_LT(cornerError(result, motion, region), 0.2) << &light - lights;
    }
}

TEST_F(KLT, BearsThingsThatMoveOtherwise) {
    GreyFrame target(photo, motion);
    const GreyFrame other("fruits.jpg");
    // Two strips of 50 by 120 from another picture cover 12000 pixels, about a tenth of the
    // region's 401 by 299.
    for (const int x : {200, 330}) other.copy(target, {x, 150, {50, 120}}, {x, 120});
    ASSERT_EQ(align(target), KLTTracker::SUCCESS);
    EXPECT_LT(cornerError(result, motion, region), 0.2);
}

TEST_F(KLT, DoesNotFindWhatIsNotThere) {
    for (const char* other : {"building.jpg", "fruits.jpg", "baboon.jpg"}) {
        // The 7 is a marker: finding it again afterwards shows that the failure wrote nothing.
        result.setTranslation(7, 7);
        EXPECT_EQ(align(GreyFrame(other)), KLTTracker::PROCESSING_FAILURE) << other;
        EXPECT_EQ(result(0, 2), 7);
    }
}

TEST_F(KLT, TextureThatDoesNotDetermineTheMotionFails) {
    // The first scene allows any shift, the second any shift in y, and the third any shift along
    // its diagonal stripes.
    const std::function<double(int, int)> scenes[] = {
        [](int, int) { return 90; }, [](int x, int) { return 128 + 90 * std::sin(x / 3.0); },
        [](int x, int y) { return 128 + 90 * std::sin((x + y) / 3.0); }};
    result.setTranslation(7, 7);
    for (const auto& scene : scenes) {
        const GreyFrame image({80, 60}, scene);
        // Both images are the same, so the identity fits perfectly. The call must fail all the
        // same, because other motions fit just as well.
        EXPECT_EQ(tracker.track(result, {}, image, {10, 10, {50, 40}}, image, {}),
                  KLTTracker::PROCESSING_FAILURE);
        EXPECT_EQ(result(0, 2), 7);
    }
}

TEST_F(KLT, NamesWhatIsWrongWithItsInputs) {
    const GreyFrame tiny({5, 5}, std::plus());
    EXPECT_EQ(KLTTracker().track(result, {}), KLTTracker::NOT_INITIALIZED);
    // Initialised, but no images have been given yet.
    EXPECT_EQ(tracker.track(result, {}), KLTTracker::INVALID_IMAGE);
    EXPECT_EQ(tracker.track(result, {}, tiny, {}, photo, {}), KLTTracker::INVALID_IMAGE);
    EXPECT_EQ(tracker.track(result, {}, photo, {0, 0, {5, 40}}, photo, {}),
              KLTTracker::INVALID_ROI);
    EXPECT_EQ(tracker.track(result, {}, photo, {}, photo, region), KLTTracker::INVALID_ROI);
    EXPECT_EQ(tracker.track(result, {}, photo, {600, 0, {90, 90}}, photo, {}),
              KLTTracker::PROCESSING_FAILURE);
    EXPECT_EQ(tracker.track(result, {}, pyramidOf(photo, 3), {}, pyramidOf(photo, 2), {}),
              KLTTracker::INVALID_PYRAMID);
    EXPECT_EQ(align(photo, test::motionOf(photo, 0, 1, 900, 0)),
              KLTTracker::INVALID_INITIAL_ESTIMATE);
    tracker.setMotionModel(KLTTracker::MotionModelEnum(4));
    EXPECT_EQ(align(photo), KLTTracker::PROCESSING_FAILURE);
    EXPECT_FALSE(tracker.setPyramidLevels(1, -1));
    ASSERT_TRUE(tracker.setPyramidLevels(0, 2));
    // Levels 0 to 2 ask for three levels, more than two plain images provide.
    EXPECT_EQ(tracker.track(result, {}, photo, {}, photo, {}), KLTTracker::INVALID_PYRAMID);
}

TEST_F(KLT, GivesItsImagesBack) {
    // All 256 greys differ, so a row stored in the wrong order or a shifted pixel would show
    // below.
    GreyFrame flipped({16, 16}, [](int x, int y) { return 16 * y + x; });
    flipped.setOrigin(Image::BOTTOM_LEFT);
    ImagePyramid pyramid;
    Image image;
    ASSERT_TRUE(tracker.setTargetPyramid(pyramidOf(flipped, 2)));
    ASSERT_TRUE(tracker.getTargetImage(image));
    EXPECT_EQ(image.getOrigin(), Image::BOTTOM_LEFT);
    for (int i = 0; i < 256; ++i) {
        EXPECT_EQ(image.getBaseAddress()[i / 16 * image.getStride() + i % 16], i);
    }
    ASSERT_TRUE(tracker.getTargetPyramid(pyramid));
    ASSERT_TRUE(pyramid.getImageCopy(image, 1));
    EXPECT_EQ(image.getSize(), Size(8, 8));
    // Three levels would end at 4 by 4 pixels. The refusal also drops the target that was set
    // before.
    EXPECT_FALSE(tracker.setTargetPyramid(pyramidOf(flipped, 3)));
    EXPECT_FALSE(tracker.getTargetImage(image));
}

TEST(KLTTrackerSupplement, CombinesRamps) {
    using S = KLTTrackerSupplement;
    Matrix<float> x, y, product, block;
    ASSERT_TRUE(x.setDimensions(4, 5));
    ASSERT_TRUE(y.setDimensions(4, 5));
    ASSERT_TRUE(S::imageRamp(x, 1, 1, true, false));
    ASSERT_TRUE(S::imageRamp(y, 0, 2, false, true));
    ASSERT_TRUE(S::imageMultiply(product, x, y));
    ASSERT_TRUE(S::addProduct(product, x, x));
    ASSERT_TRUE(S::imageMultiply(product, y));
    // At row 3, column 1 the ramps are x = 1 + 1 = 2 and y = 2 * 3 = 6. The product x * y gains x
    // * x and is then multiplied by y, which gives 96.
    EXPECT_EQ(product(3, 1), (2 * 6 + 2 * 2) * 6);
    ASSERT_TRUE(S::imageMultiply(block, x, y, {2, 1}, {3, 0}, {0, 2}));
    // The block is 2 wide and 1 high and reads x from (3, 0) and y from (0, 2). Its second element
    // takes x at column 4, which is 5, and y at row 2, which is 4.
    EXPECT_EQ(block(0, 1), 5 * 4);
    EXPECT_FALSE(S::addProduct(block, x, y));
}

}  // namespace
}  // namespace quarnel::vision
