#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <vector>

#include "core/src/vision/objects/rigid/BurnedInText.h"
#include "core/src/vision/objects/rigid/GroundMotion.h"
#include "core/src/vision/objects/rigid/LightChange.h"
#include "core/src/vision/objects/rigid/Look.h"
#include "core/src/vision/objects/rigid/Outline.h"
#include "quarnel/vision/Rigid2DObjectTracker.h"
#include "tests/core/src/vision/objects/SpriteScene.h"

namespace quarnel::vision {
namespace {

using test::GreyFrame;
using test::SpriteScene;
using Vector = Point<double>;

class RigidTrackerTest : public testing::Test {
protected:
    void start(const Vector& centre) {
        ASSERT_TRUE(tracker.initialize(scene.with(centre)));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(centre), 1));
    }

    double errorAt(const Vector& truth) {
        EXPECT_TRUE(tracker.track(object, scene.with(truth), 1));
        return (object.getPosition() - truth).getLength();
    }

    SpriteScene scene;
    Rigid2DObjectTracker tracker;
    Rigid2DObject object;
};

TEST_F(RigidTrackerTest, FollowsASpriteAndSoDoesACopy) {
    start(SpriteScene::path(0));
    std::optional<Rigid2DObject> copy;
    double worst = 0;
    for (int i = 1; i <= 100; ++i) {
        if (i == 90) copy.emplace(object);
        ASSERT_TRUE(tracker.track({copy ? &*copy : nullptr, &object},
                                  scene.with(SpriteScene::path(i)), 1.0));
        worst = std::max(worst, (object.getPosition() - SpriteScene::path(i)).getLength());
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
    }
    RecordProperty("worst", std::to_string(worst));
    EXPECT_LT(worst, 2);
    EXPECT_EQ(copy->getPosition(), object.getPosition());
    EXPECT_NEAR(object.getTrackConfidence(),
                object.getPositionScore() * object.getHeadingScore() *
                    object.getCorrelationScore() * object.getFBScore() * object.getLKScore(),
                1e-12);
}

TEST_F(RigidTrackerTest, FollowsTheSameWayInAnyUnitOfTime) {
    std::vector<Vector> way;
    for (const double unit : {1.0, 0.04, 40.0}) {
        start(SpriteScene::path(0));
        std::size_t steps = 0;
        for (int i = 3, step = 3; i <= 150; step = 3 + i % 3, i += step, ++steps) {
            const Vector truth = SpriteScene::path(i);
            ASSERT_TRUE(tracker.track(object, scene.with(truth), unit * step));
            EXPECT_LT((object.getPosition() - truth).getLength(), 2) << unit << " in " << i;
            if (unit == 1) way.push_back(object.getPosition());
            EXPECT_LT((object.getPosition() - way[steps]).getLength(), 1e-6) << unit << " in " << i;
        }
        EXPECT_EQ(object.getSearchingCount(), 0U) << unit;
    }
}

TEST_F(RigidTrackerTest, GoesOnWhereTheTimesJumpButNotThePicture) {
    for (const double jump : {0.5, 1000.0, -1000.0}) {
        start(SpriteScene::path(0));
        for (int i = 1; i <= 40; ++i) {
            const Vector truth = SpriteScene::path(i);
            ASSERT_TRUE(tracker.track(object, scene.with(truth), i == 20 ? jump : 0.04));
            ASSERT_EQ(object.getSearchingCount(), 0U) << jump << " in " << i;
            ASSERT_LT((object.getPosition() - truth).getLength(), 2) << jump << " in " << i;
        }
    }
}

TEST_F(RigidTrackerTest, GoesOnAfterAStreamHasStoodStill) {
    constexpr int kRepeats = 8;
    const auto truth = [](int frame) { return Vector(50 + 7 * frame, 150); };
    for (const int missed : {0, kRepeats}) {
        start(truth(0));
        for (int i = 1; i <= 30; ++i) {
            const Vector place = truth(i <= 15 ? i : i + missed);
            const Image& frame = scene.with(place);
            for (int repeats = i == 15 ? kRepeats : 0; repeats >= 0; --repeats) {
                ASSERT_TRUE(tracker.track(object, frame, 1));
            }
            ASSERT_EQ(object.getSearchingCount(), 0U) << missed << " missed, in " << i;
            ASSERT_LT((object.getPosition() - place).getLength(), 1) << i;
        }
    }
}

TEST_F(RigidTrackerTest, HoldsLongVehiclesAtEveryHeading) {
    for (const Size& size : {Size(48, 20), Size(28, 14)}) {
        for (const int heading : {0, 35, 90, 140}) {
            const auto degrees = [&](int frame) { return heading + 40 * std::sin(frame * 0.03); };
            const auto drawn = [&](int frame) -> const Image& {
                scene.ground();
                return scene.draw(SpriteScene::path(frame), degrees(frame), size);
            };
            ASSERT_TRUE(tracker.initialize(drawn(0)));
            ASSERT_TRUE(object.initialize(
                SpriteScene::regionAt(SpriteScene::path(0), degrees(0), size), 1));
            double worst = 0;
            for (int i = 1; i <= 100; ++i) {
                ASSERT_TRUE(tracker.track(object, drawn(i), 1));
                worst = std::max(worst, (object.getPosition() - SpriteScene::path(i)).getLength());
            }
            EXPECT_LT(worst, 3) << size.getWidth() << " at " << heading;
            EXPECT_EQ(object.getSearchingCount(), 0U);
        }
    }
}

TEST_F(RigidTrackerTest, HoldsVehiclesInHazeAndAtDusk) {
    const Size size(40, 18);
    for (const auto& [contrast, haze] : {std::pair(0.15, 150), std::pair(0.15, 0)}) {
        std::mt19937 random;
        std::normal_distribution<double> noise(0, 1);
        Image dull;
        const auto drawn = [&](int frame) -> const Image& {
            scene.ground();
            scene.draw(SpriteScene::path(frame), 30, size).copy(dull);
            for (unsigned int y = 0; y < dull.getHeight(); ++y) {
                for (unsigned int x = 0; x < dull.getWidth(); ++x) {
                    unsigned char& pixel = *planes::at(dull, x, y);
                    pixel = std::lround(std::max(0.0, haze + contrast * pixel + noise(random)));
                }
            }
            return dull;
        };
        ASSERT_TRUE(tracker.initialize(drawn(0)));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(SpriteScene::path(0), 30, size), 1));
        int held = 0;
        for (int i = 1; i <= 60; ++i) {
            ASSERT_TRUE(tracker.track(object, drawn(i), 1));
            const double error = (object.getPosition() - SpriteScene::path(i)).getLength();
            held += object.getSearchingCount() == 0 && error < 3;
        }
        EXPECT_GE(held, 57) << "haze of " << haze;
    }
}

TEST_F(RigidTrackerTest, FindsNoChangeOfLightWhereOnlyTheCameraMoves) {
    const auto changeBetween = [](const Vector& from, const Vector& to, double detail,
                                  double contrast) {
        Image pictures[2];
        for (int i = 0; i < 2; ++i) {
            const Vector corner = i == 0 ? from : to;
            EXPECT_TRUE(pictures[i].setParameters(Size(320, 200), Image::RGB24, Image::TOP_LEFT));
            for (int y = 0; y < 200; ++y) {
                for (int x = 0; x < 320; ++x) {
                    const double grey = 80 + contrast * std::sin((corner.getX() + x) / detail) *
                                                 std::sin((corner.getY() + y) / detail);
                    std::fill_n(planes::at(pictures[i], x, y), 3, std::clamp(grey, 0.0, 255.0));
                }
            }
        }
        return lightChange(pictures[0], pictures[1], objects::Similarity(from - to));
    };
    // Where much is black or white.
    for (double shift = 0; shift < 2; shift += 0.11) {
        EXPECT_LT(changeBetween({}, {shift, shift / 2}, 30, 250).strength(), 2) << shift;
    }
    // In a long pan.
    objects::Tone change;
    for (int i = 0; i < 50; ++i) {
        change = change.after(changeBetween(Vector(i, 0), Vector(i + 1, 0), 6, 70));
    }
    EXPECT_LT(change.strength(), 1);
}

TEST_F(RigidTrackerTest, GoesOnWhenAThermalCameraTurnsWhiteIntoBlackAndBack) {
    start(SpriteScene::path(0));
    Image frame;
    for (int i = 1; i <= 60; ++i) {
        scene.with(SpriteScene::path(i)).copy(frame);
        if (i / 20 == 1) reverse(frame);
        ASSERT_TRUE(tracker.track(object, frame, 1));
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
        ASSERT_LT((object.getPosition() - SpriteScene::path(i)).getLength(), 2) << i;
    }
}

TEST_F(RigidTrackerTest, HoldsAnObjectWhileTheLightChanges) {
    struct Light {
        double factor, offset;
    };
    const Light clear{1, 0}, mist{0.3, 130}, dusk{0.2, 0};
    constexpr int kChange = 50;  // frames
    const Size size(40, 18);
    // It starts slowly.
    const auto path = [](int frame) { return SpriteScene::path(40 + frame); };
    for (const auto& [first, last] : {std::pair(clear, mist), {mist, clear}, {clear, dusk}}) {
        std::mt19937 random;
        std::normal_distribution<double> noise(0, 1);
        Image lit;
        const auto drawn = [&](int frame) -> const Image& {
            const double share = std::min(1.0, static_cast<double>(frame) / kChange);
            const double factor = std::lerp(first.factor, last.factor, share);
            const double offset = std::lerp(first.offset, last.offset, share);
            scene.ground();
            scene.draw(path(frame), 30, size).copy(lit);
            for (unsigned int y = 0; y < lit.getHeight(); ++y) {
                for (unsigned int x = 0; x < lit.getWidth(); ++x) {
                    unsigned char& pixel = *planes::at(lit, x, y);
                    const double grey = factor * pixel + offset + noise(random);
                    pixel = std::lround(std::clamp(grey, 0.0, 255.0));
                }
            }
            return lit;
        };
        ASSERT_TRUE(tracker.initialize(drawn(0)));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(path(0), 30, size), 1));
        for (int i = 1; i <= kChange + 10; ++i) {
            ASSERT_TRUE(tracker.track(object, drawn(i), 1));
            ASSERT_EQ(object.getSearchingCount(), 0U) << i << ", offset " << last.offset;
            ASSERT_LT((object.getPosition() - path(i)).getLength(), 2) << i;
        }
    }
}

TEST_F(RigidTrackerTest, HoldsATurningCarByItsWindowsWhereTheRoofIsPlain) {
    const auto heading = [](int frame) { return 0.6 + 0.1 * frame; };
    const auto centre = [&](int frame) {
        return Vector(200 + 60 * std::sin(heading(frame)), 150 - 60 * std::cos(heading(frame)));
    };
    const Image& ground = scene.ground();
    const auto drawn = [&](int frame) {
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
            const Vector ahead(std::cos(heading(frame)), std::sin(heading(frame)));
            const double along = std::abs(offset.dot(ahead));
            const double across = std::abs(offset.dot(Vector(-ahead.getY(), ahead.getX())));
            if (along > 30 || across > 12) return *planes::at(ground, x, y);
            return along > 13 && along < 19 ? 40 : 90;
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(
        SpriteScene::regionAt(centre(0), heading(0) * 180 / std::numbers::pi, Size(60, 24)), 1));
    for (int i = 1; i <= 60; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
        ASSERT_LT((object.getPosition() - centre(i)).getLength(), 3) << i;
    }
}

TEST_F(RigidTrackerTest, FollowsARedCarAsBrightAsTheGround) {
    const auto centre = [](int frame) { return Vector(60 + 2 * frame, 60 + 0.5 * frame); };
    Image image(Image::RGB24, Image::TOP_LEFT);
    const auto drawn = [&](int frame) -> const Image& {
        image.setSize(Size(200, 120));
        for (int y = 0; y < 120; ++y) {
            for (int x = 0; x < 200; ++x) {
                const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
                const bool isCar = std::abs(offset.getX()) < 12 && std::abs(offset.getY()) < 6;
                const int grass = std::lround(110 + 5 * std::sin(x * 0.7) * std::cos(y * 0.9));
                if (!isCar) {
                    image.setRGB(x, y, 90, grass + 15, 70);
                } else if (offset.getX() > 3 && offset.getX() < 7) {
                    image.setRGB(x, y, 60, 135, 110);
                } else {
                    image.setRGB(x, y, 170, 82, 110);
                }
            }
        }
        return image;
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(48, 54, Size(24, 12)), 1));
    for (int i = 1; i <= 50; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
        ASSERT_LT((object.getPosition() - centre(i)).getLength(), 1.5) << i;
    }
}

// Strong compression leaves one colour for each block of the picture.
TEST_F(RigidTrackerTest, FollowsASmallRedCarInStronglyCompressedVideo) {
    constexpr int kBlock = 8;
    const auto centre = [](int frame) { return Vector(60 + 1.3 * frame, 60 + 0.7 * frame); };
    const auto isCar = [&](int frame, int x, int y) {
        const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
        return std::abs(offset.getX()) < 8.5 && std::abs(offset.getY()) < 4.5;
    };
    Image image(Image::RGB24, Image::TOP_LEFT);
    const auto drawn = [&](int frame) -> const Image& {
        image.setSize(Size(200, 120));
        for (int y = 0; y < 120; ++y) {
            for (int x = 0; x < 200; ++x) {
                int covered = 0;
                for (int i = 0; i < kBlock * kBlock; ++i) {
                    covered += isCar(frame, x / kBlock * kBlock + i % kBlock,
                                     y / kBlock * kBlock + i / kBlock);
                }
                const int red = 140 * covered / (kBlock * kBlock);
                const double ground = 100 + 6 * std::sin(x * 0.7) * std::cos(y * 0.9);
                const int grey = std::lround(isCar(frame, x, y) ? 82 : ground);
                image.setRGB(x, y, grey + red * 7 / 10, grey - red * 3 / 10, grey - red * 3 / 10);
            }
        }
        return image;
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(52, 56, Size(17, 9)), 1));
    int held = 0;
    for (int i = 1; i <= 60; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        const double error = (object.getPosition() - centre(i)).getLength();
        held += object.getSearchingCount() == 0 && error < 3;
    }
    EXPECT_GE(held, 50);
}

TEST_F(RigidTrackerTest, KnowsAStandingCarThatCompressionSlowlyChanges) {
    std::mt19937 random;
    std::uniform_real_distribution<double> error(-35, 35);
    std::vector<double> errors(6 * 3);
    for (double& value : errors) value = error(random);
    const auto drawn = [&](int frame, bool isThere) {
        const GreyFrame grey(Size(120, 100), [&](int x, int y) -> double {
            if (!isThere || x < 48 || x >= 72 || y < 44 || y >= 56) {
                return 100 + 12 * std::sin(x * 0.7) * std::cos(y * 0.9);
            }
            return 170 + errors[(y - 44) / 4 * 6 + (x - 48) / 4] * std::min(1.0, frame / 60.0);
        });
        auto image = std::make_shared<Image>();
        EXPECT_TRUE(static_cast<const Image&>(grey).convert(*image, Image::RGB24));
        return image;
    };
    const Vector centre(60, 50);
    Look look(drawn(0, true), Rectangle(48, 44, Size(24, 12)), centre);
    const auto found = [&](int frame, bool isThere) {
        look.follow(drawn(frame, isThere), {});
        look.lookBack();
        return look.find({centre}, 2);
    };
    for (int i = 1; i <= 100; ++i) look.learn(found(i, true).pose);
    const Look::Found changed = found(101, true);
    EXPECT_LT(changed.likeness, 0.8);
    EXPECT_GT(changed.usualLikeness, 0.85);
    EXPECT_LT(found(102, false).usualLikeness, 0.5);
}

TEST_F(RigidTrackerTest, SeeksWhatIsExpectedSomewhereNoFartherThanItIsAsked) {
    const auto drawn = [&](const Vector& centre) {
        auto image = std::make_shared<Image>();
        EXPECT_TRUE(scene.with(centre).convert(*image, Image::RGB24));
        return image;
    };
    const Vector centre(200, 150);
    Look look(drawn(centre), SpriteScene::regionAt(centre), centre);
    look.follow(drawn(centre + Vector(16, 0)), {});
    look.lookBack({centre});
    EXPECT_LT((look.find({centre}, 8).pose.centre - centre).getLength(), 14);
    EXPECT_LT((look.find({centre}, 16).pose.centre - centre).getLength(), 17);
}

TEST_F(RigidTrackerTest, NeverTakesTheGroundForASlantingVehicle) {
    const Size size(24, 10);
    for (const double speed : {0.5, 1.5, 4.0}) {
        for (const double heading : {0.4, 0.8, 2.2}) {
            const Vector ahead(std::cos(heading), std::sin(heading));
            const auto centre = [&](int frame) {
                return Vector(200, 150) + ahead * (speed * (frame - 15));
            };
            const Image& ground = scene.ground();
            const auto drawn = [&](int frame) {
                return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
                    const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
                    const double along = offset.dot(ahead);
                    const double across = offset.dot(Vector(-ahead.getY(), ahead.getX()));
                    if (std::abs(along) > 12 || std::abs(across) > 5) {
                        return *planes::at(ground, x, y);
                    }
                    return along > 7 && along < 10 ? 50 : 140;
                });
            };
            ASSERT_TRUE(tracker.initialize(drawn(0)));
            ASSERT_TRUE(object.initialize(
                SpriteScene::regionAt(centre(0), heading * 180 / std::numbers::pi, size), 1));
            for (int i = 1; i <= 40; ++i) {
                ASSERT_TRUE(tracker.track(object, drawn(i), 1));
                const double error = (object.getPosition() - centre(i)).getLength();
                EXPECT_TRUE(object.getSearchingCount() > 0 || error < size.getHeight())
                    << speed << " px a frame at " << heading << ", frame " << i << ": " << error;
            }
        }
    }
}

TEST_F(RigidTrackerTest, HoldsASlantingCarThatDrivesOffAmongLeaves) {
    const Size size(24, 10);
    std::mt19937 random;
    std::uniform_real_distribution<double> brightness(20, 180);
    std::vector<double> leaves(100 * 75);
    for (double& leaf : leaves) leaf = brightness(random);
    for (const double speed : {3.0, 5.0}) {
        for (const double heading : {0.6, 0.8, 2.2}) {
            const Vector ahead(std::cos(heading), std::sin(heading));
            const auto centre = [&](int frame) { return Vector(200, 100) + ahead * speed * frame; };
            const auto drawn = [&](int frame) {
                return GreyFrame(Size(400, 300), [&](int x, int y) -> double {
                    const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
                    const double along = offset.dot(ahead);
                    const double across = offset.dot(Vector(-ahead.getY(), ahead.getX()));
                    const bool isCar = std::abs(along) < 12 && std::abs(across) < 5;
                    return isCar ? 30 : leaves[y / 4 * 100 + x / 4];
                });
            };
            ASSERT_TRUE(tracker.initialize(drawn(0)));
            ASSERT_TRUE(object.initialize(
                SpriteScene::regionAt(centre(0), heading * 180 / std::numbers::pi, size), 1));
            for (int i = 1; i <= 15; ++i) ASSERT_TRUE(tracker.track(object, drawn(i), 1));
            EXPECT_EQ(object.getSearchingCount(), 0U) << speed << " px a frame at " << heading;
            EXPECT_LT((object.getPosition() - centre(15)).getLength(), 3);
        }
    }
}

TEST_F(RigidTrackerTest, HoldsASlantingTrailerThatSlowlyDrivesOffNextToAnother) {
    const double heading = 2.2;
    const Vector ahead(std::cos(heading), std::sin(heading));
    const Vector aside(-ahead.getY(), ahead.getX());
    const auto centre = [&](int frame) { return Vector(200, 150) + ahead * 0.4 * frame; };
    const auto drawn = [&](int frame) {
        return GreyFrame(Size(400, 300), [&](int x, int y) -> double {
            const Vector place(x + 0.5, y + 0.5);
            const Vector offset = place - centre(frame);
            const double along = offset.dot(ahead);
            if (std::abs(along) < 36 && std::abs(offset.dot(aside)) < 7) {
                return along > 22 ? 60 : along > 19 ? 150 : 230;
            }
            const Vector other = place - Vector(200, 150) - aside * 24;
            if (std::abs(other.dot(ahead)) < 30 && std::abs(other.dot(aside)) < 7) return 90;
            return 150 + 2 * std::sin(0.3 * x) * std::cos(0.2 * y);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(173, 117, Size(54, 66)), 1));
    for (int i = 1; i <= 60; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
        ASSERT_LT((object.getPosition() - centre(i)).getLength(), 3) << i;
    }
}

TEST_F(RigidTrackerTest, StaysWithASlantingLorryThatSlowlyDrivesOff) {
    const Vector ahead(std::cos(0.8), std::sin(0.8));
    const Vector aside(-ahead.getY(), ahead.getX());
    const auto centre = [&](int frame) { return Vector(170, 130) + ahead * 0.4 * frame; };
    const auto drawn = [&](int frame) {
        return GreyFrame(Size(400, 300), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
            if (std::abs(offset.dot(ahead)) < 30 && std::abs(offset.dot(aside)) < 6) return 205;
            return 130 + 12 * std::sin(0.05 * x) * std::cos(0.07 * y) + 5 * std::sin(0.9 * x);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(144, 104, Size(52, 52)), 1));
    for (int i = 1; i <= 30; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
        ASSERT_LT((object.getPosition() - centre(i)).getLength(), 2) << i;
    }
}

TEST_F(RigidTrackerTest, DoesNotMoveAStandingBusOntoGroundThatItsNeighbourLeaves) {
    const double heading = 0.3;
    const Vector ahead(std::cos(heading), std::sin(heading));
    const Vector aside(-ahead.getY(), ahead.getX());
    const auto drawn = [&](int frame) {
        return GreyFrame(Size(400, 300), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - Vector(200, 150);
            if (std::abs(offset.dot(ahead)) < 27 && std::abs(offset.dot(aside)) < 6) return 205;
            const Vector other = offset - aside * 13 - ahead * (0.05 * frame * frame);
            if (std::abs(other.dot(ahead)) < 27 && std::abs(other.dot(aside)) < 6) return 40;
            return 180 + 3 * std::sin(0.3 * x) * std::cos(0.2 * y);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(172, 136, Size(56, 28)), 1));
    for (int i = 1; i <= 60; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
        ASSERT_LT((object.getPosition() - Vector(200, 150)).getLength(), 4) << i;
    }
}

TEST_F(RigidTrackerTest, TellsASlantingLorryFromTheNextOneBeyondItsShadow) {
    const double heading = 0.8;
    const Vector ahead(std::cos(heading), std::sin(heading));
    const Vector aside(-ahead.getY(), ahead.getX());
    objects::View shown(Rectangle(0, 0, Size(80, 80)));
    const auto forEach = [&](const auto& visit) {
        for (int y = 0; y < 80; ++y) {
            for (int x = 0; x < 80; ++x) {
                const Vector offset = Vector(x + 0.5, y + 0.5) - Vector(40, 40);
                const bool isBeside = std::abs(offset.dot(ahead)) < 36;
                visit(shown.pixel(x, y), isBeside ? offset.dot(aside) : 1000);
            }
        }
    };
    forEach([](objects::Colour& colour, double across) {
        colour.setConstant(200);
        if (across > -8) colour.setConstant(165);
        if (across > 8) colour.setConstant(100);
        if (across > 12) colour.setConstant(30);
        if (across > 28) colour.setConstant(200);
    });
    objects::outline(shown, Rectangle(9, 9, Size(62, 62)));
    double own = 0, other = 0;
    int ownCount = 0, otherCount = 0;
    forEach([&](const objects::Colour& colour, double across) {
        if (std::abs(across) < 7) own += colour[3], ++ownCount;
        if (across > 13 && across < 27) other += colour[3], ++otherCount;
    });
    EXPECT_GT(own / ownCount, 0.8);
    EXPECT_LT(other / otherCount, 0.05);
}

TEST_F(RigidTrackerTest, TellsAFaintCarFromDullGroundThatMovesWithTheTown) {
    const auto pan = [](int frame) { return frame * frame / 24; };
    const auto centre = [&](int frame) { return Vector(330 - pan(frame), 200 + 0.3 * frame); };
    const auto isHidden = [](int frame) { return (frame >= 40 && frame < 46) || frame > 60; };
    std::mt19937 random;
    std::normal_distribution<double> noise(0, 2);
    for (const double contrast : {-10, 12, 18}) {
        const auto drawn = [&](int frame) {
            const Image& town = scene.ground(pan(frame), 100);
            return GreyFrame(town.getSize(), [&](int x, int y) -> double {
                if (y < 100) return *planes::at(town, x, y);
                const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
                const bool isCar = std::abs(offset.getX()) < 10 && std::abs(offset.getY()) < 5;
                return 120 + (isCar && !isHidden(frame) ? contrast : 0) + noise(random);
            });
        };
        ASSERT_TRUE(tracker.initialize(drawn(0)));
        ASSERT_TRUE(object.initialize(Rectangle(320, 195, Size(20, 10)), 1));
        for (int i = 1; i <= 70; ++i) {
            ASSERT_TRUE(tracker.track(object, drawn(i), 1));
            EXPECT_EQ(object.getSearchingCount() > 0, isHidden(i)) << contrast << " in " << i;
            EXPECT_LT((object.getPosition() - centre(i)).getLength(), 3) << contrast << " in " << i;
        }
    }
}

std::shared_ptr<const Image> coloured(const Image& frame) {
    const auto copy = std::make_shared<Image>();
    EXPECT_TRUE(frame.convert(*copy, Image::RGB24));
    return copy;
}

TEST_F(RigidTrackerTest, FindsALargeLorryThatDrivesFarFromOneFrameToTheNext) {
    const auto centre = [](int frame) { return Vector(300 + 190 * frame, 400 + 45 * frame); };
    const auto drawn = [&](int frame) {
        return GreyFrame(Size(1200, 800), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
            const bool isLorry = std::abs(offset.getX()) < 110 && std::abs(offset.getY()) < 40;
            if (isLorry) return offset.getX() > 60 && offset.getX() < 80 ? 40 : 210;
            return 100 + 20 * std::sin(0.05 * x) * std::cos(0.07 * y);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(190, 360, Size(220, 80)), 1));
    for (int i = 1; i <= 3; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        EXPECT_EQ(object.getSearchingCount(), 0U) << i;
        EXPECT_LT((object.getPosition() - centre(i)).getLength(), 2) << i;
    }
}

TEST_F(RigidTrackerTest, LooksFartherForABusWhoseWindowsFitWhereItWas) {
    const Image& ground = scene.ground();
    const auto drawn = [&](int left) {
        return coloured(GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            const bool isBus = x >= left && x < left + 40 && y >= 145 && y < 155;
            if (!isBus) return *planes::at(ground, x, y);
            return (x - left) % 6 < 3 ? 60 : 180;
        }));
    };
    const Vector start(200, 150);
    const Vector truth(206, 150);
    Look look(drawn(180), Rectangle(180, 145, Size(40, 10)), start);
    look.follow(drawn(186), {});
    look.lookBack();
    // Nearby, other windows look right.
    EXPECT_GT((Look(look).find({start}, 1).pose.centre - truth).getLength(), 3);
    EXPECT_LT((look.find({start}, 1, 10).pose.centre - truth).getLength(), 1);
}

TEST_F(RigidTrackerTest, DoesNotTakeTheNextLanesBusForOneThatDrivesWhereAnotherStood) {
    const Image& ground = scene.ground();
    struct Bus {
        int left, top, window;
    };
    const auto drawn = [&](const std::vector<Bus>& buses) {
        return coloured(GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            for (const Bus& bus : buses) {
                const int along = x - bus.left;
                if (along < 0 || along >= 40 || y < bus.top || y >= bus.top + 10) continue;
                return along >= 10 && along < 10 + bus.window ? 250 : 20;
            }
            return *planes::at(ground, x, y);
        }));
    };
    const Vector place(220, 150);
    Look look(drawn({{100, 145, 0}, {220, 145, 0}}), Rectangle(100, 145, Size(40, 10)),
              Vector(120, 150));
    look.follow(drawn({{200, 145, 4}, {200, 157, 10}}), {});
    look.lookBack();
    EXPECT_NEAR(look.find({place}, 1, 12).pose.centre.getY(), place.getY(), 1);
}

TEST_F(RigidTrackerTest, KnowsTheGroundWhereAnotherVehicleHasStood) {
    const Rectangle object(100, 100, Size(20, 10));
    const Rectangle other(125, 100, Size(20, 10));
    const Image& open = scene.ground();
    const auto blocked = coloured(GreyFrame(open.getSize(), [&](int x, int y) -> double {
        return other.contains(Point<int>(x, y)) ? 250 : *planes::at(open, x, y);
    }));
    const auto free = coloured(open);
    Ground ground(blocked, object, 1);
    const auto change = [&] { return ground.compare(*free, other).pixel(135, 105)[3]; };
    EXPECT_EQ(change(), 1);
    // Between the vehicles of a convoy, it shows only for a few frames.
    for (const int frames : {3, 12}) {
        for (int i = 0; i < frames; ++i) {
            ground.follow(*free, {});
            ground.learn(free, object);
        }
        EXPECT_LT(change(), 0.1) << frames;
    }
}

TEST_F(RigidTrackerTest, HoldsAPlainCarByItsOutline) {
    std::mt19937 random;
    std::uniform_real_distribution<double> brightness(60, 180);
    std::vector<double> leaves(100 * 75);
    for (double& leaf : leaves) leaf = brightness(random);
    for (const double speed : {1.5, 2.5, 3.5}) {
        // A bright lorry drives right ahead of it.
        const auto drawn = [&](double left) {
            return GreyFrame(Size(400, 300), [&](int x, int y) -> double {
                const auto shareOf = [&](double from, double to) {
                    return std::clamp(x + 1 - from, 0.0, 1.0) - std::clamp(x + 1 - to, 0.0, 1.0);
                };
                const double ground = leaves[y / 4 * 100 + x / 4];
                if (y < 144 || y >= 156) return ground;
                const double behind = std::lerp(ground, 230, shareOf(left + 23, left + 63));
                return y < 145 || y >= 155 ? behind
                                           : std::lerp(behind, 30, shareOf(left, left + 20));
            });
        };
        ASSERT_TRUE(tracker.initialize(drawn(70)));
        ASSERT_TRUE(object.initialize(Rectangle(70, 145, Size(20, 10)), 1));
        for (int i = 1; i <= 25; ++i) {
            ASSERT_TRUE(tracker.track(object, drawn(70 + speed * i), 1));
            EXPECT_EQ(object.getSearchingCount(), 0U) << speed << " in " << i;
            EXPECT_LT((object.getPosition() - Vector(80 + speed * i, 150)).getLength(), 2)
                << speed << " in " << i;
        }
    }
}

TEST_F(RigidTrackerTest, HoldsAPlainCarWhoseFirstBoxCutsOffItsEnds) {
    std::mt19937 random;
    std::uniform_real_distribution<double> brightness(60, 180);
    std::vector<double> leaves(100 * 75);
    for (double& leaf : leaves) leaf = brightness(random);
    for (const double degrees : {0, 20, 45, 90}) {
        const double turn = degrees * std::numbers::pi / 180;
        const Vector ahead(std::cos(turn), std::sin(turn));
        const auto drawn = [&](const Vector& centre) {
            return GreyFrame(Size(400, 300), [&](int x, int y) -> double {
                const Vector offset = Vector(x + 0.5, y + 0.5) - centre;
                const bool isCar = std::abs(offset.dot(ahead)) < 25 &&
                                   std::abs(offset.dot(Vector(-ahead.getY(), ahead.getX()))) < 10;
                return isCar ? 30 : leaves[y / 4 * 100 + x / 4];
            });
        };
        const Vector home(150, 100);
        ASSERT_TRUE(tracker.initialize(drawn(home)));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(home, degrees, Size(40, 16)), 1));
        for (int i = 1; i <= 60; ++i) {
            const Vector truth = home + ahead * (1.5 * i);
            ASSERT_TRUE(tracker.track(object, drawn(truth), 1));
            ASSERT_EQ(object.getSearchingCount(), 0U) << degrees << " in " << i;
            ASSERT_LT((object.getPosition() - truth).getLength(), 3) << degrees << " in " << i;
        }
    }
}

TEST_F(RigidTrackerTest, HoldsAPlainLorryThatSlowlyDrivesOffInACurve) {
    std::mt19937 random;
    std::uniform_real_distribution<double> brightness(35, 165);
    std::vector<double> leaves(100 * 75);
    for (double& leaf : leaves) leaf = brightness(random);
    for (const double heading : {0.6, 0.9, 2.2}) {
        Vector centre(150, 120);
        double turn = heading;
        const auto drawn = [&] {
            const Vector ahead(std::cos(turn), std::sin(turn));
            return GreyFrame(Size(400, 300), [&](int x, int y) -> double {
                const Vector offset = Vector(x + 0.5, y + 0.5) - centre;
                const double along = offset.dot(ahead);
                const double across = offset.dot(Vector(-ahead.getY(), ahead.getX()));
                if (std::abs(along) > 27 || std::abs(across) > 8)
                    return leaves[y / 4 * 100 + x / 4];
                return std::abs(along - 18) < 2 ? 45 : 150;
            });
        };
        ASSERT_TRUE(tracker.initialize(drawn()));
        ASSERT_TRUE(object.initialize(
            SpriteScene::regionAt(centre, heading * 180 / std::numbers::pi, Size(54, 16)), 1));
        for (int i = 1; i <= 80; ++i) {
            const double speed = 0.015 * i;
            centre = centre + Vector(std::cos(turn), std::sin(turn)) * speed;
            turn += speed / 50;
            ASSERT_TRUE(tracker.track(object, drawn(), 1));
        }
        EXPECT_EQ(object.getSearchingCount(), 0U) << heading;
        EXPECT_LT((object.getPosition() - centre).getLength(), 3) << heading;
    }
}

TEST_F(RigidTrackerTest, TellsACarThatStandsFromTheGroundItHasLeft) {
    const Vector centre(100, 75);
    const auto drawn = [&](bool hasCar) {
        std::mt19937 random;
        std::uniform_int_distribution<int> brightness(60, 180);
        return coloured(GreyFrame(Size(200, 150), [&](int x, int y) -> double {
            const int leaf = brightness(random);
            const bool isCar = std::abs(x + 0.5 - 100) < 12 && std::abs(y + 0.5 - 75) < 6;
            return hasCar && isCar ? 30 : leaf;
        }));
    };
    Look look(drawn(true), Rectangle(88, 69, Size(24, 12)), centre);
    look.follow(drawn(true), {});
    EXPECT_FALSE(look.isGround({centre}));
    look.follow(drawn(false), {});
    EXPECT_TRUE(look.isGround({centre}));
    EXPECT_FALSE(look.isGround({centre + Vector(5, 0)})) << "the ground does not move";
}

/// In a brighter light, the car would look just like the ground.
TEST_F(RigidTrackerTest, DoesNotTakeBlackGroundForTheBlackCarThatHasLeftIt) {
    const Vector centre(100, 75);
    const auto drawn = [&](bool hasCar) {
        std::mt19937 random;
        std::uniform_int_distribution<int> leaf(60, 180);
        return coloured(GreyFrame(Size(200, 150), [&](int x, int y) -> double {
            const int ground = leaf(random);
            const double along = std::abs(x + 0.5 - centre.getX());
            const double across = std::abs(y + 0.5 - centre.getY());
            if (hasCar && along < 13 && across < 6) return 12;
            if (along >= 40 || across >= 8) return ground;
            return (x / 4 + y / 4) % 2 == 0 ? 14 : 25;
        }));
    };
    Look look(drawn(true), Rectangle(87, 69, Size(26, 12)), centre);
    const auto isSeen = [&](bool hasCar) {
        look.follow(drawn(hasCar), {});
        const Look::Found found = look.find({centre}, 3);
        if (found.presence < 0.5 || look.isGround(found.pose)) return false;
        look.learn(found.pose);
        return true;
    };
    for (int i = 0; i < 5; ++i) EXPECT_TRUE(isSeen(true)) << i;
    int seen = 0;
    while (seen < 20 && isSeen(false)) ++seen;
    EXPECT_LT(seen, 10);
}

TEST_F(RigidTrackerTest, ForgetsAGrowthThatAPlainVehicleDoesNotShow) {
    const Rectangle region(100, 100, Size(60, 30));
    const Image& ground = scene.ground();
    const auto frame = coloured(GreyFrame(ground.getSize(), [&](int x, int y) -> double {
        return region.contains(Point<int>(x, y)) ? 100 : *planes::at(ground, x, y);
    }));
    const Vector centre(130, 115);
    Look look(frame, region, centre);
    look.learn({.centre = centre, .scale = 1.2});
    Look::Found found;
    for (int i = 0; i < 60; ++i) {
        look.follow(frame, {});
        found = look.find({centre}, 3);
        look.learn(found.pose);
    }
    EXPECT_NEAR(found.pose.scale, 1, 0.03);
}

// Strong compression leaves a paler copy of a vehicle behind it.
TEST_F(RigidTrackerTest, DoesNotSlideOffAWhiteLorryThatLeavesTheShadeForABrightRoad) {
    for (const double heading : {0.0, 0.2}) {
        const Vector ahead(std::cos(heading), std::sin(heading));
        const auto centre = [&](int frame) { return Vector(60, 50) + ahead * (2.0 * frame); };
        const auto drawn = [&](int frame) {
            return GreyFrame(Size(400, 160), [&](int x, int y) -> double {
                const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
                const double along = offset.dot(ahead);
                const bool isInLane = std::abs(offset.dot(Vector(-ahead.getY(), ahead.getX()))) < 5;
                if (isInLane && std::abs(along) < 17.5) return 210;
                const double ground = x < 100 ? 40 : x < 260 ? 160 : 205;
                const bool isTrail = isInLane && along > -35 && along < 0 && x >= 100;
                return (isTrail ? 190 : ground) + 3 * std::sin(x * 0.5) * std::cos(y * 0.6);
            });
        };
        ASSERT_TRUE(tracker.initialize(drawn(0)));
        ASSERT_TRUE(object.initialize(
            SpriteScene::regionAt(centre(0), heading * 180 / std::numbers::pi, Size(35, 10)), 1));
        double worst = 0;
        for (int i = 1; i <= 115; ++i) {
            ASSERT_TRUE(tracker.track(object, drawn(i), 1));
            worst = std::max(worst, (object.getPosition() - centre(i)).getLength());
        }
        EXPECT_LT(worst, 3) << heading;
        EXPECT_EQ(object.getSearchingCount(), 0U) << heading;
    }
}

TEST_F(RigidTrackerTest, FindsAVehicleAgainThatTurnsUnderATree) {
    const Size size(40, 20);
    const Rectangle tree(170, 75, Size(60, 50));
    const auto heading = [](int frame) { return 0.03 * (frame - 35); };
    const auto centre = [&](int frame) {
        return Vector(200 + 80 * std::sin(heading(frame)), 180 - 80 * std::cos(heading(frame)));
    };
    const GreyFrame leaves("grass.png");
    const auto drawn = [&](int frame) -> const Image& {
        scene.ground();
        return scene.draw(centre(frame), heading(frame) * 180 / std::numbers::pi, size);
    };
    const auto covered = [&](int frame) {
        const Image& open = drawn(frame);
        return GreyFrame(open.getSize(), [&](int x, int y) -> double {
            return tree.contains(Point<int>(x, y)) ? *planes::at(leaves, x, y) / 2.0
                                                   : *planes::at(open, x, y);
        });
    };
    ASSERT_TRUE(tracker.initialize(covered(0)));
    ASSERT_TRUE(object.initialize(
        SpriteScene::regionAt(centre(0), heading(0) * 180 / std::numbers::pi, size), 1));
    unsigned int longest = 0;
    for (int i = 1; i <= 75; ++i) {
        ASSERT_TRUE(tracker.track(object, covered(i), 1));
        longest = std::max(longest, object.getSearchingCount());
        EXPECT_EQ(object.getTrackConfidence() >= tracker.getConfidenceThreshold(),
                  object.getSearchingCount() == 0)
            << i;
        const double error = (object.getPosition() - centre(i)).getLength();
        EXPECT_TRUE(object.getSearchingCount() > 0 || error < 10) << i << ": " << error;
    }
    EXPECT_GT(longest, 5U);
    EXPECT_EQ(object.getSearchingCount(), 0U);
}

TEST_F(RigidTrackerTest, DoesNotTakeOncomingTrafficForACarThatStopsUnderATree) {
    const Rectangle tree(180, 120, Size(50, 50));
    const GreyFrame leaves("grass.png");
    const auto car = [](int frame) { return Vector(std::min(60 + 3 * frame, 205), 145); };
    const auto twin = [](int frame) { return Vector(430 - 3 * frame, 178); };
    const Image& ground = scene.ground();
    const auto drawn = [&](int frame) {
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            if (tree.contains(Point<int>(x, y))) return *planes::at(leaves, x, y) / 2.0;
            for (const Vector& centre : {car(frame), twin(frame)}) {
                const Vector offset = Vector(x + 0.5, y + 0.5) - centre;
                if (std::abs(offset.getX()) > 12 || std::abs(offset.getY()) > 5) continue;
                return std::abs(offset.getX()) < 4 ? 40 : 220;
            }
            return *planes::at(ground, x, y);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(48, 140, Size(24, 10)), 1));
    for (int i = 1; i <= 110; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        const double error = (object.getPosition() - car(i)).getLength();
        EXPECT_TRUE(object.getSearchingCount() > 0 || error < 10) << i << ": " << error;
    }
    EXPECT_GT(object.getSearchingCount(), 50U);
}

TEST_F(RigidTrackerTest, HoldsACarThatDrivesIntoTheShade) {
    const Image& ground = scene.ground();
    for (const double shade : {0.45, 0.6}) {
        const auto centre = [](int frame) { return Vector(80 + 4 * frame, 150); };
        const auto drawn = [&](int frame) {
            return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
                const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
                const bool isLorry =
                    std::abs(offset.getX()) < 40 && offset.getY() > 9 && offset.getY() < 30;
                const bool isCar = std::abs(offset.getX()) < 12 && std::abs(offset.getY()) < 6;
                const double light = x > 200 ? shade : 1;
                if (isLorry) return 70 * light;
                if (!isCar) return *planes::at(ground, x, y) * light;
                return (std::abs(offset.getX() - 5) < 2 ? 60 : 210) * light;
            });
        };
        ASSERT_TRUE(tracker.initialize(drawn(0)));
        ASSERT_TRUE(object.initialize(Rectangle(68, 144, Size(24, 12)), 1));
        for (int i = 1; i <= 60; ++i) {
            ASSERT_TRUE(tracker.track(object, drawn(i), 1));
            const double error = (object.getPosition() - centre(i)).getLength();
            EXPECT_TRUE(object.getSearchingCount() > 0 || error < 3) << i << ": " << error;
        }
        EXPECT_EQ(object.getSearchingCount(), 0U) << shade;
    }
}

TEST_F(RigidTrackerTest, HoldsATrainWhileTheEdgeOfAShadePassesAlongIt) {
    std::mt19937 random;
    std::uniform_real_distribution<double> brightness(90, 150);
    std::vector<double> ground(3000);
    for (double& patch : ground) patch = brightness(random);
    struct Case {
        double speed, train;
        bool isLeaving;
    };
    for (const auto& [speed, train, isLeaving] :
         {Case{2, 60, false}, Case{2, 60, true}, Case{2, 200, false}, Case{2, 200, true},
          Case{0.7, 200, false}, Case{0.7, 200, true}}) {
        const auto centre = [&](int frame) { return Vector(80 + speed * frame, 60); };
        const auto drawn = [&](int frame) {
            return GreyFrame(Size(400, 120), [&](int x, int y) -> double {
                const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
                const bool isTrain = std::abs(offset.getX()) < 38 && std::abs(offset.getY()) < 6;
                const double colour = isTrain ? train : ground[y / 4 * 100 + x / 4];
                return (x + y / 2 > 170) != isLeaving ? 0.55 * colour : colour;
            });
        };
        ASSERT_TRUE(tracker.initialize(drawn(0)));
        ASSERT_TRUE(object.initialize(Rectangle(42, 54, Size(76, 12)), 1));
        for (int i = 1; i <= 180 / speed; ++i) {
            ASSERT_TRUE(tracker.track(object, drawn(i), 1));
            ASSERT_LT((object.getPosition() - centre(i)).getLength(), 3)
                << train << " by " << speed << " in " << i;
            ASSERT_EQ(object.getSearchingCount(), 0U) << train << " by " << speed << " in " << i;
        }
    }
}

TEST_F(RigidTrackerTest, DoesNotTakeTheEdgeOfAShadeForTheLorryThatLeavesIt) {
    const GreyFrame town("aero1.jpg");
    const auto centre = [](int frame) { return Vector(120 + 5 * frame, 120); };
    const auto drawn = [&](int frame) {
        return GreyFrame(Size(400, 240), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
            const double along = std::abs(offset.getX());
            double colour = 160 + 0.05 * *planes::at(town, x, y);
            // All but its roof looks like the road.
            if (along < 36 && std::abs(offset.getY()) < 14) colour = along < 12 ? 130 : 168;
            return x + y / 2 < 195 ? 0.4 * colour : colour;
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(centre(0), 0, Size(72, 28)), 1));
    for (int i = 1; i <= 40; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        const double error = (object.getPosition() - centre(i)).getLength();
        ASSERT_TRUE(error < 28 || object.getSearchingCount() > 0) << error << " in " << i;
    }
}

TEST_F(RigidTrackerTest, HoldsALorryThatStoodAcrossTheEdgeOfAShade) {
    const GreyFrame town("aero1.jpg");
    // It creeps, and then speeds up.
    const auto centre = [](int frame) {
        return Vector(120 + 0.3 * frame + 0.04 * std::pow(std::max(0, frame - 20), 2), 120);
    };
    const auto colour = [&](int frame, int x, int y) {
        const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
        if (std::abs(offset.getX()) > 38.5 || std::abs(offset.getY()) > 14.5) {
            return 110 + 0.2 * *planes::at(town, x, y);
        }
        return offset.getX() > 30 && offset.getX() < 34 ? 15.0 : 60.0;
    };
    for (const int edge : {100, 125}) {
        const auto drawn = [&](int frame) {
            return GreyFrame(Size(400, 240), [&](int x, int y) -> double {
                return colour(frame, x, y) * (x + (y - 120) / 3 < edge ? 0.3 : 1);
            });
        };
        ASSERT_TRUE(tracker.initialize(drawn(0)));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(centre(0), 0, Size(77, 29)), 1));
        for (int i = 1; i <= 80; ++i) {
            ASSERT_TRUE(tracker.track(object, drawn(i), 1));
            const double error = (object.getPosition() - centre(i)).getLength();
            ASSERT_LT(error, 14) << "edge at " << edge << " in " << i;
            ASSERT_EQ(object.getSearchingCount(), 0U) << "edge at " << edge << " in " << i;
        }
    }
}

TEST_F(RigidTrackerTest, DoesNotTakeItsNeighbourForABlackCarInDeepShade) {
    const Image& ground = scene.ground();
    const auto centre = [](int frame) { return Vector(100 + 3 * frame, 150); };
    const auto drawn = [&](int frame) {
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
            const double across = offset.getY();
            if (std::abs(offset.getX()) < 14 && std::abs(across) < 7) return 15;
            if (std::abs(offset.getX()) < 14 && across > 9 && across < 23) return 80;
            return x > 200 && x < 260 ? 15 : 100 + *planes::at(ground, x, y) / 2;
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(86, 143, Size(28, 14)), 1));
    for (int i = 1; i <= 70; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        const double error = (object.getPosition() - centre(i)).getLength();
        EXPECT_TRUE(object.getSearchingCount() > 0 || error < 10) << i << ": " << error;
    }
    EXPECT_EQ(object.getSearchingCount(), 0U);
}

TEST_F(RigidTrackerTest, FindsACarAgainBetweenTwoOthers) {
    const auto centre = [](int frame) { return Vector(60 + 5 * frame, 150); };
    const Image& ground = scene.ground();
    const auto drawn = [&](int frame) {
        const bool isHidden = frame == 20 || frame == 21;
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame);
            const double aside = std::abs(offset.getY());
            if (std::abs(offset.getX()) < 14 && aside > 7 && aside < 19) return 20;
            const bool isCar = std::abs(offset.getX()) < 12 && aside < 6;
            if (!isCar || isHidden) return *planes::at(ground, x, y);
            return std::abs(offset.getX() - 5) < 2 ? 60 : 210;
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(48, 144, Size(24, 12)), 1));
    for (int i = 1; i <= 30; ++i) ASSERT_TRUE(tracker.track(object, drawn(i), 1));
    EXPECT_EQ(object.getSearchingCount(), 0U);
    EXPECT_LT((object.getPosition() - centre(30)).getLength(), 2);
}

TEST_F(RigidTrackerTest, LeavesNoCarToTheLorryThatDrivesOverIt) {
    const auto carAt = [](int frame) { return Vector(60 + 1.2 * frame, 100); };
    const auto lorryAt = [](int frame) { return Vector(122, 167.5 - 1.5 * frame); };
    const Image& ground = scene.ground();
    const auto drawn = [&](int frame) {
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            const Vector onCar = Vector(x + 0.5, y + 0.5) - carAt(frame);
            const Vector onLorry = Vector(x + 0.5, y + 0.5) - lorryAt(frame);
            if (std::abs(onLorry.getX()) < 16 && std::abs(onLorry.getY()) < 36) {
                return onLorry.getY() < 0 ? 175 : 215;
            }
            const bool isCar = std::abs(onCar.getX()) < 14 && std::abs(onCar.getY()) < 6;
            if (!isCar) return *planes::at(ground, x, y);
            return std::abs(std::abs(onCar.getX()) - 7) < 2 ? 40 : 210;
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    // Whoever follows a car twice follows both.
    Rigid2DObject again, lorry;
    ASSERT_TRUE(object.initialize(Rectangle(46, 94, Size(28, 12)), 1));
    ASSERT_TRUE(again.initialize(Rectangle(45, 93, Size(30, 14)), 2));
    ASSERT_TRUE(lorry.initialize(Rectangle(106, 132, Size(32, 72)), 3));
    for (int i = 1; i <= 85; ++i) {
        ASSERT_TRUE(tracker.track({&object, &again, &lorry}, drawn(i), 1.0));
        for (const Rigid2DObject* car : {&object, &again}) {
            if (car->getSearchingCount() > 0 && i > 25 && i < 85) continue;
            EXPECT_EQ(car->getSearchingCount(), 0U) << car->getID() << " in " << i;
            EXPECT_LT((car->getPosition() - carAt(i)).getLength(), 3)
                << car->getID() << " in " << i;
        }
    }
    EXPECT_LT((lorry.getPosition() - lorryAt(85)).getLength(), 3);
}

TEST_F(RigidTrackerTest, LeavesNoCarToALorryThatCarriesAnother) {
    const auto carAt = [](int frame) { return Vector(60 + 1.2 * frame, 100); };
    const auto lorryAt = [](int frame) { return Vector(122, 167.5 - 1.5 * frame); };
    // Its details do not show in the smaller pictures that large objects are looked at in.
    static constexpr std::array columns = {50, 210, 210, 50, 210, 50, 50, 210, 50, 130};
    const auto car = [](const Vector& place) -> std::optional<double> {
        if (std::abs(place.getX()) >= 10 || std::abs(place.getY()) >= 5) return std::nullopt;
        return columns[static_cast<std::size_t>(place.getX() + 10) / 2];
    };
    const Image& ground = scene.ground();
    const auto drawn = [&](int frame) {
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            const Vector place(x + 0.5, y + 0.5);
            const Vector onLorry = place - lorryAt(frame);
            if (std::abs(onLorry.getX()) < 16 && std::abs(onLorry.getY()) < 36) {
                return car(onLorry).value_or(onLorry.getY() < 0 ? 175 : 215);
            }
            return car(place - carAt(frame)).value_or(*planes::at(ground, x, y));
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    Rigid2DObject lorry;
    ASSERT_TRUE(object.initialize(Rectangle(50, 95, Size(20, 10)), 1));
    ASSERT_TRUE(lorry.initialize(Rectangle(106, 132, Size(32, 72)), 2));
    for (int i = 1; i <= 85; ++i) {
        ASSERT_TRUE(tracker.track({&object, &lorry}, drawn(i), 1.0));
        const double error = (object.getPosition() - carAt(i)).getLength();
        EXPECT_TRUE(error < 10 || object.getSearchingCount() > 0) << error << " in " << i;
    }
    EXPECT_LT((lorry.getPosition() - lorryAt(85)).getLength(), 3);
}

TEST_F(RigidTrackerTest, TellsADarkCabFromAShadeOnceTheLorryHasMoved) {
    const GreyFrame town("aero1.jpg");
    const auto lorryAt = [](int frame) { return Vector(260 - 1.5 * frame, 120); };
    const auto carAt = [](int frame) { return Vector(168, 224 - 2.4 * frame); };
    const auto drawn = [&](int frame) {
        return GreyFrame(Size(400, 240), [&](int x, int y) -> double {
            const Vector place(x + 0.5, y + 0.5);
            const Vector onLorry = place - lorryAt(frame);
            if (std::abs(onLorry.getX()) < 36 && std::abs(onLorry.getY()) < 14) {
                if (onLorry.getX() > -12) return 200;
                return std::abs(onLorry.getX() + 28) < 2 ? 20 : 60;
            }
            const Vector onCar = place - carAt(frame);
            if (std::abs(onCar.getX()) < 6 && std::abs(onCar.getY()) < 10) {
                return std::abs(onCar.getY() + 3) < 2 ? 20 : 60;
            }
            // The lorry starts with its cab on a dark strip.
            return (x >= 200 && x < 248 ? 40 : 150) + 0.1 * *planes::at(town, x, y);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    Rigid2DObject lorry;
    ASSERT_TRUE(object.initialize(Rectangle(162, 214, Size(12, 20)), 1));
    ASSERT_TRUE(lorry.initialize(Rectangle(224, 106, Size(72, 28)), 2));
    for (int i = 1; i <= 80; ++i) {
        ASSERT_TRUE(tracker.track({&object, &lorry}, drawn(i), 1.0));
        const double error = (object.getPosition() - carAt(i)).getLength();
        EXPECT_TRUE(error < 10 || object.getSearchingCount() > 0) << error << " in " << i;
        EXPECT_LT((lorry.getPosition() - lorryAt(i)).getLength(), 3) << i;
    }
}

TEST_F(RigidTrackerTest, FollowsACarInADenseRowAsIfAlone) {
    const Vector ahead(std::cos(0.6), std::sin(0.6));
    const Vector aside(-ahead.getY(), ahead.getX());
    const auto carAt = [&](int car, int frame) {
        return Vector(70, 70) + ahead * (1.5 * frame + 6 * car) + aside * (13 * car);
    };
    const Image& ground = scene.ground();
    const auto drawn = [&](int frame) {
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            for (int car : {0, 1}) {
                const Vector onCar = Vector(x + 0.5, y + 0.5) - carAt(car, frame);
                if (std::abs(onCar.dot(ahead)) < 20 && std::abs(onCar.dot(aside)) < 6) {
                    return car == 0 ? 15 : 210;
                }
            }
            return *planes::at(ground, x, y);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    Rigid2DObject alone, next;
    ASSERT_TRUE(object.initialize(Rectangle(50, 53, Size(40, 34)), 1));
    ASSERT_TRUE(alone.initialize(Rectangle(50, 53, Size(40, 34)), 2));
    ASSERT_TRUE(next.initialize(Rectangle(48, 67, Size(40, 34)), 3));
    Rigid2DObjectTracker another;
    ASSERT_TRUE(another.initialize(drawn(0)));
    for (int i = 1; i <= 40; ++i) {
        ASSERT_TRUE(tracker.track({&object, &next}, drawn(i), 1.0));
        ASSERT_TRUE(another.track(alone, drawn(i), 1.0));
        EXPECT_LT((object.getPosition() - alone.getPosition()).getLength(), 0.01) << i;
    }
    EXPECT_LT((object.getPosition() - carAt(0, 40)).getLength(), 2);
}

TEST_F(RigidTrackerTest, DoesNotTakeAVanishedObjectForAStandingOne) {
    start({200, 150});
    for (int i = 0; i < 20; ++i) ASSERT_TRUE(tracker.track(object, scene.ground(), 1));
    EXPECT_GT(object.getSearchingCount(), 15U);
}

TEST_F(RigidTrackerTest, TakesNothingInAnotherSceneForTheObject) {
    const auto drawn = [](int frame, const Vector& centre) {
        const bool isCut = frame >= 10;
        return GreyFrame(Size(200, 150), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - centre;
            if (std::abs(offset.getX()) < 12 && std::abs(offset.getY()) < 6) return 30;
            return 120 + 60 * std::sin(x * (isCut ? 0.3 : 0.7)) * std::cos(y * (isCut ? 0.4 : 0.9));
        });
    };
    const Vector first(60, 70);
    ASSERT_TRUE(tracker.initialize(drawn(0, first)));
    ASSERT_TRUE(object.initialize(Rectangle(48, 64, Size(24, 12)), 1));
    for (int i = 1; i < 10; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i, first + Vector(i, 0)), 1));
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
    }
    ASSERT_TRUE(tracker.track(object, drawn(10, first + Vector(12, 5)), 1));
    EXPECT_GT(object.getSearchingCount(), 0U);
}

// The rest of the car looks like the ground.
TEST_F(RigidTrackerTest, DoesNotSwingAroundAHotEngine) {
    std::mt19937 random;
    std::normal_distribution<double> noise(0, 1.5);
    const auto centre = [](int frame) { return Vector(40 + 1.2 * frame, 40); };
    const auto drawn = [&](int frame) {
        return GreyFrame(Size(140, 80), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - centre(frame) - Vector(7, 0);
            const double ground = 80 + 12 * std::sin(x * 0.4) * std::cos(y * 0.3);
            return ground + 80 * std::exp(-offset.dot(offset) / 16) + noise(random);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(29, 35, Size(22, 10)), 1));
    for (int i = 1; i <= 40; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        ASSERT_LT((object.getPosition() - centre(i)).getLength(), 5) << i;
    }
}

TEST_F(RigidTrackerTest, CoastsOverAGapInAGrowingRegion) {
    const auto path = [](int frame) { return Vector(60 + 4 * frame, 150); };
    start(path(0));
    errorAt(path(1));
    EXPECT_EQ(object.getROI(), Rectangle(0, 0, Size(400, 300)));
    for (int i = 2; i < 10; ++i) errorAt(path(i));

    const test::GreyFrame cloud(Size(400, 300), [](int, int) { return 200; });
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(tracker.track(object, cloud, 1));
    EXPECT_EQ(object.getSearchingCount(), 3U);
    EXPECT_LT((object.getPosition() - path(12)).getLength(), 0.5);

    EXPECT_LT(errorAt(path(13) + Vector(5, 20)), 0.5);
    EXPECT_NEAR(object.getROI().getWidth(), 2.5 * (4 + 1.5 * SpriteScene::kSide), 1);
    EXPECT_EQ(object.getSearchingCount(), 0U);
}

TEST_F(RigidTrackerTest, CoastsWithTheGroundUnderAPanningCamera) {
    const auto pan = [](int frame) { return frame * frame / 2; };
    start({250, 150});
    for (int i = 1; i <= 10; ++i) {
        const Image& ground = scene.ground(100 + pan(i), 100);
        const Vector truth(250 - pan(i), 150);
        const bool isHidden = i > 3 && i < 8;
        ASSERT_TRUE(tracker.track(object, isHidden ? ground : scene.draw(truth), 1));
        EXPECT_EQ(object.getSearchingCount() > 0, isHidden) << i;
        EXPECT_LT((object.getPosition() - truth).getLength(), 2) << i;
    }
}

TEST_F(RigidTrackerTest, FollowsObjectsInCallsOfTheirOwnUnderAPanningCamera) {
    const auto pan = [](int frame) { return 4 * frame; };
    const Vector standing(300, 80);
    const auto moving = [&](int frame) { return Vector(250 - 2 * frame, 200); };
    const auto drawn = [&](int frame) -> const Image& {
        scene.ground(pan(frame), 100);
        scene.draw(standing - Vector(pan(frame), 0));
        return scene.draw(moving(frame));
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    Rigid2DObject seldom;
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(moving(0)), 1));
    ASSERT_TRUE(seldom.initialize(SpriteScene::regionAt(standing), 2));
    for (int i = 1; i <= 50; ++i) {
        const Image& frame = drawn(i);
        ASSERT_TRUE(tracker.track(object, frame, 1));
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
        ASSERT_LT((object.getPosition() - moving(i)).getLength(), 1) << i;
        if (i > 1 && i % 7 != 0) continue;
        ASSERT_TRUE(tracker.track(seldom, frame, 7));
        ASSERT_EQ(seldom.getSearchingCount(), 0U) << i;
        ASSERT_LT((seldom.getPosition() + Vector(pan(i), 0) - standing).getLength(), 1) << i;
    }
}

/// The grey level between the middles of the pixels around it.
double between(const Image& picture, const Vector& place) {
    const int left = std::floor(place.getX() - 0.5);
    const int top = std::floor(place.getY() - 0.5);
    const auto row = [&](int y) {
        return std::lerp(*planes::at(picture, left, y), *planes::at(picture, left + 1, y),
                         place.getX() - 0.5 - left);
    };
    return std::lerp(row(top), row(top + 1), place.getY() - 0.5 - top);
}

TEST_F(RigidTrackerTest, KnowsThePointThatACameraTurnsAbout) {
    const GreyFrame town("aero1.jpg");
    const Vector middle(180, 135);
    const auto drawn = [&](int frame) {
        const objects::Similarity toGround =
            objects::Similarity({300, 240}, 0.02 * frame).after(middle * -1);
        return GreyFrame(Size(360, 270), [&](int x, int y) {
            return between(town, toGround(Vector(x + 0.5, y + 0.5)));
        });
    };
    // Small errors that all point the same way add up.
    constexpr int kFrames = 10;
    Vector sum;
    for (int i = 0; i < kFrames; ++i) {
        sum = sum + groundMotion(drawn(i), drawn(i + 1))(middle) - middle;
    }
    EXPECT_LT(sum.getLength() / kFrames, 0.005);
}

TEST_F(RigidTrackerTest, StaysWithTheGroundThoughTheCamerasMotionIsALittleOff) {
    const GreyFrame town("aero1.jpg");
    const Size car(20, 10);
    const objects::Similarity step({0.3, 0.2}, 0.01);
    const objects::Similarity measured({0.32, 0.18}, 0.01);
    objects::Similarity camera;
    const auto drawn = [&] {
        const objects::Similarity toGround = camera.inverse();
        return coloured(GreyFrame(Size(240, 180), [&](int x, int y) {
            return between(town, toGround(Vector(x + 0.5, y + 0.5)) + Vector(200, 200));
        }));
    };
    const Vector start(120, 40);
    Vector place = start;
    Ground ground(drawn(), objects::Box(objects::centredOn(start, car)), 1);
    for (int i = 1; i <= 60; ++i) {
        camera = step.after(camera);
        const auto frame = drawn();
        place = ground.follow(*frame, measured)(place);
        ground.learn(frame, objects::Box(objects::centredOn(place, car)));
    }
    EXPECT_LT((place - camera(start)).getLength(), 0.5);
}

TEST_F(RigidTrackerTest, CoastsWithTheGroundUnderATurningAndZoomingCamera) {
    const GreyFrame town("aero1.jpg");
    const Vector middle(300, 240);
    const auto car = [&](int frame) { return middle + Vector(-70 + 2 * frame, 50); };
    const auto camera = [&](int frame) {
        return objects::Similarity({180, 135}, 0.035 * frame, std::pow(1.005, frame))
            .after(middle * -1);
    };
    const auto isHidden = [](int frame) { return frame >= 30 && frame < 45; };
    const auto drawn = [&](int frame) {
        const objects::Similarity toGround = camera(frame).inverse();
        return GreyFrame(Size(360, 270), [&](int x, int y) -> double {
            const Vector place = toGround(Vector(x + 0.5, y + 0.5));
            const Vector offset = place - car(frame);
            const double along = std::abs(offset.getX());
            if (!isHidden(frame) && along < 15 && std::abs(offset.getY()) < 7)
                return along > 6 && along < 9 ? 40 : 210;
            return between(town, place);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(camera(0)(car(0)), 0, Size(30, 14)), 1));
    for (int i = 1; i <= 70; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        EXPECT_TRUE(object.getSearchingCount() > 0 || !isHidden(i)) << i;
        EXPECT_LT((object.getPosition() - camera(i)(car(i))).getLength(), 3) << i;
    }
    EXPECT_EQ(object.getSearchingCount(), 0U);
}

TEST_F(RigidTrackerTest, KnowsAStandingCarInTheNoiseOfATurningCamera) {
    const GreyFrame town("aero1.jpg");
    const Vector car(230, 290);
    const auto camera = [](int frame) {
        return objects::Similarity({180, 135}, 0.02 * frame).after(Vector(-300, -240));
    };
    std::mt19937 random;
    std::normal_distribution noise(0.0, 7.0);
    const auto drawn = [&](int frame) {
        const objects::Similarity toGround = camera(frame).inverse();
        return GreyFrame(Size(360, 270), [&](int x, int y) -> double {
            const Vector place = toGround(Vector(x + 0.5, y + 0.5));
            const Vector offset = place - car;
            const double along = std::abs(offset.getX());
            const bool isCar = along < 10 && std::abs(offset.getY()) < 5;
            const double grey = !isCar ? between(town, place) : along > 3 && along < 6 ? 140 : 180;
            return std::clamp(grey + noise(random), 0.0, 255.0);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(camera(0)(car), 0, Size(20, 10)), 1));
    for (int i = 1; i <= 60; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        EXPECT_EQ(object.getSearchingCount(), 0U) << i;
        EXPECT_LT((object.getPosition() - camera(i)(car)).getLength(), 2) << i;
    }
}

/// Letters of a text that is burned into the video: white, with a black rim.
void burnIn(Image& frame, const Vector& start, int letters) {
    for (int letter = 0; letter < letters; ++letter) {
        for (int y = 0; y < 13; ++y) {
            for (int x = 0; x < 9; ++x) {
                const bool isStroke =
                    x > 1 && x < 7 && y > 1 && y < 11 && (x < 4 || (y + 3 * letter) % 8 < 2);
                *planes::at(frame, static_cast<int>(start.getX()) + 10 * letter + x,
                            static_cast<int>(start.getY()) + y) = isStroke ? 255 : 0;
            }
        }
    }
}

TEST_F(RigidTrackerTest, KnowsTheCamerasMotionBelowBurnedInText) {
    // The ground in thermal pictures is dull.
    for (const double contrast : {1.0, 0.1}) {
        const auto draw = [&](const Vector& corner, Image& frame) {
            const Image& ground = scene.ground(corner.getX(), corner.getY());
            GreyFrame(ground.getSize(), [&](int x, int y) {
                return std::lerp(90, *planes::at(ground, x, y), contrast);
            }).copy(frame);
            for (int row = 0; row < 6; ++row) {
                burnIn(frame, Vector(10 + 60 * (row % 2), 10 + 20 * row), 16);
            }
        };
        const Vector start(100, 100);
        Image before, now;
        draw(start, before);
        for (const Vector& way : {Vector(0, 0), Vector(2, 1), Vector(-3, 4)}) {
            draw(start - way, now);
            const objects::Similarity motion = groundMotion(before, now);
            for (const Vector& corner : {Vector(0, 0), Vector(400, 0), Vector(0, 300)}) {
                EXPECT_LT((motion(corner) - corner - way).getLength(), 0.2)
                    << way.getX() << " at " << contrast;
            }
        }
    }
}

TEST_F(RigidTrackerTest, KnowsThatTheCameraStandsStillAboveSlowTraffic) {
    const auto drawn = [&](double way) {
        const Image& ground = scene.ground();
        return GreyFrame(ground.getSize(), [&](int x, int y) {
            // A car in every fourth place.
            const double along = std::remainder(x - 20 - way, 80);
            const double across = std::remainder(y - 20, 80);
            return *planes::at(ground, x, y) / 2 +
                   120 * std::exp(-along * along / 50 - across * across / 20);
        });
    };
    const objects::Similarity motion = groundMotion(drawn(0), drawn(0.3));
    // Small errors would add up from frame to frame.
    for (const Vector& corner : {Vector(0, 0), Vector(400, 0), Vector(0, 300)}) {
        EXPECT_LT((motion(corner) - corner).getLength(), 0.002);
    }
}

TEST_F(RigidTrackerTest, TellsBurnedInTextFromGroundThatStaysOrGoesAlongItself) {
    struct Case {
        const char* name;
        std::function<double(int frame)> way;
        bool hasText, isHidden;
    };
    const Case cases[] = {
        {"swaying", [](int i) { return std::sin(i); }, true, false},
        {"creeping", [](int i) { return 0.1 * i; }, true, true},
        {"panning", [](int i) { return 2.0 * i; }, true, true},
        {"along a line", [](int i) { return 2.0 * i; }, false, false},
    };
    for (const Case& c : cases) {
        objects::BurnedInText text;
        for (int i = 0; i < 100; ++i) {
            GreyFrame grey(Size(400, 300), [](int, int y) { return y / 2 == 50 ? 200 : 100; });
            if (c.hasText) burnIn(grey, Vector(100, 200), 16);
            text = {text, grey, objects::Similarity(Vector(c.way(i) - c.way(i - 1), 0))};
        }
        const auto frame = std::make_shared<Image>();
        ASSERT_TRUE(frame->setParameters(Size(400, 300), Image::RGB24, Image::TOP_LEFT));
        EXPECT_EQ(text.cutFrom(frame, {}) != frame, c.isHidden) << c.name;
    }
}

TEST_F(RigidTrackerTest, TellsASmallCarThatTheCameraFollowsFromBurnedInText) {
    const Rectangle carAndShadow(500, 150, Size(12, 6)), car(500, 150, Size(12, 4));
    objects::BurnedInText text;
    for (int i = 0; i < 60; ++i) {
        const GreyFrame grey(Size(1000, 300), [&](int x, int y) {
            return carAndShadow.contains(Point<int>(x, y)) ? 200 : 100;
        });
        text = {text, grey, objects::Similarity(Vector(2, 0))};
    }
    const auto frame = std::make_shared<Image>();
    ASSERT_TRUE(frame->setParameters(Size(1000, 300), Image::RGB24, Image::TOP_LEFT));
    EXPECT_EQ(text.cutFrom(frame, {car}), frame);
    // It may be marked only after it was taken for text.
    const auto rest = text.cutFrom(frame, {});
    ASSERT_NE(rest, frame);
    objects::BurnedInText::restore(*rest, car);
    EXPECT_EQ(planes::at(*rest, 505, 151)[3], 255);
}

TEST_F(RigidTrackerTest, DoesNotTakeASignInTheVideoForACarThatPassesBelowIt) {
    const Rectangle sign(190, 146, Size(24, 9));
    const auto car = [](int frame) { return Vector(140 + 1.2 * frame, 150.5); };
    const auto drawn = [&](int frame) {
        const Image& ground = scene.ground(100 + 2 * frame, 100);
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            if (sign.contains(Point<int>(x, y))) return x % 8 < 2 ? 255 : 15;
            const Vector offset = Vector(x + 0.5, y + 0.5) - car(frame);
            const bool isCar = std::abs(offset.getX()) < 12 && std::abs(offset.getY()) < 4.5;
            return isCar ? 15 : 80 + *planes::at(ground, x, y) / 2;
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(car(0), 0, Size(24, 9)), 1));
    for (int i = 1; i <= 100; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        if (object.getSearchingCount() > 0) continue;
        EXPECT_LT((object.getPosition() - car(i)).getLength(), 9) << i;
    }
}

TEST_F(RigidTrackerTest, FollowsACarBelowTheReticleOfACameraThatGoesAlong) {
    const auto camera = [](int frame) { return Vector(20 + 1.5 * frame, 140); };
    const auto car = [](int frame) { return Vector(200 + 6 * std::sin(frame * 0.1 + 3), 148); };
    const auto drawn = [&](int frame) {
        const Image& ground = scene.ground(camera(frame).getX(), camera(frame).getY());
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            const int across = std::abs(x - 200), down = std::abs(y - 150);
            const bool isReticle =
                (across < 1 || down < 1) && across + down > 3 && across + down < 40;
            if (isReticle) return 255;
            const Vector offset = Vector(x + 0.5, y + 0.5) - car(frame);
            const bool isCar = std::abs(offset.getX()) < 12 && std::abs(offset.getY()) < 6;
            return isCar ? 130 + offset.getX() : 80 + *planes::at(ground, x, y) / 10;
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(car(0), 0, Size(24, 12)), 1));
    for (int i = 1; i <= 120; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        // Until the ground has moved on, the reticle may be a part of the car.
        if (i < 40) continue;
        EXPECT_EQ(object.getSearchingCount(), 0U) << i;
        EXPECT_LT((object.getPosition() - car(i)).getLength(), 3) << i;
    }
}

// Where it is now, the frame has shown the next one.
TEST_F(RigidTrackerTest, DoesNotTakeAParkedCarBelowAPanningCameraForASignInTheVideo) {
    constexpr double kPitch = 30;
    const auto pan = [](int frame) { return 0.9 * frame; };
    const auto drawn = [&](int frame) {
        // As if that find were half a pixel off.
        const double error = frame == 35 ? 0.6 : 0;
        return GreyFrame(Size(300, 100), [&](int x, int y) -> double {
            const double left = x + 0.5 - pan(frame);
            const double along = std::remainder(left - 100, kPitch) +
                                 (std::abs(left - 100) < kPitch / 2 ? error : 0);
            const double cover = std::clamp(12.5 - std::abs(along), 0.0, 1.0);
            const double ground = 100 + 12 * std::sin(left * 0.7) * std::cos(y * 0.9);
            const bool isRow = std::abs(y + 0.5 - 50) < 5 && left > 80 && left < 180;
            return isRow ? std::lerp(ground, along > 3 && along < 7 ? 60 : 200, cover) : ground;
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(88, 45, Size(24, 10)), 1));
    for (int i = 1; i <= 45; ++i) {
        ASSERT_TRUE(tracker.track(object, drawn(i), 1));
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
        ASSERT_LT((object.getPosition() - Vector(100 + pan(i), 50)).getLength(), 1.5) << i;
    }
}

TEST_F(RigidTrackerTest, DoubtsATwinThatWasThereBefore) {
    const Vector home(100, 150);
    const Vector twin(160, 150);
    scene.with(home);
    ASSERT_TRUE(tracker.initialize(scene.draw(twin, 3)));
    object.initialize(SpriteScene::regionAt(home), 1);
    scene.with(home + Vector(0, 70), 1);
    ASSERT_TRUE(tracker.track(object, scene.draw(twin, 3), 1));
    EXPECT_LT((object.getFBRejectPosition() - twin).getLength(), 1);
    EXPECT_LT((object.getPosition() - home - Vector(0, 70)).getLength(), 1);
}

TEST_F(RigidTrackerTest, TakesTheCamerasMotionFromTheCaller) {
    start({100, 150});
    for (int i = 1; i < 4; ++i) errorAt({100.0 + i, 150});
    object.correctPosition({90, -40});
    EXPECT_LT(errorAt({194, 110}), 0.5);
    EXPECT_LT((object.getMotionVector() - Vector(1, 0)).getLength(), 0.5);
}

TEST_F(RigidTrackerTest, HoldsACarOfWhichAThirdHasLeftTheFrame) {
    start({350, 150});
    for (int i = 1; i <= 50; ++i) EXPECT_LT(errorAt({350.0 + std::min(i, 42), 150}), 3) << i;
    EXPECT_EQ(object.getSearchingCount(), 0U);
}

TEST_F(RigidTrackerTest, FollowsACarThatDrivesIntoThePictureFromTheFirstBoxOn) {
    const double edge = SpriteScene::kSide / 2.0;
    start({edge - 4, 150});
    ASSERT_LT(object.getRegion().getX(), 0);
    for (int i = 1; i <= 20; ++i) EXPECT_LT(errorAt({edge - 4 + 2 * i, 150}), 1) << i;
    EXPECT_EQ(object.getSearchingCount(), 0U);
}

TEST_F(RigidTrackerTest, DoesNotSlideBackIntoThePictureOffALorryThatLeavesIt) {
    std::mt19937 random;
    std::uniform_real_distribution<double> brightness(140, 170);
    std::vector<double> gravel(100 * 75);
    for (double& stone : gravel) stone = brightness(random);
    for (const double speed : {1.0, 4.0}) {
        const Vector ahead(std::cos(0.35), std::sin(0.35));
        const Vector aside(-ahead.getY(), ahead.getX());
        const auto isIn = [&](const Vector& offset) {
            return std::abs(offset.dot(ahead)) < 45 && std::abs(offset.dot(aside)) < 15;
        };
        const auto drawn = [&](const Vector& centre) {
            return GreyFrame(Size(400, 300), [&](int x, int y) -> double {
                const Vector offset = Vector(x + 0.5, y + 0.5) - centre;
                if (isIn(offset)) return offset.dot(ahead) > 28 ? 60 : 200;
                const double ground = gravel[y / 4 * 100 + x / 4];
                return isIn(offset + Vector(12, 14)) ? ground / 2 : ground;  // its shadow
            });
        };
        const Vector home(250, 150);
        ASSERT_TRUE(tracker.initialize(drawn(home)));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(home, 20, Size(90, 30)), 1));
        for (int i = 1; i * speed < 230; ++i) {
            const Vector truth = home + ahead * (speed * i);
            ASSERT_TRUE(tracker.track(object, drawn(truth), 1));
            if (object.getSearchingCount() > 0) continue;
            EXPECT_LT((object.getPosition() - truth).getLength(), 15) << speed << " in " << i;
        }
    }
}

TEST_F(RigidTrackerTest, DoesNotSlideBelowTextOffALorryThatLeavesThePicture) {
    const auto lorry = [](int frame) { return Vector(200, 150 + 2 * frame); };
    Image picture;
    const auto draw = [&](int frame) {
        const Image& ground = scene.ground(20 + 2 * frame, 100);
        GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - lorry(frame);
            const bool isLorry = std::abs(offset.getX()) < 9 && std::abs(offset.getY()) < 25;
            if (!isLorry) return 40 + *planes::at(ground, x, y) / 3;
            return std::abs(offset.getY() + 17) < 1 ? 60 : 150;
        }).copy(picture);
        for (const int row : {240, 262}) burnIn(picture, Vector(120, row), 16);
    };
    draw(0);
    ASSERT_TRUE(tracker.initialize(picture));
    ASSERT_TRUE(object.initialize(SpriteScene::regionAt(lorry(0), 0, Size(18, 50)), 1));
    for (int i = 1; i <= 90; ++i) {
        draw(i);
        ASSERT_TRUE(tracker.track(object, picture, 1));
        if (object.getSearchingCount() > 0) continue;
        EXPECT_LT((object.getPosition() - lorry(i)).getLength(), 9) << i;
    }
}

TEST_F(RigidTrackerTest, DoesNotChooseAmongTwinsForACarThatWasHiddenForLong) {
    const Rectangle tree(150, 100, Size(90, 100));
    const GreyFrame leaves("grass.png");
    const Image& ground = scene.ground();
    const auto drawn = [&](int frame) {
        const Vector twins[] = {
            {60.0 + 3 * frame, 150}, {30.0 + 3 * frame, 215}, {30.0 + 3 * frame, 240}};
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            if (tree.contains(Point<int>(x, y))) return *planes::at(leaves, x, y) / 2.0;
            for (const Vector& centre : twins) {
                // The first stops below the tree.
                const Vector offset = Vector(x + 0.5, y + 0.5) - centre;
                if (&centre == twins && frame > 45) continue;
                if (std::abs(offset.getX()) > 12 || std::abs(offset.getY()) > 5) continue;
                return std::abs(offset.getX()) < 4 ? 40 : 220;
            }
            return *planes::at(ground, x, y);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(48, 145, Size(24, 10)), 1));
    for (int i = 1; i <= 110; ++i) ASSERT_TRUE(tracker.track(object, drawn(i), 1));
    EXPECT_GT(object.getSearchingCount(), 60U);
}

TEST_F(RigidTrackerTest, DoesNotTakeATwinFarFromItsWayForACarThatWasLostForLong) {
    const Image& ground = scene.ground();
    const auto drawn = [&](int frame) {
        const bool isHidden = frame > 15 && frame < 60;
        const Vector car(40.0 + 3 * frame, frame < 60 ? 100 : 150);
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            const Vector offset = Vector(x + 0.5, y + 0.5) - car;
            const bool isCar = std::abs(offset.getX()) < 12 && std::abs(offset.getY()) < 5;
            if (isHidden || !isCar) return *planes::at(ground, x, y);
            return std::abs(offset.getX()) < 4 ? 40 : 220;
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    ASSERT_TRUE(object.initialize(Rectangle(28, 95, Size(24, 10)), 1));
    for (int i = 1; i <= 80; ++i) ASSERT_TRUE(tracker.track(object, drawn(i), 1));
    EXPECT_GT(object.getSearchingCount(), 60U);
}

TEST_F(RigidTrackerTest, DoesNotTakeTheCarBehindForOneThatVanishes) {
    const Image& ground = scene.ground();
    const auto behindAt = [](int frame) { return Vector(50 + 2 * frame, 150); };
    const auto drawn = [&](int frame) {
        std::vector<Vector> cars{behindAt(frame)};
        if (frame <= 20) cars.push_back(behindAt(frame) + Vector(27, 0));
        return GreyFrame(ground.getSize(), [&](int x, int y) -> double {
            for (const Vector& car : cars) {
                const Vector offset = Vector(x + 0.5, y + 0.5) - car;
                if (std::abs(offset.getX()) > 12 || std::abs(offset.getY()) > 5) continue;
                return std::abs(offset.getX()) < 4 ? 40 : 220;
            }
            return *planes::at(ground, x, y);
        });
    };
    ASSERT_TRUE(tracker.initialize(drawn(0)));
    Rigid2DObject behind;
    ASSERT_TRUE(object.initialize(Rectangle(65, 145, Size(24, 10)), 1));
    ASSERT_TRUE(behind.initialize(Rectangle(38, 145, Size(24, 10)), 2));
    for (int i = 1; i <= 60; ++i) {
        ASSERT_TRUE(tracker.track({&object, &behind}, drawn(i), 1.0));
        if (i <= 20) continue;
        EXPECT_GT(object.getSearchingCount(), 0U) << i;
        EXPECT_EQ(behind.getSearchingCount(), 0U) << i;
        EXPECT_LT((behind.getPosition() - behindAt(i)).getLength(), 3) << i;
    }
}

TEST_F(RigidTrackerTest, CoastsOutOfTheFrame) {
    start({330, 150});
    for (int i = 1; i < 30; ++i) errorAt({330.0 + 6 * i, 150});
    EXPECT_GT(object.getSearchingCount(), 10U);
    EXPECT_GT(object.getPosition().getX(), 450);
}

TEST_F(RigidTrackerTest, AListStopsAtItsFirstFailure) {
    const Vector home(100, 150);
    EXPECT_FALSE(tracker.track(object, scene.with(home), 1));
    start(home);
    const Image& moved = scene.with({105, 150});
    Rigid2DObject unset;
    EXPECT_TRUE(tracker.track(object, moved, 0));
    EXPECT_FALSE(tracker.track({&object}, moved, {1, 1}));
    EXPECT_FALSE(tracker.track({&unset, &object}, moved, 1));
    Image small;
    ASSERT_TRUE(moved.scale(small, 0.5));
    EXPECT_FALSE(tracker.track(object, small, 1)) << "its places are others";
    EXPECT_EQ(object.getPosition(), home);
}

}  // namespace
}  // namespace quarnel::vision
