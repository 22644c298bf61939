#include "quarnel/vision/ObjectTracker.h"

#include <gtest/gtest.h>

#include <optional>

#include "tests/core/src/vision/objects/SpriteScene.h"
#include "tests/support/Process.h"

namespace quarnel::vision {
namespace {

using test::GreyFrame;
using test::SpriteScene;

class ObjectTrackerTest : public testing::Test {
protected:
    void start(const Point<double>& centre, bool difference = false, bool registration = false) {
        ASSERT_TRUE(tracker.initialize(scene.with(centre), difference, registration));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(centre), 1));
    }

    double errorAfter(const Image& frame, const Point<double>& truth, unsigned int skipped = 0) {
        EXPECT_TRUE(tracker.track(object, frame, skipped));
        return (object.getPosition() - truth).getLength();
    }

    SpriteScene scene;
    ObjectTracker tracker;
    TexturedObject object;
};

TEST_F(ObjectTrackerTest, FollowsASpriteInEveryMode) {
    struct Mode {
        const char* name;
        bool difference;
        bool registration;
        bool similarity;
    };
    for (const Mode& mode :
         {Mode{"plain", false, false, false}, Mode{"similarity", false, false, true},
          Mode{"difference", true, false, false}, Mode{"registered", true, true, false}}) {
        start(SpriteScene::path(0), mode.difference, mode.registration);
        object.setUseSimilarityTransform(mode.similarity);
        double worst = 0;
        for (int i = 0; i < 100; ++i) {
            scene.ground(100 + (mode.registration ? i : 0));
            const Point<double> truth = SpriteScene::path(i);
            worst = std::max(worst,
                             errorAfter(scene.draw(truth, mode.similarity ? i * 0.3 : 0), truth));
            EXPECT_TRUE(object.isTracked()) << mode.name << ' ' << i;
        }
        RecordProperty(mode.name, std::to_string(worst));
        EXPECT_LT(worst, 5) << mode.name;
        const Point<double> step = SpriteScene::path(99) - SpriteScene::path(98);
        EXPECT_LT((object.getMotionVector() - step).getLength(), 1) << mode.name;
    }
}

TEST_F(ObjectTrackerTest, TakesRepeatedFramesForSkippedOnes) {
    const auto follow = [&](bool isRepeated) {
        start(SpriteScene::path(0));
        for (int i = 0; i < 30; ++i) {
            const Point<double> truth = SpriteScene::path(i);
            const Image& frame = scene.with(truth);
            EXPECT_LT(errorAfter(frame, truth, i == 0 || isRepeated ? 0 : 1), 3) << i;
            if (isRepeated && i > 0) {
                EXPECT_LT(errorAfter(frame, truth), 3) << i;
            }
        }
        return object.getMotionVector();
    };
    EXPECT_LT((follow(true) - follow(false)).getLength(), 0.1);
}

TEST_F(ObjectTrackerTest, CoastsWhileBlindAndFindsTheObjectAgain) {
    const auto path = [](int frame) { return Point<double>(60 + 3 * frame, 150); };
    start(path(0));
    for (int i = 0; i < 30; ++i) errorAfter(scene.with(path(i)), path(i));

    const GreyFrame cloud(Size(400, 300), [](int, int) { return 255; });
    errorAfter(cloud, path(30));
    EXPECT_LT(errorAfter(cloud, path(34), 3), 6);
    EXPECT_FALSE(object.isTracked());
    EXPECT_EQ(object.getTrackConfidence(), 0);
    EXPECT_EQ(object.getSearchingCount(), 2U);

    const Point<double> aside(0, 8);
    for (int i = 35; i < 38; ++i) errorAfter(scene.with(path(i) + aside), {});
    EXPECT_LT(errorAfter(scene.with(path(38) + aside), path(38) + aside), 5);
    EXPECT_TRUE(object.isTracked());
    EXPECT_EQ(object.getTrackConfidence(), 1);
    EXPECT_EQ(object.getSearchingCount(), 0U);
}

TEST_F(ObjectTrackerTest, RejectsACornerThatCannotBeTrackedBack) {
    // Forwards, a faint dot "is found" in a blank frame; backwards there is nothing to track.
    const auto dot = [](double contrast) {
        return GreyFrame(Size(64, 64), [=](int x, int y) {
            return 100 + contrast * std::exp(-(std::pow(x - 32, 2) + std::pow(y - 32, 2)) / 6);
        });
    };
    ASSERT_TRUE(tracker.initialize(dot(30), false, false));
    object.initialize(Rectangle(22, 22, Size(20, 20)), 1);
    for (int i = 0; i < 3; ++i) errorAfter(dot(30), {});
    ASSERT_TRUE(object.isTracked());
    errorAfter(dot(0), {});
    EXPECT_FALSE(object.isTracked());
}

TEST_F(ObjectTrackerTest, DoesNotGoAlongWithWhatHidTheObject) {
    const auto errorWith = [&](unsigned int occlusionFrames) {
        const Point<double> home(200, 150);
        start(home);
        object.setNumberOcclusionDetectionFrames(occlusionFrames);
        for (int i = 0; i < 20; ++i) errorAfter(scene.with(home), home);
        // Other ground hides the sprite, and then drifts away with the track.
        for (int i = 0; i < 25; ++i) errorAfter(scene.ground(200 - 2 * i, 20), home);
        for (int i = 0; i < 3; ++i) errorAfter(scene.with(home), home);
        return errorAfter(scene.with(home), home);
    };
    EXPECT_LT(errorWith(45), 5);
    EXPECT_LT(errorWith(0), 5);
}

TEST_F(ObjectTrackerTest, StaysWithWhatStandsWhileSomethingAsDarkPasses) {
    struct Passer {
        double speed;
        double below;
        Size half;
        double tone;
    };
    const Point<double> home(200, 150);
    // Draws a dark oval, whose `waves` tell it from others.
    const auto oval = [](int x, int y, const Point<double>& centre, const Size& half, double tone,
                         double waves) -> std::optional<int> {
        const double u = (x - centre.getX()) / half.getWidth();
        const double v = (y - centre.getY()) / half.getHeight();
        if (u * u + v * v >= 1) return std::nullopt;
        return std::lround(tone + 15 * std::sin(u * waves) * std::cos(2 * v * waves));
    };
    for (const Passer& passer : {Passer{2, 6, Size(12, 28), 40}, Passer{3, 6, Size(12, 28), 40},
                                 Passer{5, -6, Size(12, 28), 40}, Passer{2, 6, Size(16, 20), 60}}) {
        const auto view = [&](int i) {
            const Point<double> at = home + Point<double>(passer.speed * (i - 30), passer.below);
            const Image& ground = scene.ground();
            return GreyFrame(ground.getSize(), [&](int x, int y) {
                const auto inFront = oval(x, y, at, passer.half, passer.tone, 5);
                const auto behind = oval(x, y, home, Size(8, 20), 40, 3);
                return inFront.value_or(
                    behind.value_or(std::min(255, *planes::at(ground, x, y) + 60)));
            });
        };
        ASSERT_TRUE(tracker.initialize(view(0), false, false));
        ASSERT_TRUE(object.initialize(Rectangle(189, 128, Size(22, 44)), 1));
        for (int i = 0; i < 60; ++i) {
            const double error = errorAfter(view(i), home);
            EXPECT_TRUE(!object.isTracked() || error < 5) << passer.speed << ' ' << i;
        }
        EXPECT_TRUE(object.isTracked()) << passer.speed;
    }
}

TEST_F(ObjectTrackerTest, HoldsWhatStandsWhileTheCameraTurnsAndZooms) {
    struct Camera {
        double degrees;
        double growth;
    };
    const Point<double> home(220, 130);
    Image still;
    scene.with(home).copy(still);
    for (const Camera& camera :
         {Camera{0, 1.008}, Camera{0, 0.992}, Camera{1, 1}, Camera{-0.7, 1.005}}) {
        const auto motion = [&](int i) {
            return test::motionOf(still, camera.degrees * i, std::pow(camera.growth, i), 0, 0);
        };
        ASSERT_TRUE(tracker.initialize(still, false, false));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(home), 1));
        for (int i = 0; i < 65; ++i) {
            const double error = errorAfter(GreyFrame(still, motion(i)), motion(i) * home);
            EXPECT_TRUE(object.isTracked()) << camera.degrees << ' ' << camera.growth << ' ' << i;
            EXPECT_LT(error, 3) << camera.degrees << ' ' << camera.growth << ' ' << i;
        }
    }
}

TEST_F(ObjectTrackerTest, ComesBackFromWhatSlidOverTheObjectAndTookItAlong) {
    struct Cover {
        double speed;  ///< Over the object, which walks at `own`.
        double own;
        double degrees = 0;  ///< By which the camera turns in a frame.
        double growth = 1;
    };
    const auto oval = [](int x, int y, const Point<double>& centre, const Size& half,
                         double waves) -> std::optional<int> {
        const double u = (x - centre.getX()) / half.getWidth();
        const double v = (y - centre.getY()) / half.getHeight();
        if (u * u + v * v >= 1) return std::nullopt;
        return std::lround(40 + 15 * std::sin(u * waves) * std::cos(2 * v * waves));
    };
    for (const Cover& cover :
         {Cover{2, 0}, Cover{1, 1}, Cover{2, 2}, Cover{2, 0, 0.4}, Cover{2, 0, 0, 1.004}}) {
        const int meeting = 30 + static_cast<int>(24 / std::abs(cover.speed));
        const auto path = [&](int i) { return Point<double>(120 + cover.own * i, 150); };
        const auto view = [&](int i) {
            const Point<double> at = path(i) + Point<double>(cover.speed * (i - meeting), 0);
            const Image& ground = scene.ground();
            return GreyFrame(ground.getSize(), [&](int x, int y) {
                const auto inFront = oval(x, y, at, Size(10, 22), 5);
                const auto behind = oval(x, y, path(i), Size(8, 20), 3);
                return inFront.value_or(
                    behind.value_or(std::min(255, *planes::at(ground, x, y) + 60)));
            });
        };
        ASSERT_TRUE(tracker.initialize(view(0), false, false));
        ASSERT_TRUE(object.initialize(Rectangle(109, 128, Size(22, 44)), 1));
        double error = 0;
        for (int i = 0; i < meeting + 50; ++i) {
            const GreyFrame still = view(i);
            const auto camera =
                test::motionOf(still, cover.degrees * i, std::pow(cover.growth, i), 0, 0);
            error = errorAfter(GreyFrame(still, camera), camera * path(i));
        }
        EXPECT_TRUE(object.isTracked()) << cover.speed << ' ' << cover.own << ' ' << cover.degrees;
        EXPECT_LT(error, 3) << cover.speed << ' ' << cover.own << ' ' << cover.degrees;
    }
}

TEST_F(ObjectTrackerTest, StaysWithAWalkerWhomOthersCross) {
    struct Walk {
        int first, last;
        Rectangle region;
        Point<double> end;
    };
    const Size size(768, 576);
    const std::size_t area = 768 * 576;
    for (const Walk& walk : {
             // Another comes out from behind the sign that hides him.
             Walk{290, 372, {303, 159, Size(24, 68)}, {509, 208}},
             // He turns, and another stands where he would have gone.
             Walk{467, 520, {525, 218, Size(36, 88)}, {640, 320}},
             // He turns back within half a second, and nobody goes on as he went.
             Walk{134, 225, {380, 185, Size(29, 84)}, {563, 342}},
             // Another comes towards him, passes, and is where he would have been.
             Walk{687, 760, {148, 160, Size(33, 70)}, {470, 269}},
             // The ground in his first box, which he leaves, looks like him.
             Walk{688, 750, {511, 163, Size(33, 72)}, {519, 212}},
             Walk{511, 661, {611, 273, Size(39, 101)}, {477, 244}},
             // He turns where another crosses his way, who was seen coming.
             Walk{198, 335, {606, 264, Size(38, 103)}, {494, 193}},
         }) {
        const std::string video =
            test::run({"ffmpeg", "-v", "error", "-i", test::photographPath("vtest.avi"), "-vf",
                       "select=between(n\\," + std::to_string(walk.first) + "\\," +
                           std::to_string(walk.last) + ")",
                       "-fps_mode", "passthrough", "-pix_fmt", "yuv420p", "-f", "rawvideo", "-"});
        ASSERT_EQ(video.size(), (walk.last - walk.first + 1) * area * 3 / 2);
        for (std::size_t start = 0; start < video.size(); start += area * 3 / 2) {
            auto* pixels = reinterpret_cast<unsigned char*>(const_cast<char*>(&video[start]));
            unsigned char* planes[] = {pixels, pixels + area, pixels + area * 5 / 4};
            unsigned int strides[] = {768, 384, 384};
            Image frame;
            ASSERT_TRUE(
                frame.assignReference(planes, size, Image::YUV420, strides, Image::TOP_LEFT, 3));
            if (start == 0) {
                ASSERT_TRUE(tracker.initialize(frame, false, false));
                ASSERT_TRUE(object.initialize(walk.region, 1));
            }
            errorAfter(frame, {});
        }
        EXPECT_TRUE(object.isTracked()) << walk.first;
        EXPECT_LT((object.getPosition() - walk.end).getLength(), 15) << walk.first;
    }
}

TEST_F(ObjectTrackerTest, KeepsToItsWayWhenItsTwinCrosses) {
    const Size size(20, 46);
    // The slower, the more frames a second there are.
    for (const double speed : {1.0, 2.0, 6.0}) {
        for (const double twinSpeed : {0.7 * speed, 1.5 * speed}) {
            const int meeting = std::lround(90 / speed);
            const auto view = [&](int i) -> const Image& {
                scene.ground();
                scene.draw({100 + speed * i, 150}, 0, size);
                return scene.draw({190 - twinSpeed * (i - meeting), 154}, 0, size);
            };
            ASSERT_TRUE(tracker.initialize(view(0), false, false));
            ASSERT_TRUE(object.initialize(SpriteScene::regionAt({100, 150}, 0, size), 1));
            double error = 0;
            for (int i = 0; i < 2 * meeting; ++i) {
                error = errorAfter(view(i), {100 + speed * i, 150});
            }
            EXPECT_TRUE(object.isTracked()) << speed << ' ' << twinSpeed;
            EXPECT_LT(error, 2) << speed << ' ' << twinSpeed;
        }
    }
}

TEST_F(ObjectTrackerTest, TakesNoneOfSeveralObjectsForAnother) {
    struct Crossing {
        double speed, otherSpeed, below;
    };
    const Size size(20, 46);
    for (const Crossing& crossing : {Crossing{1.5, -1, 0}, {1.5, -1, 12}, {3, -1, 12}, {3, 0, 0}}) {
        const auto path = [&](int i) { return Point(180 + crossing.speed * (i - 35), 150.0); };
        const auto front = [&](int i) {
            return Point(180 + crossing.otherSpeed * (i - 35), 150 + crossing.below);
        };
        const auto view = [&](int i) -> const Image& {
            scene.ground();
            scene.draw(path(i), 0, size);
            return scene.draw(front(i), 0, size);
        };
        TexturedObject other;
        ASSERT_TRUE(tracker.initialize(view(0), false, false));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0), 0, size), 1));
        ASSERT_TRUE(other.initialize(SpriteScene::regionAt(front(0), 0, size), 2));
        int wrong = 0;
        for (int i = 0; i < 90; ++i) {
            ASSERT_TRUE(tracker.track({&object, &other}, view(i), 0U));
            wrong += object.isTracked() && (object.getPosition() - path(i)).getLength() > 10;
            EXPECT_LT((other.getPosition() - front(i)).getLength(), 3) << i;
        }
        EXPECT_LE(wrong, 2) << crossing.speed << ' ' << crossing.otherSpeed;
        EXPECT_TRUE(object.isTracked()) << crossing.speed << ' ' << crossing.otherSpeed;
    }
}

TEST_F(ObjectTrackerTest, HoldsAPartOfAnotherObject) {
    TexturedObject part;
    start(SpriteScene::path(0));
    ASSERT_TRUE(part.initialize(SpriteScene::regionAt(SpriteScene::path(0), 0, Size(30, 30)), 2));
    for (int i = 0; i < 60; ++i) {
        const Point<double> truth = SpriteScene::path(i);
        ASSERT_TRUE(tracker.track({&object, &part}, scene.with(truth), 0U));
        for (const TexturedObject* each : {&object, &part}) {
            EXPECT_TRUE(each->isTracked()) << i;
            EXPECT_LT((each->getPosition() - truth).getLength(), 5) << i;
        }
    }
}

TEST_F(ObjectTrackerTest, TellsTheGroundFromThoseWhoGoAlong) {
    const Size size(20, 46);
    const auto path = [](int i) { return Point<double>(100 + 2 * i, 150); };
    Image ground;
    scene.ground().copy(ground);
    const auto view = [&](int i) {
        scene.ground();
        for (const double place : {-50, -25, 26, 52}) {
            scene.draw(path(i) + Point<double>(place, 3 * std::sin(i * 0.2 + place)), 0, size);
        }
        const Image& company = scene.draw(path(i), 0, size);
        return GreyFrame(company.getSize(), [&](int x, int y) {
            const int plain = *planes::at(ground, x, y);
            const int now = *planes::at(company, x, y);
            return now == plain ? 100 + plain / 3 : now;
        });
    };
    ASSERT_TRUE(tracker.initialize(view(0), false, false));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0), 0, size), 1));
    for (int i = 0; i < 100; ++i) {
        EXPECT_LT(errorAfter(view(i), path(i)), 2) << i;
        EXPECT_TRUE(object.isTracked()) << i;
    }
}

TEST_F(ObjectTrackerTest, FindsAnObjectAgainThatPassedBelowABridge) {
    Image bridge;
    scene.ground(200, 20).copy(bridge);
    const auto path = [](int i) { return Point<double>(80 + 2.5 * i, 150); };
    const auto view = [&](int i) {
        const Image& open = scene.with(path(i));
        return GreyFrame(open.getSize(), [&](int x, int y) {
            return *planes::at(x >= 180 && x < 220 ? bridge : open, x, y);
        });
    };
    ASSERT_TRUE(tracker.initialize(view(0), false, false));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0)), 1));
    bool wasLost = false;
    double error = 0;
    for (int i = 0; i < 95; ++i) {
        error = errorAfter(view(i), path(i));
        wasLost = wasLost || !object.isTracked();
    }
    EXPECT_TRUE(wasLost);
    EXPECT_TRUE(object.isTracked());
    EXPECT_LT(error, 2);
}

TEST_F(ObjectTrackerTest, ExpectsAHiddenObjectWhereItWentOverTheGround) {
    // The camera turns back while a bridge hides the object.
    const auto pan = [](int i) { return 2 * std::min(i, 90 - i); };
    const auto path = [&](int i) { return Point<double>(80 + 2.5 * i - pan(i), 150); };
    const GreyFrame bridge("aero1.jpg");
    const auto view = [&](int i) {
        scene.ground(100 + pan(i));
        const Image& open = scene.draw(path(i));
        return GreyFrame(open.getSize(), [&](int x, int y) {
            const int onGround = x + pan(i);
            const bool isHidden = onGround >= 170 && onGround < 240;
            return isHidden ? *planes::at(bridge, onGround, y + 20) : *planes::at(open, x, y);
        });
    };
    ASSERT_TRUE(tracker.initialize(view(0), false, false));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0)), 1));
    double whileHidden = 0;
    double error = 0;
    for (int i = 0; i < 85; ++i) {
        error = errorAfter(view(i), path(i));
        if (!object.isTracked()) whileHidden = std::max(whileHidden, error);
    }
    EXPECT_GT(whileHidden, 0);
    EXPECT_LT(whileHidden, 10);
    EXPECT_TRUE(object.isTracked());
    EXPECT_LT(error, 2);
}

TEST_F(ObjectTrackerTest, FollowsWhatShowsNoCorners) {
    const auto path = [](int i) { return Point<double>(80 + 2.5 * i, 150 + 0.5 * i); };
    const auto view = [&](int i) {
        const Image& ground = scene.ground();
        return GreyFrame(ground.getSize(), [&](int x, int y) {
            const Point<double> offset = Point<double>(x, y) - path(i);
            const double cover = std::exp(-std::pow(offset.dot(offset) / 100, 2));
            return std::lerp(*planes::at(ground, x, y), 230, cover);
        });
    };
    ASSERT_TRUE(tracker.initialize(view(0), false, false));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0), 0, Size(24, 24)), 1));
    double worst = 0;
    for (int i = 0; i < 80; ++i) {
        worst = std::max(worst, errorAfter(view(i), path(i)));
        EXPECT_TRUE(object.isTracked()) << i;
    }
    EXPECT_LT(worst, 3);
}

TEST_F(ObjectTrackerTest, SeesThroughHaze) {
    const auto hazy = [this](const Point<double>& centre) {
        const Image& clear = scene.with(centre, 35);
        return GreyFrame(clear.getSize(),
                         [&](int x, int y) { return 150 + *planes::at(clear, x, y) / 7; });
    };
    const auto path = [](int i) { return Point<double>(80 + 2.5 * i, 150); };
    ASSERT_TRUE(tracker.initialize(hazy(path(0)), false, false));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0), 35), 1));
    double error = 0;
    for (int i = 0; i < 60; ++i) error = errorAfter(hazy(path(i)), path(i));
    EXPECT_TRUE(object.isTracked());
    EXPECT_LT(error, 2);
}

TEST_F(ObjectTrackerTest, TellsASlantingVehicleFromTheGroundInItsBox) {
    const Size size(48, 20);
    for (const double speed : {0.4, 1.0, 2.5}) {
        for (const double degrees : {0.0, 35.0, 135.0}) {
            SCOPED_TRACE(testing::Message() << speed << " pixels a frame, " << degrees);
            // It stands, and then drives off.
            const auto path = [&](int i) {
                return Point<double>(80 + speed * std::max(0, i - 10), 150);
            };
            scene.ground();
            ASSERT_TRUE(tracker.initialize(scene.draw(path(0), degrees, size), false, false));
            ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0), degrees, size), 1));
            double error = 0;
            for (int i = 0; i < 100; ++i) {
                scene.ground();
                error = errorAfter(scene.draw(path(i), degrees, size), path(i));
            }
            EXPECT_TRUE(object.isTracked());
            EXPECT_LT(error, 2);
            errorAfter(scene.ground(), {});
            EXPECT_FALSE(object.isTracked());
        }
    }
}

TEST_F(ObjectTrackerTest, HoldsAThinObjectThatIsFastFromTheStart) {
    const Size size(80, 14);
    for (const double speed : {3.0, 5.0}) {
        const auto path = [&](int i) { return Point<double>(80 + speed * i, 150); };
        scene.ground();
        ASSERT_TRUE(tracker.initialize(scene.draw(path(0), 135, size), false, false));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0), 135, size), 1));
        for (int i = 0; i < 16; ++i) {
            scene.ground();
            EXPECT_LT(errorAfter(scene.draw(path(i), 135, size), path(i)), 3) << speed << ' ' << i;
            EXPECT_TRUE(object.isTracked()) << speed << ' ' << i;
        }
    }
}

TEST_F(ObjectTrackerTest, FollowsWhatLeavesItsFirstBoxAtOnce) {
    struct Start {
        double speed;  ///< Over the ground.
        Size box;
        bool isFollowed = false;  ///< By the camera.
    };
    const Size size(24, 48);
    for (const Start& start : {Start{36, size}, Start{44, size}, Start{44, Size(32, 56)},
                               Start{44, Size(32, 56), true}}) {
        const auto view = [&](int i) -> const Image& {
            scene.ground(start.isFollowed ? start.speed * i : 100);
            return scene.draw({60 + (start.isFollowed ? 0 : start.speed * i), 150}, 0, size);
        };
        ASSERT_TRUE(tracker.initialize(view(0), false, false));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt({60, 150}, 0, start.box), 1));
        for (int i = 0; i < 6; ++i) {
            const Point<double> truth(60 + (start.isFollowed ? 0 : start.speed * i), 150);
            EXPECT_LT(errorAfter(view(i), truth), 2) << start.speed << ' ' << i;
            EXPECT_TRUE(object.isTracked()) << start.speed << ' ' << i;
        }
    }
}

TEST_F(ObjectTrackerTest, TellsALongObjectFromTheGroundThatFillsMostOfItsBox) {
    const Size size(90, 12);
    for (const double speed : {0.7, 1.5, 2.0}) {
        const auto path = [&](int i) { return Point<double>(80 + speed * i, 150); };
        scene.ground();
        ASSERT_TRUE(tracker.initialize(scene.draw(path(0), 135, size), false, false));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0), 135, size), 1));
        double sum = 0;
        for (int i = 0; i < 50; ++i) {
            scene.ground();
            const double error = errorAfter(scene.draw(path(i), 135, size), path(i));
            // It may slide along its length for a moment.
            EXPECT_LT(error, size.getHeight()) << speed << ' ' << i;
            EXPECT_TRUE(object.isTracked()) << speed << ' ' << i;
            sum += error;
        }
        EXPECT_LT(sum / 50, 1.5) << speed;
    }
}

TEST_F(ObjectTrackerTest, HoldsAnObjectThatIsMuchNarrowerThanItsBox) {
    const Size size(12, 30);
    for (const double speed : {0.5, 1.0, 2.0}) {
        const auto path = [&](int i) { return Point<double>(120 + speed * i, 110); };
        scene.ground();
        ASSERT_TRUE(tracker.initialize(scene.draw(path(0), 0, size), false, false));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0), 0, Size(48, 36)), 1));
        for (int i = 0; i < 50; ++i) {
            scene.ground();
            EXPECT_LT(errorAfter(scene.draw(path(i), 0, size), path(i)), 3) << speed << ' ' << i;
            EXPECT_TRUE(object.isTracked()) << speed << ' ' << i;
        }
    }
}

TEST_F(ObjectTrackerTest, HoldsAWalkerInFrontOfDarkWindows) {
    const GreyFrame photograph("building.jpg");
    constexpr double kHeight = 129;
    const auto path = [](int i) { return Point<double>(156.8 + 3.6 * i, 150); };
    for (const int left : {4, 8}) {
        const auto view = [&](int i) {
            const double step = std::sin(i * 0.5);
            return GreyFrame(Size(400, 300), [&](int x, int y) -> double {
                const double across = (x + 0.5 - path(i).getX()) / kHeight;
                const double down = (y + 0.5 - path(i).getY()) / kHeight + 0.5;
                const double leg = 0.45 * (down - 0.5) * step;
                const double ground = *planes::at(photograph, left + x, 208 + y);
                if (down < 0 || down > 1) return ground;
                if (down < 0.14) return std::hypot(across, down - 0.07) < 0.065 ? 119 : ground;
                if (std::abs(across - 0.1 * step) < 0.03 && down < 0.5) return 42;  // An arm.
                if (down < 0.5) return std::abs(across) < 0.11 ? 27 : ground;
                return std::abs(std::abs(across) - std::abs(leg)) < 0.05 ? 55 : ground;
            });
        };
        ASSERT_TRUE(tracker.initialize(view(0), false, false));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0), 0, Size(58, kHeight)), 1));
        for (int i = 1; i <= 25; ++i) {
            EXPECT_LT(errorAfter(view(i), path(i)), 20) << left << ' ' << i;
            EXPECT_TRUE(object.isTracked()) << left << ' ' << i;
        }
    }
}

TEST_F(ObjectTrackerTest, TracksTheOthersWhenOneObjectIsUnusable) {
    const Point<double> centre(100, 100);
    EXPECT_FALSE(tracker.track(object, scene.with(centre), 0));
    start(centre);
    EXPECT_FALSE(tracker.track({}, scene.with(centre), 0));
    EXPECT_FALSE(tracker.track(object, Image(), 0));

    TexturedObject unset;
    TexturedObject outside;
    outside.initialize(Rectangle(390, -30, Size(40, 40)), 2);
    TexturedObject empty;
    empty.initialize(Rectangle(50, 50, Size()), 3);
    TexturedObject endless;  // As from a negative width.
    endless.initialize(Rectangle(50, 50, Size(-40U, 40)), 4);
    for (int i = 0; i < 5; ++i) {
        EXPECT_FALSE(tracker.track({&unset, nullptr, &outside, &empty, &endless, &object},
                                   scene.with(centre + Point<double>(2 * i, 0)), {0, 0}));
    }
    EXPECT_NEAR(object.getPosition().getX(), 108, 2);
    EXPECT_TRUE(tracker.track(object, GreyFrame(Size(64, 64), std::plus()), 0));
    EXPECT_FALSE(object.isTracked());
}

}  // namespace
}  // namespace quarnel::vision
