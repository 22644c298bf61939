#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "core/src/vision/objects/rigid/GroundMotion.h"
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
        const int x = 6 * (step < 40 ? step : 80 - step);
        return GreyFrame(whole.getSize(), [&](int i, int j) {
            const int grey =
                ground.getBaseAddress()[(150 + x / 3 + j) * ground.getStride() + x + i];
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

TEST(MotionSegmenter, KeepsTheGroundInPlaceWhileTheCameraPansTurnsOrZooms) {
    const tic_grey_image ground = test::greyPhotograph("aero1.jpg");
    const Rectangle whole(0, 0, Size(200, 150)), block(50, 30, Size(20, 10));
    struct Motion {
        double x, y, degrees, growth;
    };
    for (const auto& [panX, panY, degrees, growth] :
         {Motion{-0.35, 0.2, 0, 1}, {0, 0, 0.5, 1}, {0, 0, 0, 1.005}, {0, 0, 0, 0.995}}) {
        const auto view = [&](int step) {
            const tic_grey_image moved = test::warped(
                ground, test::similarity(degrees * step, std::pow(growth, step), {200, 225},
                                         {-100 + panX * step, -150 + panY * step}));
            return GreyFrame(whole.getSize(), [&](int x, int y) {
                return step == 60 && block.contains(Point<int>(x, y)) ? 255 : moved(x, y);
            });
        };
        MotionSegmenter segmenter;
        Mask mask;
        ASSERT_TRUE(segmenter.initialize(view(0), true, 100, 16));
        for (int step = 1; step <= 60; ++step) {
            ASSERT_TRUE(segmenter.update(mask, view(step)));
            ASSERT_LT(countTrue(mask, whole) - countTrue(mask, block), 200 * 150 / 500)
                << degrees << ' ' << growth << ' ' << step;
        }
        EXPECT_GT(countTrue(mask, block), 150) << degrees << ' ' << growth;
    }
}

// Ground that didn't stay in place would vary by more than the vehicle differs from it.
TEST(MotionSegmenter, ShowsADullVehicleWhereTheCameraLooksAheadAndDown) {
    constexpr double kHeight = 300, kFocalLength = 424, kSpeed = 0.7;
    const tic_grey_image ground = test::greyPhotograph("aero1.jpg");
    const Rectangle whole(0, 0, Size(200, 150)), block(50, 30, Size(20, 10));
    const auto view = [&](int step) {
        // The picture's middle lies 45 degrees below the horizon.
        const double below = 680 - kSpeed * step, across = std::numbers::sqrt2 * kFocalLength;
        const tnl_matrix_3x3 map{
            {across, -100, 100 * (below + kHeight) - 320 * across},
            {0, kFocalLength - 75, 75 * (below + kHeight) + kFocalLength * (kHeight - below)},
            {0, -1, below + kHeight}};
        const tic_grey_image moved = test::warped(ground, map, 200, 150);
        return GreyFrame(whole.getSize(), [&](int x, int y) {
            const bool isHidden = step == 60 && block.contains(Point<int>(x, y));
            return std::min(255, moved(x, y) + 35 * isHidden);
        });
    };
    MotionSegmenter segmenter;
    Mask mask;
    ASSERT_TRUE(segmenter.initialize(view(0), true, 100, 16));
    for (int step = 1; step <= 60; ++step) ASSERT_TRUE(segmenter.update(mask, view(step)));
    EXPECT_GT(countTrue(mask, block), 140);
    EXPECT_LT(countTrue(mask, whole) - countTrue(mask, block), 200 * 150 / 250);
}

TEST(MotionSegmenter, StartsAnewAfterACut) {
    const GreyFrame scenes[] = {GreyFrame("aero1.jpg"), GreyFrame("home.jpg")};
    const Rectangle whole(0, 0, Size(200, 150)), block(50, 30, Size(20, 10));
    MotionSegmenter segmenter;
    ASSERT_TRUE(segmenter.initialize(GreyFrame(whole.getSize(), std::plus()), true, 100, 16));
    for (int step = 0; step < 40; ++step) {
        const GreyFrame& scene = scenes[step / 10 % 2];
        const bool isCrossed = step % 10 == 9;
        Mask mask;
        ASSERT_TRUE(segmenter.update(
            mask, GreyFrame(whole.getSize(), [&](int x, int y) {
                const int grey = *planes::at(scene, 100 + 2 * step + x, 100 + y);
                return isCrossed && block.contains(Point<int>(x, y)) ? grey ^ 128 : grey;
            })));
        // Single pixels may move at sharp edges.
        EXPECT_NEAR(countTrue(mask, whole), isCrossed ? 200 : 0, 100) << step;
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
    for (const auto& [x, y] :
         {std::pair(1, 0), {4, -2}, {12, 6}, {-30, 20}, {70, -55}, {70, -55}}) {
        Mask mask;
        ASSERT_TRUE(segmenter.update(mask, view(x, y)));
        EXPECT_EQ(countTrue(mask, whole), 0) << x << ' ' << y;
    }
}

// They stand out far more than all that the ground shows, which is neither another scene nor moves.
TEST(MotionSegmenter, ShowsDarkVehiclesOnSnow) {
    const GreyFrame ground("aero1.jpg");
    const Rectangle whole(0, 0, Size(200, 150));
    MotionSegmenter segmenter;
    for (int step = 0; step < 30; ++step) {
        std::vector<Rectangle> vehicles;
        for (const int y : {20, 60, 100}) {
            vehicles.emplace_back(y + 9 * step - 240, y, Size(30, 16));
        }
        const auto isHidden = [&](int x, int y) {
            return std::ranges::any_of(vehicles,
                                       [&](auto& car) { return car.contains(Point<int>(x, y)); });
        };
        const GreyFrame frame(whole.getSize(), [&](int x, int y) {
            return isHidden(x, y) ? 30 + x % 2 : 200 + *planes::at(ground, 2 * step + x, y) / 8;
        });
        if (!segmenter.isInitialized()) {
            ASSERT_TRUE(segmenter.initialize(frame, true, 100, 4));
        }
        Mask mask;
        ASSERT_TRUE(segmenter.update(mask, frame));
        if (step < 20) continue;
        double covered = 0, shown = 0;
        for (const Rectangle& vehicle : vehicles) {
            const Rectangle visible = vehicle.intersection(whole);
            covered += visible.getWidth() * visible.getHeight();
            shown += countTrue(mask, visible);
        }
        EXPECT_GT(shown, covered / 2) << step;
        EXPECT_LT(countTrue(mask, whole) - shown, 100) << step;
    }
}

// It is all that stands out, and holds together as the ground does.
TEST(MotionSegmenter, ShowsTrafficThatDrivesOneWayOverDullGround) {
    const GreyFrame ground("aero1.jpg");
    std::minstd_rand random(1);
    std::vector<Point<int>> corners;
    for (int i = 0; i < 70; ++i) corners.emplace_back(random() % 400, random() % 300);
    const GreyFrame traffic(Size(400, 300), [&](int x, int y) {
        for (const Point<int>& corner : corners) {
            const int right = (x + 400 - corner.getX()) % 400, up = (y + 300 - corner.getY()) % 300;
            if (right < 30 && up < 15) return corner.getX() % 2 == 0 ? 40 : 220;
        }
        return 0;
    });

    std::normal_distribution<double> noise(0, 5);
    for (const int speed : {1, 3}) {
        MotionSegmenter segmenter;
        double covered = 0, shown = 0;
        for (int step = 0; step < 60; ++step) {
            const auto vehicleAt = [&](int x, int y) {
                return *planes::at(traffic, (x + 400 + (2 - speed) * step) % 400, (y + step) % 300);
            };
            const GreyFrame frame(Size(300, 200), [&](int x, int y) {
                const int vehicle = vehicleAt(x, y);
                const int grey = 100 + *planes::at(ground, 2 * step + x, step + y) / 8;
                return (vehicle > 0 ? vehicle : grey) + noise(random);
            });
            if (!segmenter.isInitialized()) {
                ASSERT_TRUE(segmenter.initialize(frame, true, 100, 16));
            }
            Mask mask;
            ASSERT_TRUE(segmenter.update(mask, frame));
            for (int y = 0; step >= 30 && y < 200; ++y) {
                for (int x = 0; x < 300; ++x) {
                    covered += vehicleAt(x, y) > 0;
                    shown += vehicleAt(x, y) > 0 && mask.getValue(x, y);
                }
            }
        }
        EXPECT_GT(shown, 0.02 * covered) << speed;
    }
}

// Where the ground itself shows nothing, people would bend the plane that it is taken for.
TEST(GroundMotion, KeepsToThePanWherePeopleWalk) {
    const GreyFrame ground("aero1.jpg"), people("astronaut.png");
    const auto view = [&](int step) {
        return GreyFrame(Size(500, 360), [&](int x, int y) {
            const int column = x - 330 - 2 * step, row = y - 10;
            const bool isPerson = column >= 0 && row >= 0 && column % 30 < 12 && row % 110 < 24;
            if (isPerson) return int{*planes::at(people, 60 + column, 100 + row / 3)};
            return x < 320 ? int{*planes::at(ground, 50 + x + 2 * step, 50 + y)} : 100;
        });
    };
    const cv::Vec3d corner = toPictureBefore(view(0), view(1)) * cv::Vec3d(499, 359, 1);
    EXPECT_NEAR(corner[0] / corner[2], 501, 0.5);
    EXPECT_NEAR(corner[1] / corner[2], 359, 0.5);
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
        scene.ground(23 * number, 17 * number).convert(colours, Image::RGB24);
        std::transform(colours.getBaseAddress(), colours.getBaseAddress() + 400 * 300 * 3,
                       colours.getBaseAddress(), [&](int value) { return value * gain + lift; });
        colours.clear({0, 0, Size(10, 300)});
        colours.clear({380, 0, Size(20, 300)});
        for (int x = caption.getX(); x < caption.getRight(); x += 6) {
            colours.draw(Rectangle(x, caption.getY(), Size(1, caption.getHeight())), stroke,
                         ink.getRed(), ink.getGreen(), ink.getBlue(), 0);
        }
        colours.convert(converted, space);
        return converted;
    }

    Rectangle caption{40, 30, Size(120, 14)};
    int stroke = 3;
    double gain = 1;
    double lift = 0;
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
            EXPECT_EQ(detector.detectMargins(inside), i >= 3);
            ASSERT_TRUE(detector.addImage(frame(i, OverlayDetector::WHITE, space)));
        }
        ASSERT_TRUE(detector.detectMarginsAndOverlays(inside, mask));
        EXPECT_EQ(inside, Rectangle(13, 0, Size(364, 300)));
        EXPECT_EQ(countTrue(mask, caption), 120 * 14);
        EXPECT_LT(countTrue(mask, kFrame), 2 * 120 * 14);
    }
    EXPECT_TRUE(detector.hasSceneMoved());
    EXPECT_FALSE(detector.detect(mask, {1, 0, Size(400, 300)}));
    EXPECT_FALSE(detector.detect(mask, {-1, 0, Size(10, 10)}));
    EXPECT_FALSE(detector.addImage(GreyFrame(Size(4, 4), std::plus())));
}

TEST_F(OverlayDetectorTest, FindsBlackAndWhiteInkWhateverTheLight) {
    caption.setSize(Size(120, 40));
    stroke = 6;  // A solid bar.
    detector.initialize();
    for (const auto& [contrast, darkest] : {std::pair(0.4, 0), {1, 0}, {0.5, 120}, {0.25, 190}}) {
        gain = contrast;
        lift = darkest;
        for (const int ink : {16, 185, 255}) {  // Compressed strokes of 200 are that dark.
            detector.reset();
            for (int i = 0; i < 10; ++i) {
                ASSERT_TRUE(detector.addImage(frame(i, Color(ink, ink, ink), Image::GREYSCALE)));
            }
            ASSERT_TRUE(detector.detectMarginsAndOverlays(inside, mask));
            EXPECT_EQ(countTrue(mask, caption), 120 * 40) << ink << " over " << gain;
            EXPECT_LT(countTrue(mask, kFrame), 400 * 300 / 10) << ink << " over " << gain;
        }
    }
}

// In part, dark or bright ground that is wide enough stays in place while the camera moves.
TEST_F(OverlayDetectorTest, LeavesShadowsAndRoofsUnmasked) {
    const Size view(320, 200);
    detector.initialize();
    for (const char* name : {"building.jpg", "fruits.jpg", "home.jpg"}) {
        const GreyFrame photograph(name);
        detector.reset();
        for (int i = 0; i < 20; ++i) {
            ASSERT_TRUE(photograph.clip(converted, 4 * i, 8 * i, view));
            ASSERT_TRUE(detector.addImage(converted));
        }
        ASSERT_TRUE(detector.hasSceneMoved());
        ASSERT_TRUE(detector.detect(mask));
        EXPECT_LT(countTrue(mask, {0, 0, view}), 320 * 200 / 20) << name;
    }
}

TEST_F(OverlayDetectorTest, TellsMotionWhereMuchIsBrightOrDark) {
    const std::pair<const char*, std::function<double(double)>> lights[] = {
        {"night", [](double grey) { return 2.5 * (grey - 170); }},
        {"clipped white", [](double grey) { return 1.8 * grey + 60; }},
        {"snow and forest", [](double grey) { return grey > 110 ? 255 : 0.35 * grey; }}};
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 3);
    detector.initialize();
    for (const char* name : {"building.jpg", "home.jpg", "leuvenA.jpg"}) {
        const GreyFrame photograph(name);
        for (const auto& [light, curve] : lights) {
            for (const int step : {0, 8}) {
                detector.reset();
                for (int i = 0; i < 20; ++i) {
                    const GreyFrame view(Size(320, 200), [&](int x, int y) {
                        const int grey = *planes::at(photograph, x + step * i / 2, y + step * i);
                        return std::clamp(curve(grey), 0.0, 255.0) + noise(random);
                    });
                    ASSERT_TRUE(detector.addImage(view));
                }
                EXPECT_EQ(detector.hasSceneMoved(), step > 0) << name << ", " << light;
            }
        }
    }
}

TEST_F(OverlayDetectorTest, TellsACaptionFromTheSkyBehindIt) {
    const GreyFrame photograph("building.jpg");
    detector.initialize();
    for (int i = 0; i < 20; ++i) {
        ASSERT_TRUE(detector.addImage(GreyFrame(kFrame.getSize(), [&](int x, int y) {
            const bool isInk = caption.contains(Point<int>(x, y)) && x % 6 < 3;
            const bool isSky = y + 4 * i < 220;
            return isInk ? 200 : isSky ? 250 : *planes::at(photograph, x + 8 * i, y + 4 * i) / 2;
        })));
    }
    EXPECT_TRUE(detector.hasSceneMoved());
    ASSERT_TRUE(detector.detect(mask));
    EXPECT_GT(countTrue(mask, caption), 120 * 14 * 0.9);
    EXPECT_LT(countTrue(mask, kFrame), 2 * 120 * 14);
}

TEST_F(OverlayDetectorTest, FindsWhiteStrokesOverSnow) {
    const Size view(640, 480);
    detector.initialize();
    for (const char* name : {"building.jpg", "home.jpg", "fruits.jpg"}) {
        const GreyFrame photograph(name);
        detector.reset();
        for (int i = 0; i < 20; ++i) {
            ASSERT_TRUE(detector.addImage(GreyFrame(view, [&](int x, int y) {
                const bool isInk = caption.contains(Point<int>(x, y)) && x % 10 < 3;
                return isInk ? 240
                             : 210 + *planes::at(photograph, (x + 8 * i) / 2, (y + 8 * i) / 2) / 8;
            })));
        }
        ASSERT_TRUE(detector.detect(mask));
        EXPECT_GT(countTrue(mask, caption), 120 * 14 * 0.9) << name;
        EXPECT_LT(countTrue(mask, {0, 0, view}), 640 * 480 / 20) << name;
    }
}

// Each stroke of a changing digit is there in some of the frames only.
TEST_F(OverlayDetectorTest, FindsTheDigitsOfARunningClock) {
    const Size view(640, 480), stroke(2, 9), bar(9, 2);
    // The segments of a digit, and which of them 0 to 9 show.
    const Rectangle segments[] = {{0, 0, bar},    {8, 0, stroke}, {8, 9, stroke}, {0, 17, bar},
                                  {0, 9, stroke}, {0, 0, stroke}, {0, 8, bar}};
    const int shown[] = {0x3F, 0x06, 0x5B, 0x4F, 0x66, 0x6D, 0x7D, 0x07, 0x7F, 0x6F};
    detector.initialize();
    for (const char* name : {"aero1.jpg", "fruits.jpg", "home.jpg"}) {
        const GreyFrame photograph(name);
        std::mt19937 random(1);
        Mask drawn;
        drawn.setSize(view);
        drawn.clear();
        detector.reset();
        for (int i = 0; i < 20; ++i) {
            std::vector<Rectangle> strokes;
            for (int x = 40; x < 152; x += 14) {
                const int digit = shown[random() % 10];
                for (int segment = 0; segment < 7; ++segment) {
                    const Rectangle& at = segments[segment];
                    if (digit >> segment & 1) {
                        strokes.emplace_back(at.getX() + x, at.getY() + 30, at.getSize());
                    }
                }
            }
            ASSERT_TRUE(detector.addImage(GreyFrame(view, [&](int x, int y) {
                const bool isInk = std::ranges::any_of(strokes, [&](const Rectangle& stroke) {
                    return stroke.contains(Point<int>(x, y));
                });
                if (isInk) drawn.setValue(x, y, true);
                return isInk ? 240 : *planes::at(photograph, (x + 8 * i) / 2, (y + 8 * i) / 2);
            })));
        }
        ASSERT_TRUE(detector.detect(mask));
        double found = 0;
        for (int y = 30; y < 50; ++y) {
            for (int x = 40; x < 152; ++x) found += drawn.getValue(x, y) && mask.getValue(x, y);
        }
        EXPECT_GT(found, 0.95 * countTrue(drawn, {0, 0, view})) << name;
        EXPECT_LT(countTrue(mask, {0, 0, view}), 640 * 480 / 20) << name;
    }
}

// By chance, much of any scene stays alike for a few frames.
TEST_F(OverlayDetectorTest, DoesNotTrustAMaskThatHoldsMuchOfTheScene) {
    const GreyFrame photograph("building.jpg");
    detector.initialize();
    for (int i = 0; i < 5; ++i) {
        ASSERT_TRUE(photograph.clip(converted, 40 * i, 40 * i, Size(320, 200)));
        ASSERT_TRUE(detector.addImage(converted));
    }
    EXPECT_FALSE(detector.hasSceneMoved());
}

TEST_F(OverlayDetectorTest, LooksOnlyForTheGivenColours) {
    const Color orange(240, 150, 20);
    Image frames[5];
    std::list<Image*> run;
    for (Image& image : frames) {
        frame(run.size(), orange, Image::BGR24).copy(image);
        run.push_back(&image);
    }
    detector.initialize();
    ASSERT_TRUE(detector.detect(mask, run, {orange}));
    EXPECT_EQ(countTrue(mask, caption), 120 * 14);
    ASSERT_TRUE(detector.detect(mask, run));
    EXPECT_LT(countTrue(mask, caption), 120 * 14 / 10);
}

TEST_F(OverlayDetectorTest, TellsWhenTheSceneHasHardlyMoved) {
    detector.initialize();
    EXPECT_FALSE(detector.hasSceneMoved());
    for (int i = 0; i < 20; ++i) {
        const Image& moment =
            i % 10 == 0 ? frame(i, OverlayDetector::WHITE, Image::GREYSCALE) : converted;
        ASSERT_TRUE(detector.addImage(moment));
    }
    EXPECT_FALSE(detector.hasSceneMoved());
}

TEST_F(OverlayDetectorTest, ARunEndsAt255Frames) {
    const GreyFrame white(Size(64, 12), [](int x, int) { return x < 24 ? 235 : 65; });
    detector.initialize();
    for (int i = 0; i < 255; ++i) ASSERT_TRUE(detector.addImage(white));
    EXPECT_FALSE(detector.addImage(white));
    ASSERT_TRUE(detector.detect(mask));
    EXPECT_TRUE(mask.getValue(0, 0));
}

}  // namespace
}  // namespace quarnel::vision
