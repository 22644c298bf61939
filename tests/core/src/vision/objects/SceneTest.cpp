/*
 * Tests the detection of moving and of fixed parts of a picture by counting the true pixels in the
 * resulting masks. Segmenters are fed frame after frame of still or panning ground, the background
 * model is shifted directly, and the overlay detector gathers a run of frames before it is asked
 * for margins and captions. The scenes are computed, so the expected counts follow from known
 * rectangles, often exactly.
 */
#include <gtest/gtest.h>

#include "core/src/vision/objects/scene/BackgroundModel.h"
#include "quarnel/vision/MotionSegmenter.h"
#include "quarnel/vision/OverlayDetector.h"
#include "tests/core/src/vision/objects/SpriteScene.h"

namespace quarnel::vision {
namespace {

using test::GreyFrame;
using test::SpriteScene;

const Rectangle kFrame(0, 0, Size(400, 300));

double countTrue(const Mask& mask, const Rectangle& region) {
    double count = 0;
    for (int y = region.getY(); y < region.getTop(); ++y) {
        for (int x = region.getX(); x < region.getRight(); ++x) count += mask.getValue(x, y);
    }
    return count;
}

TEST(MotionSegmenter, CoversASpriteAndNothingElse) {
    SpriteScene scene;
    MotionSegmenter segmenter;
    ASSERT_TRUE(segmenter.initialize(scene.ground(), false, 200, 4));
    for (int i = 0; i < 100; ++i) ASSERT_TRUE(segmenter.update(scene.ground()));
    double least = 1;
    for (int i = 0; i < 100; ++i) {
        Mask mask;
        ASSERT_TRUE(segmenter.update(mask, scene.with(SpriteScene::path(i))));
        Rectangle sprite = SpriteScene::regionAt(SpriteScene::path(i));
        least = std::min(least, countTrue(mask, sprite) / SpriteScene::kSide / SpriteScene::kSide);
        // The sprite's edges can fall between pixels, so one more pixel on each side may be
        // marked. Equal counts for the whole frame and this box mean that nothing outside it is.
        sprite.grow(1);
        ASSERT_EQ(countTrue(mask, kFrame), countTrue(mask, sprite)) << i;
    }
    RecordProperty("least", std::to_string(least));
    EXPECT_GT(least, 0.5);
}

TEST(MotionSegmenter, FollowsAPanThroughRecentringAndBack) {
    const GreyFrame ground("aero1.jpg");
    const Rectangle whole(0, 0, Size(200, 150));
    const Rectangle block(50, 30, Size(10, 10));
    const auto view = [&](int step) {
        // The window moves by 6 pixels in x and 2 in y at each step, up to x = 240 at step 40,
        // which is more than its own width of 200, and then returns.
        const int x = 6 * (step < 40 ? step : 80 - step);
        return GreyFrame(whole.getSize(), [&](int i, int j) {
            const int grey =
                ground.getBaseAddress()[(150 + x / 3 + j) * ground.getStride() + x + i];
            // Flipping the top bit changes a grey level by exactly 128, here in a block of 10 x 10
            // = 100 pixels on steps 19, 39, 59 and 79.
            return step % 20 == 19 && block.contains(Point<int>(i, j)) ? grey ^ 128 : grey;
        });
    };
    for (const unsigned int history : {5, 60}) {
        MotionSegmenter segmenter;
        ASSERT_TRUE(segmenter.initialize(view(0), true, history, 16));
        for (int step = 1; step < 80; ++step) {
            Mask mask;
            ASSERT_TRUE(segmenter.update(mask, view(step)));
            ASSERT_EQ(countTrue(mask, whole), step % 20 == 19 ? 100 : 0) << history << ' ' << step;
        }
    }
}

TEST(BackgroundModel, ShiftsItsCanvasAndForgetsWhatLeavesIt) {
    const Rectangle canvas(0, 0, Size(6, 5));
    // Both ranges go past the size of the canvas, so they include shifts that leave nothing of the
    // old content.
    for (int dx = -7; dx <= 7; ++dx) {
        for (int dy = -6; dy <= 6; ++dy) {
            // Each pixel has a grey level of its own.
            const auto draw = [&](int right, int up, int change) {
                return std::make_unique<GreyFrame>(canvas.getSize(), [=](int x, int y) {
                    // Unshifted, the 30 levels are the multiples of 8 from 0 to 232, so a change
                    // of 4 cannot turn one pixel's level into another's.
                    return (8 * (x - right + 6 * (y - up)) + change) & 255;
                });
            };
            objects::BackgroundModel model(canvas.getSize(), 2,
                                           objects::BackgroundModel::Variance::OfPopulation);
            model.add(draw(0, 0, 0), {});
            model.shift({dx, dy});
            Mask same, other;
            same.setSize(canvas.getSize());
            other.setSize(canvas.getSize());
            model.getMotionMask(same, *draw(dx, dy, 0), {}, 1);
            model.getMotionMask(other, *draw(dx, dy, 4), {}, 1);
            // For a shift of (2, 1) this is 4 x 4 = 16 pixels. Those that came in from outside
            // have no history and must not count as motion, even in the changed frame.
            const Rectangle kept = Rectangle(dx, dy, canvas.getSize()).intersection(canvas);
            EXPECT_EQ(countTrue(same, canvas), 0) << dx << ' ' << dy;
            EXPECT_EQ(countTrue(other, canvas), kept.getWidth() * kept.getHeight())
                << dx << ' ' << dy;
        }
    }
}

TEST(MotionSegmenter, FollowsLongStepsOverHazyGround) {
    const GreyFrame ground("aero1.jpg");
    const Rectangle whole(0, 0, Size(201, 150));
    const auto view = [&](int x, int y) {
        return GreyFrame(whole.getSize(), [&](int i, int j) {
            return 150 + *planes::at(ground, 200 + x + i, 200 + y + j) / 4;
        });
    };
    MotionSegmenter segmenter;
    ASSERT_TRUE(segmenter.initialize(view(0, 0), true, 10, 1));
    // These are absolute places and not steps: from (12, 6) to (-14, 20) the view moves by 26 and
    // 14 pixels. The last pair repeats, so the final frame stands still.
    for (const auto& [x, y] : {std::pair(1, 0), {4, -2}, {12, 6}, {-14, 20}, {14, -8}, {14, -8}}) {
        Mask mask;
        ASSERT_TRUE(segmenter.update(mask, view(x, y)));
        EXPECT_EQ(countTrue(mask, whole), 0) << x << ' ' << y;
    }
}

TEST(MotionSegmenter, CountsEachFrameOnceAndSharesNothing) {
    const auto flat = [](unsigned int side, int grey) {
        return GreyFrame(Size(side, side), [&](int, int) { return grey; });
    };
    MotionSegmenter segmenters[2];
    EXPECT_FALSE(segmenters[0].initialize(flat(16, 128), false, 1, 4));
    EXPECT_FALSE(segmenters[0].initialize(flat(16, 128), false, 10, NAN));
    EXPECT_FALSE(segmenters[0].update(flat(16, 128)));
    ASSERT_TRUE(segmenters[0].initialize(flat(16, 128), false, 10, 4));
    ASSERT_TRUE(segmenters[1].initialize(flat(32, 128), true, 10, 4));

    // The limit lies at two standard deviations of 3 grey levels.
    for (const int grey : {134, 128, 128, 128, 128, 128, 128, 128, 128, 128, 128, 128, 135}) {
        for (const unsigned int i : {0, 1}) {
            Mask mask;
            // The frame of the wrong size is refused and must leave no trace in the model that the
            // next update uses.
            EXPECT_FALSE(segmenters[i].update(mask, flat(8, 0)));
            ASSERT_TRUE(segmenters[i].update(mask, flat(16 << i, grey)));
            EXPECT_EQ(mask.getValue(12, 12), grey == 135) << i << ' ' << grey;
        }
    }
}

class OverlayDetectorTest : public testing::Test {
protected:
    /// Moving ground between margins of 10 and 20 pixels, with a caption of upright strokes.
    const Image& frame(int number, const Color& ink, Image::ColorSpaceEnum space) {
        // The ground moves by (23, 17) from one frame to the next, while margins and caption stay,
        // which is what sets them apart.
        scene.ground(23 * number, 17 * number).convert(colours, Image::RGB24);
        colours.clear({0, 0, Size(10, 300)});
        colours.clear({380, 0, Size(20, 300)});
        for (int x = caption.getX(); x < caption.getRight(); x += 6) {
            colours.draw(Rectangle(x, caption.getY(), Size(1, caption.getHeight())), 3,
                         ink.getRed(), ink.getGreen(), ink.getBlue(), 0);
        }
        colours.convert(converted, space);
        return converted;
    }

    const Rectangle caption{40, 30, Size(120, 14)};
    SpriteScene scene;
    Image colours;
    Image converted;
    OverlayDetector detector;
    Mask mask;
    Rectangle inside;
};

TEST_F(OverlayDetectorTest, MasksACaptionInsideTheMargins) {
    EXPECT_FALSE(detector.addImage(scene.ground()));
    ASSERT_TRUE(detector.initialize());
    for (const auto space : {Image::GREYSCALE, Image::BGR32, Image::YUV420}) {
        detector.reset();
        for (int i = 0; i < 10; ++i) {
            // This runs before the frame is added, so i is the number of images so far: margins
            // need at least three.
            EXPECT_EQ(detector.detectMargins(inside), i >= 3);
            ASSERT_TRUE(detector.addImage(frame(i, OverlayDetector::WHITE, space)));
        }
        ASSERT_TRUE(detector.detectMarginsAndOverlays(inside, mask));
        // Three more pixels are left out beside each margin: 10 + 3 = 13 on the left, 400 - 20 - 3
        // = 377 on the right, and 377 - 13 = 364.
        EXPECT_EQ(inside, Rectangle(13, 0, Size(364, 300)));
        EXPECT_EQ(countTrue(mask, caption), 120 * 14);
        EXPECT_LT(countTrue(mask, kFrame), 2 * 120 * 14);
    }
    EXPECT_FALSE(detector.detect(mask, {1, 0, Size(400, 300)}));
    EXPECT_FALSE(detector.detect(mask, {-1, 0, Size(10, 10)}));
    EXPECT_FALSE(detector.addImage(GreyFrame(Size(4, 4), std::plus())));
}

TEST_F(OverlayDetectorTest, LooksOnlyForTheGivenColours) {
    const Color orange(240, 150, 20);
    Image frames[5];
    std::list<Image*> run;
    for (Image& image : frames) {
        // The list's size serves as the frame number, 0 to 4, and each image is copied because
        // frame() reuses its buffer.
        frame(run.size(), orange, Image::BGR24).copy(image);
        run.push_back(&image);
    }
    detector.initialize();
    ASSERT_TRUE(detector.detect(mask, run, {orange}));
    EXPECT_EQ(countTrue(mask, caption), 120 * 14);
    ASSERT_TRUE(detector.detect(mask, run));
    EXPECT_LT(countTrue(mask, caption), 120 * 14 / 10);
}

TEST_F(OverlayDetectorTest, ARunEndsAt255Frames) {
    const GreyFrame white(Size(12, 12), [](int x, int) { return x < 6 ? 235 : 65; });
    detector.initialize();
    for (int i = 0; i < 255; ++i) ASSERT_TRUE(detector.addImage(white));
    // The refused frame leaves the 255 before it usable for detection.
    EXPECT_FALSE(detector.addImage(white));
    ASSERT_TRUE(detector.detect(mask));
    EXPECT_TRUE(mask.getValue(0, 0));
}

}  // namespace
}  // namespace quarnel::vision
