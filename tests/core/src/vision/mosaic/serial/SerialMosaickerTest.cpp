/*
 * Flies a simulated camera over photographs and checks what the mosaicker makes of frames whose
 * true motion is known. The fixture turns a frame number into a map to the photograph, and derives
 * from it the frame's pixels, its corners on the ground and the motion between two frames. Tests
 * initialize the mosaicker, add frames, then compare the returned step with that motion and the
 * canvas with the photograph. The step and the last fetched mosaic are members, so helpers read
 * what an earlier call left there. Random generators have fixed seeds, so that runs repeat.
 */
#include "quarnel/vision/SerialMosaicker.h"

#include <gtest/gtest.h>

#include <Eigen/LU>
#include <climits>
#include <cmath>
#include <random>

#include "quarnel/gis/GISUtilities.h"
#include "tests/support/frames/Frames.h"

namespace quarnel::vision {
namespace {

using enum SerialMosaicker::ResultEnum;
using gis::CameraMetadata;
using gis::GeoCoordinate;
using gis::GISUtilities;
using test::GreyFrame;

const Size kFrameSize(320, 240);
const Rectangle kFrame(0, 0, kFrameSize);
constexpr int kFrames = 20;
// The size of a pixel of the photograph, not of a frame, whose scale grows from 1 to 1.038 over
// the pan.
constexpr double kMetresPerPixel = 2;

/// A camera that pans across an aerial photograph, turning and zooming as it goes.
struct Pan : testing::Test {
    // Frame 0 has its corner at (25, 60) of the photograph, unturned and unscaled. Each further
    // frame adds 13.3 columns, 5.2 rows, 0.4 degrees and 0.2% in scale. The fractions make sure
    // that the true motion is not a whole number of pixels.
    static tnl_matrix_3x3 frameToPhoto(int index) {
        return test::similarity(0.4 * index, 1 + 0.002 * index, {160, 120},
                                {25 + 13.3 * index, 60 + 5.2 * index});
    }

    tic_grey_image frameOf(int index) const {
        // The warp wants the map from its source to its result, here from the photograph to the
        // frame, hence the inverse.
        return test::warped(photo, frameToPhoto(index).inverse(), 320, 240);
    }

    GreyFrame frame(int index) const {
        const tic_grey_image pixels = frameOf(index);
        return GreyFrame(kFrameSize, [&](int x, int y) { return pixels(x, y); });
    }

    /// The photograph lies north up, with its top-left corner at `origin`.
    CameraMetadata metadata(int index) const {
        // Rows of the photograph run south while the second ENU coordinate runs north, so y
        // changes its sign here and again in inPhoto().
        const auto ground = [&](double x, double y) {
            const tnl_vector_2 at = kMetresPerPixel * test::mapPoint(frameToPhoto(index), {x, y});
            return GISUtilities::convertENUtoLLA(origin, {at.x(), -at.y()});
        };
        CameraMetadata corners;
        corners.setImageUpperLeft(ground(0, 0));
        corners.setImageUpperRight(ground(320, 0));
        corners.setImageLowerRight(ground(320, 240));
        corners.setImageLowerLeft(ground(0, 240));
        return corners;
    }

    // Undoes the steps of metadata(): from the geographic corner to metres around the origin, then
    // to pixels of the photograph. It uses the current `origin`, so a test that moves the origin
    // moves the result too.
    tnl_vector_2 inPhoto(const CameraMetadata& corners,
                         bool (CameraMetadata::*get)(GeoCoordinate&) const) const {
        GeoCoordinate corner;
        (corners.*get)(corner);
        const Point<double> at = GISUtilities::convertLLAtoENU(origin, corner);
        return {at.getX() / kMetresPerPixel, -at.getY() / kMetresPerPixel};
    }

    /// Adds a frame that follows frame `index - 1`, and gives the error of its registration.
    template <class... More>
    double add(int index, const More&... more) {
        EXPECT_EQ(mosaicker.addImage(step, frame(index), more...), SUCCESS) << index;
        // The first frame has nothing to be registered to. An error of 0 leaves a maximum over the
        // frames as it is.
        if (index == 0) return 0;
        // The step leads from the new frame to the one before it, so the truth goes from the new
        // frame to the photograph and from there back into the older frame.
        const tnl_matrix_3x3 truth = frameToPhoto(index - 1).inverse() * frameToPhoto(index);
        return test::cornerError(step, test::toHomography(truth), kFrame);
    }

    // The correlation ignores differences of brightness and contrast, so the count of drawn pixels
    // is needed to tell a full mosaic from a scrap that happens to match.
    struct Likeness {
        double correlation;
        int drawn;  ///< Pixels.
    };

    // Compares the canvas with the photograph as the given map would show it. If nothing is drawn,
    // the correlation is 0 / 0, and NaN fails a check for being greater. The mosaic fetched here
    // stays in the member for later calls of colorAt().
    Likeness likeness(const tnl_matrix_3x3& canvasToPhoto) {
        EXPECT_EQ(mosaicker.getMosaic(mosaic), SUCCESS);
        const tic_grey_image expected =
            test::warped(photo, canvasToPhoto.inverse(), mosaic.getWidth(), mosaic.getHeight());
        // One matrix gathers the sums of squares and products, the plain sums in its last column
        // and the count in its corner.
        tnl_matrix_3x3 sums = tnl_matrix_3x3::Zero();
        for (int y = 0; y < expected.height(); ++y) {
            for (int x = 0; x < expected.width(); ++x) {
                const Color color = colorAt(x, y);
                const tnl_vector_3 values(color.getGreen(), expected(x, y), 1);
                // Pixels that are not fully opaque are left out of the sums and thus of the count.
                if (color.getAlpha() == 255) sums += values * values.transpose();
            }
        }
        // Takes the means out of the sums. For the pairs (1, 2) and (3, 6) the squares sum to 10
        // and 40, the products to 20, the values to 4 and 8. That leaves 10 - 16 / 2 = 2, 40 - 64
        // / 2 = 8 and 20 - 32 / 2 = 4, a correlation of 4 / sqrt(2 * 8) = 1.
        const tnl_matrix_3x3 centred = sums - sums.col(2) * sums.row(2) / sums(2, 2);
        return {centred(0, 1) / std::sqrt(centred(0, 0) * centred(1, 1)),
                static_cast<int>(sums(2, 2))};
    }

    /// For a canvas that shows frame `index` upright and unscaled, from `framesCorner` on.
    Likeness likenessAround(int index, const tnl_vector_2& framesCorner) {
        // Read from right to left: taking off the corner turns a canvas position into one of the
        // frame, which then goes to the photograph. With the corner at (340, 180), that canvas
        // pixel becomes (0, 0) of the frame.
        return likeness(frameToPhoto(index) *
                        test::translation(-framesCorner.x(), -framesCorner.y()));
    }

    /// Where the direct method's scrolling has taken the first frame's corner, by an exact match.
    tnl_vector_2 findFirstFrame() {
        mosaicker.getMosaic(mosaic);
        const GreyFrame first = frame(0);
        // The array has an order, which std::min needs to compare the pairs. Among equal
        // differences the smaller x wins, then the smaller y.
        std::pair<int, std::array<double, 2>> best{INT_MAX, {}};
        // The pan leads right and down, so the corner has moved up and left of where it began.
        const int left = (mosaic.getWidth() - 320) / 2, top = (mosaic.getHeight() - 240) / 2;
        // On a canvas of 1000 by 600 the corner began at (340, 180), so x runs from 190 to 340 and
        // y from 100 to 180. On one of 600 by 500 it began at (140, 130), and x starts at 0
        // instead of -10.
        for (int y = std::max(top - 80, 0); y <= top; ++y) {
            for (int x = std::max(left - 150, 0); x <= left; ++x) {
                int difference = 0;
                // Samples a grid of 5 by 5 pixels, 7 apart, from (120, 90) to (148, 118). They lie
                // up and left of the frame's centre at (160, 120), away from where the pan leads,
                // so that later frames, which take over the pixels nearer to their own centres,
                // leave them alone.
                for (int i = 0; i < 25; ++i) {
                    const int u = 120 + i % 5 * 7, v = 90 + i / 5 * 7;
                    const int grey = first.getBaseAddress()[v * first.getStride() + u];
                    difference += std::abs(colorAt(x + u, y + v).getGreen() - grey);
                }
                best = std::min(best, {difference, {1.0 * x, 1.0 * y}});
            }
        }
        return tnl_vector_2(best.second.data());
    }

    // Reads the copy in `mosaic`, which is as old as the last call of getMosaic().
    Color colorAt(int x, int y) const {
        unsigned char red = 0, green = 0, blue = 0, alpha = 0;
        mosaic.getRGBA(x, y, red, green, blue, alpha);
        return {red, green, blue, alpha};
    }

    // The two calls choose the method by their overload. An empty canvas size registers frames
    // without drawing them. A failed ASSERT leaves this function, not the test that called it.
    void initialize(bool features, const Size& canvas) {
        ASSERT_EQ(features ? mosaicker.initialize(canvas, false, 0.5, 1, 0.2)
                           : mosaicker.initialize(canvas, SerialMosaicker::AFFINE, 1, 0.2),
                  SUCCESS);
    }

    const tic_grey_image photo = test::greyPhotograph("aero1.jpg");
    GeoCoordinate origin{45, 7};
    SerialMosaicker mosaicker;
    // Filled by addImage() with the way from the newest frame back to the one it was registered
    // to.
    Homography step;
    Image mosaic;
};

TEST_F(Pan, BothMethodsRebuildThePhotograph) {
    for (const bool features : {true, false}) {
        const std::string method = features ? "features" : "direct";
        SCOPED_TRACE(method);
        initialize(features, {1000, 600});
        double worst = 0;
        for (int i = 0; i < kFrames; ++i) worst = std::max(worst, add(i));
        // With features the first frame stays in the middle of the canvas, at ((1000 - 320) / 2,
        // (600 - 240) / 2). The direct method scrolls, so the corner has to be searched for.
        const auto [correlation, drawn] =
            likenessAround(0, features ? tnl_vector_2(340, 180) : findFirstFrame());
        RecordProperty(method, std::to_string(worst) + " px, " + std::to_string(correlation));
        EXPECT_LT(worst, 1);
        EXPECT_GT(correlation, 0.9);
        EXPECT_GT(drawn, 2 * 320 * 240);
        // The pan leads right and down, so the lower left corner of the canvas stays background.
        EXPECT_EQ(colorAt(0, 599), SerialMosaicker::DEFAULT_BACKGROUND_COLOR);
    }
    std::list<Feature> previous, current;
    mosaicker.getFeatures(previous, current);
    // The loop ended with the direct method, which leaves no features to report.
    EXPECT_TRUE(previous.empty());
    EXPECT_TRUE(current.empty());
}

TEST_F(Pan, RejectsOtherGroundAfterACut) {
    initialize(true, {});
    for (int i = 0; i < 12; ++i) add(i);
    const tic_grey_image lawn = test::greyPhotograph("grass.png");
    // Which failure is reported does not matter here. The reference wrapper lets the image serve
    // as the function that gives the pixels, without a copy of it.
    EXPECT_NE(mosaicker.addImage(step, GreyFrame(kFrameSize, std::cref(lawn))), SUCCESS);
}

TEST_F(Pan, NoiseLeavesFramesInPlaceOrRejected) {
    // A tolerance of 0 turns the distortion check off, so a wrong registration has to be
    // recognized without it.
    ASSERT_EQ(mosaicker.initialize({}, false, 0.5, 1, /*distortionTolerance*/ 0), SUCCESS);
    std::mt19937 random(1);
    const auto noisy = [&](int index) {
        const GreyFrame clear = frame(index);
        return GreyFrame(kFrameSize, [&](int x, int y) {
            // The ground keeps 16 levels of grey, 0 to 15, under noise of 10 levels. The generator
            // is shared by the frames, so that their noise differs.
            return 60 + clear.getBaseAddress()[y * clear.getStride() + x] / 16 + random() % 10;
        });
    };
    ASSERT_EQ(mosaicker.addImage(step, noisy(0)), SUCCESS);
    for (int i = 1, last = 0; i < 6; ++i) {
        // A rejected frame does not become the reference. The next truth therefore starts from
        // `last`, the newest frame that was accepted.
        if (mosaicker.addImage(step, noisy(i)) != SUCCESS) continue;
        const tnl_matrix_3x3 truth = frameToPhoto(last).inverse() * frameToPhoto(i);
        EXPECT_LT(test::cornerError(step, test::toHomography(truth), kFrame), 2) << i;
        last = i;
    }
}

TEST_F(Pan, TheDullestGroundHasCornersEnough) {
    initialize(true, {});
    const auto dull = [&](int index) {
        const GreyFrame clear = frame(index);
        return GreyFrame(kFrameSize, [&](int x, int y) {
            // Leaves 26 levels of grey, 60 to 85, without noise. Here no frame may be rejected.
            return 60 + clear.getBaseAddress()[y * clear.getStride() + x] / 10;
        });
    };
    ASSERT_EQ(mosaicker.addImage(step, dull(0)), SUCCESS);
    for (int i = 1; i < kFrames; ++i) {
        ASSERT_EQ(mosaicker.addImage(step, dull(i)), SUCCESS);
        const tnl_matrix_3x3 truth = frameToPhoto(i - 1).inverse() * frameToPhoto(i);
        EXPECT_LT(test::cornerError(step, test::toHomography(truth), kFrame), 2);
    }
}

/// The others resemble each other, which shows how the camera moves.
TEST_F(Pan, GoesOnFromAFrameThatIsCodedUnlikeTheOthers) {
    for (const auto& [odd, oddNoise] : {std::pair(0, 24), {8, 70}}) {
        initialize(true, {});
        // Frame 0 is checked as well, against an identity. A step left from the round before would
        // spoil that.
        step.setToIdentity();
        std::mt19937 random(1);
        int last = 0, accepted = 0;
        for (int i = 0; i < kFrames; ++i) {
            const GreyFrame clear = frame(i);
            // One frame gets noise of 24 or 70 levels where the others get 8, over ground of 32
            // levels.
            const int noise = i == odd ? oddNoise : 8;
            const GreyFrame noisy(kFrameSize, [&](int x, int y) {
                const int grey = clear.getBaseAddress()[y * clear.getStride() + x];
                return 60 + grey / 8 + random() % noise;
            });
            if (mosaicker.addImage(step, noisy) != SUCCESS) continue;
            const tnl_matrix_3x3 truth = frameToPhoto(last).inverse() * frameToPhoto(i);
            EXPECT_LT(test::cornerError(step, test::toHomography(truth), kFrame), 2) << i;
            last = i;
            ++accepted;
        }
        // When the first frame is the odd one, more than 10 of the 20 must be accepted. When it is
        // frame 8, at least 19, so no more than that frame itself may be lost.
        EXPECT_GT(accepted, odd == 0 ? kFrames / 2 : kFrames - 2) << odd;
    }
}

/// A coder shifts whole pictures of dull ground. Over clear ground it is the camera that shakes,
/// also where its pictures are noisy.
TEST_F(Pan, TellsTheCamerasMotionFromShiftsOfWholePictures) {
    // Even frames sit 0.6 pixels to one side and odd ones 0.6 to the other, so successive frames
    // jerk by 1.2 on top of the pan.
    const auto shifted = [&](int index) {
        return tnl_matrix_3x3(frameToPhoto(index) *
                              test::translation(index % 2 == 0 ? 0.6 : -0.6, 0));
    };
    for (const bool dull : {true, false}) {
        initialize(true, {});
        std::mt19937 random(1);
        double sum = 0;
        for (int i = 0; i < kFrames; ++i) {
            const tic_grey_image clear = test::warped(photo, shifted(i).inverse(), 320, 240);
            const GreyFrame seen(kFrameSize, [&](int x, int y) {
                // Dull ground spans 32 levels and clear ground 224, both under noise of 8 levels.
                const int ground = dull ? 60 + clear(x, y) / 8 : 4 + clear(x, y) * 7 / 8;
                return ground + random() % 8;
            });
            ASSERT_EQ(mosaicker.addImage(step, seen), SUCCESS) << i;
            // The first ten frames go unmeasured, to give the mosaicker time to learn which kind
            // of shift it sees. The mean is over the ten after them.
            if (i < kFrames / 2) continue;
            // Over dull ground the jerk must not show in the step, over clear ground it must.
            // Taking the jerk for motion over dull ground would be wrong by about 1.2 pixels,
            // twice the limit.
            const tnl_matrix_3x3 truth = dull ? frameToPhoto(i - 1).inverse() * frameToPhoto(i)
                                              : shifted(i - 1).inverse() * shifted(i);
            sum += test::cornerError(step, test::toHomography(truth), kFrame);
        }
        RecordProperty(dull ? "dull" : "clear", std::to_string(sum / (kFrames / 2)));
        EXPECT_LT(sum / (kFrames / 2), dull ? 0.6 : 0.25) << dull;
    }
}

/// Noise leaves the same share of a frame's width uncertain, however wide it is.
TEST_F(Pan, KeepsNoisyFramesOfAnyWidth) {
    for (const int zoom : {1, 2, 4}) {
        initialize(true, {});
        const Size size(320 * zoom, 240 * zoom);
        std::mt19937 random(1);
        for (int i = 0; i < 6; ++i) {
            tic_grey_image seen = frameOf(i);
            for (int y = 0; y < 240; ++y) {
                // The noise goes in before the enlargement and grows with it, so its grains cover
                // 1, 2 or 4 pixels.
                for (int x = 0; x < 320; ++x) seen(x, y) = 60 + seen(x, y) / 3 + random() % 8;
            }
            // Scales around the outer corner of the first pixel, as pixel centres lie at whole
            // numbers. With a zoom of 2, pixel 0 goes to 0.5, the middle between the new pixels 0
            // and 1. Scaling around (0, 0) would shift the picture by half a pixel.
            const tnl_matrix_3x3 enlarge = test::similarity(0, zoom, {-0.5, -0.5});
            seen = test::warped(seen, enlarge, size.getWidth(), size.getHeight());
            ASSERT_EQ(
                mosaicker.addImage(step, GreyFrame(size, [&](int x, int y) { return seen(x, y); })),
                SUCCESS)
                << i << " of width " << size.getWidth();
            if (i == 0) continue;
            // The pan is known for small frames. So a point is first shrunk, then moved, then
            // enlarged again.
            const tnl_matrix_3x3 truth =
                enlarge * frameToPhoto(i - 1).inverse() * frameToPhoto(i) * enlarge.inverse();
            // The limit grows with the zoom, which keeps it at the same share of the width.
            EXPECT_LT(test::cornerError(step, test::toHomography(truth), {0, 0, size}), 2 * zoom);
        }
    }
}

/// Wide frames are placed on smaller copies, in which a border's pixels mix with the region's.
TEST_F(Pan, ABlackBorderOutsideTheRegionDoesNotHoldWideFrames) {
    initialize(true, {});
    // Leaves a border of 6 columns at the left, 14 at the right, 7 rows at the top and 13 at the
    // bottom.
    const Rectangle region(6, 7, Size(580, 420));
    for (int i = 0; i < 6; ++i) {
        const GreyFrame framed(Size(600, 440), [&](int x, int y) {
            // The ground moves by whole pixels, 3 and 2 a frame, so the truth is exact. The border
            // stands still, with a step of at least 100 grey levels to the ground. Held by it, a
            // frame would be about 3.6 pixels off.
            return region.contains(Point<int>(x, y)) ? 100 + photo(x + 3 * i, y + 2 * i) / 4 : 0;
        });
        ASSERT_EQ(mosaicker.addImage(step, framed, region), SUCCESS) << i;
        if (i == 0) continue;
        EXPECT_LT(test::cornerError(step, test::toHomography(test::translation(3, 2)), region), 0.5)
            << i;
    }
}

/// Scaled down to the width of the others, it would have no rows left.
TEST_F(Pan, StartsWithAStrip) {
    // At a width of 320, say, the 12 rows would come to 12 * 320 / 12000 = 0.32. The photograph
    // repeats after 500 columns.
    const GreyFrame strip(Size(12'000, 12), [&](int x, int y) { return photo(x % 500, y); });
    for (const bool features : {true, false}) {
        initialize(features, {});
        EXPECT_EQ(mosaicker.addImage(step, strip), SUCCESS) << features;
    }
}

/// A coder repeats the standing ground, so that only the traffic changes.
TEST_F(Pan, StandsStillOverARoad) {
    initialize(true, {});
    const tic_grey_image road = frameOf(0);
    for (int i = 0; i < kFrames; ++i) {
        const GreyFrame busy(kFrameSize, [&](int x, int y) {
            constexpr int kSpeeds[] = {0, 5, 0, -2, 0, 4};
            // Six lanes of 40 rows, in which the traffic repeats after 160 columns. The 320 keeps
            // the left side of % positive: the fastest lane takes off at most 5 * 19 = 95.
            const int lane = y / 40, along = (x + 320 - kSpeeds[lane] * i) % 160;
            // A car covers 30 of 40 rows and 60 of 160 columns. With three of the six lanes in
            // use, about 14% of the picture moves against the ground.
            const bool isCar = kSpeeds[lane] != 0 && y % 40 < 30 && along < 60;
            // A car's texture goes by the position within the car, so it travels along unchanged,
            // as if it were ground that moves.
            return isCar ? photo(300 + along, 200 + y) : road(x, y);
        });
        ASSERT_EQ(mosaicker.addImage(step, busy), SUCCESS) << i;
        // The camera stands still, so the truth is the identity. Following the traffic would show
        // as a drift.
        EXPECT_LT(test::cornerError(step, Homography(), kFrame), 1) << i;
    }
}

/// Strong compression mixes pictures of dull ground from the ones before and after, or lets the
/// ground stand still in them, until a key picture shows it in its place.
TEST(SerialMosaicker, FollowsDullGroundThroughStrongCompression) {
    constexpr int kCount = 40;
    const tic_grey_image ground = test::greyPhotograph("grass.png");
    const auto left = [](int index) { return 4 * index; };
    std::string video;
    for (int i = 0; i < kCount; ++i) {
        for (int y = 0; y < 240; ++y) {
            // Greys reach 143, which may turn negative as a char. The cast to unsigned char below
            // brings them back.
            for (int x = 0; x < 320; ++x) video += char(80 + ground(left(i) + x, i + y) / 4);
        }
    }
    // A high rate factor compresses strongly, and a key picture comes at least every 15 frames.
    video = test::compressed(video, 30, "-crf 36 -g 15");

    SerialMosaicker mosaicker;
    ASSERT_EQ(mosaicker.initialize({}, false, 0.5, 1, 0.2), SUCCESS);
    Homography step;
    int last = 0, accepted = 0;
    double worst = 0;
    for (int i = 0; i < kCount; ++i) {
        const GreyFrame frame(kFrameSize, [&](int x, int y) {
            // The frames follow one another without gaps, 320 * 240 bytes each. at() throws if the
            // decoded video is too short.
            return static_cast<unsigned char>(video.at((i * 240 + y) * 320 + x));
        });
        if (mosaicker.addImage(step, frame) != SUCCESS) continue;
        // After rejected frames the step spans several pictures: from frame 5 to frame 8 it is 12
        // columns and 3 rows.
        const tnl_matrix_3x3 truth = test::translation(left(i) - left(last), i - last);
        if (i > 0) {
            worst = std::max(worst, test::cornerError(step, test::toHomography(truth), kFrame));
        }
        last = i;
        ++accepted;
    }
    RecordProperty("worst", std::to_string(worst));
    EXPECT_LT(worst, 2);
    EXPECT_GT(accepted, kCount / 2);
    // Frame 36 or a later one must be accepted, which shows that the mosaicker does not lose its
    // way for good.
    EXPECT_GT(last, kCount - 5);
}

TEST_F(Pan, TheDirectMethodFindsLongJumpsInFramesOfAnySize) {
    for (const Size& size : {kFrameSize, Size(333, 251), Size(131, 99)}) {
        // Cuts at whole pixels, without interpolation, so that the jump is known exactly.
        const auto cut = [&](int left, int top) {
            return GreyFrame(size, [&](int x, int y) { return photo(left + x, top + y); });
        };
        // 45, 47 and 18 pixels for the three widths. It must be signed, as it is negated in the
        // jumps below.
        const int far = static_cast<int>(size.getWidth()) / 7;
        for (const auto& [right, down] : {std::pair(far, -far), {-far, 3}, {0, 0}}) {
            ASSERT_EQ(mosaicker.initialize({}, SerialMosaicker::TRANSLATION, 1, 0.2), SUCCESS);
            mosaicker.addImage(step, cut(150, 120));
            ASSERT_EQ(mosaicker.addImage(step, cut(150 + right, 120 + down)), SUCCESS);
            EXPECT_LT(std::hypot(step(0, 2) - right, step(1, 2) - down), 1) << right << ' ' << down;
        }
    }
}

TEST_F(Pan, RecentresOnTheFrameThatLeavesTheCanvasAndGoesOnDirectly) {
    initialize(true, {520, 440});
    int anchor = 0;
    // The horizontal shift stays 0 until the mosaic recentres, which ends the loop. The assertion
    // inside stops it if that does not happen within the pan.
    for (Homography toMosaic; toMosaic(0, 2) == 0; mosaicker.getMosaicHomography(toMosaic)) {
        ASSERT_LT(anchor, kFrames);
        add(anchor++);
    }
    // The counter stands one past the frame added last. Half of frame 7's width, turned and
    // scaled, is 168 pixels, and its centre has moved by 93.1, which gives 261 where the canvas
    // has 260. Frame 6 reaches 247 and still fits.
    EXPECT_EQ(--anchor, 7);
    // The corner of a centred frame, ((520 - 320) / 2, (440 - 240) / 2). More than 1.3 frames
    // drawn shows that the older part of the mosaic was carried over.
    const Likeness recentred = likenessAround(anchor, {100, 100});
    EXPECT_GT(recentred.correlation, 0.95);
    EXPECT_GT(recentred.drawn, 1.3 * 320 * 240);

    std::list<Feature> previous, current;
    mosaicker.getFeatures(previous, current);
    // Two separate assertions that stop the test, as back() below needs lists that are not empty.
    ASSERT_TRUE(current.size() > 50);
    ASSERT_EQ(current.size(), previous.size());
    // The two lists run in parallel: entries at the same place are one point on the ground, seen
    // in both frames. The step takes the current position close to the previous one.
    EXPECT_LT((step * current.back().getPosition() - previous.back().getPosition()).getLength(), 5);

    // The canvas centres on the first direct frame; the rest of the mosaic moves along with it.
    ASSERT_TRUE(mosaicker.switchToDirectMethod(SerialMosaicker::AFFINE));
    EXPECT_LT(add(anchor + 1), 1);
    Likeness best{};
    // Frame 8 is centred now, which puts the corner of frame 7 about 13.3 columns and 4.5 rows
    // before (100, 100), near (86.7, 95.5). The nine tries cover the whole pixels around that.
    for (int i = 0; i < 9; ++i) {
        const Likeness tried = likenessAround(anchor, {86 + i % 3, 95 + i / 3});
        if (tried.correlation > best.correlation) best = tried;
    }
    EXPECT_GT(best.correlation, 0.95);
    EXPECT_GT(best.drawn, 1.3 * 320 * 240);
}

TEST_F(Pan, MetadataLaysTheMosaicOnTheGroundAroundTheCurrentFrame) {
    // At this latitude 0.005 degrees are some 394 metres, or 197 pixels of the photograph. The
    // antimeridian thus runs through the very first frame, which covers the columns 25 to 345.
    origin = {45, 179.995};
    ASSERT_EQ(mosaicker.initialize({700, 600}, true, 0.5, 0.4, 0.2), SUCCESS);
    CameraMetadata canvas, box;
    Homography toFirst, toMosaic;
    for (int i = 0; i < kFrames; ++i) {
        add(i, metadata(i));
        // The ground position of the canvas is known from the fifth frame on, not from the first
        // metadata.
        EXPECT_EQ(mosaicker.getCanvasFourCorners(canvas), i >= 4);
        // Appends the step on the right, so the product takes the current frame back to the first
        // one.
        toFirst.compose(step);
    }
    ASSERT_TRUE(mosaicker.getMosaicHomography(toMosaic));
    const auto edge = toMosaic * toFirst * Point(320.0, 0.0) - toMosaic * toFirst * Point(0.0, 0.0);
    const tnl_matrix_3x3 truth = frameToPhoto(kFrames - 1);
    const tnl_vector_2 side = test::mapPoint(truth, {320, 0}) - test::mapPoint(truth, {0, 0});
    // The mosaic's homography gives metres on the ground, whatever the scale of the canvas. The
    // upper edge of the last frame must therefore come out at twice its length in the photograph,
    // in the same direction.
    EXPECT_LT((tnl_vector_2(edge.getX(), edge.getY()) - kMetresPerPixel * side).norm(), 2);

    const tnl_vector_2 first = inPhoto(canvas, &CameraMetadata::getImageUpperLeft);
    const tnl_vector_2 last = inPhoto(canvas, &CameraMetadata::getImageLowerRight);
    // 700 by 600 pixels at 0.4 per metre are 1750 by 1500 metres, or 875 by 750 pixels of the
    // photograph.
    EXPECT_LT((last - first - tnl_vector_2(875, 750)).norm(), 0.5);
    EXPECT_LT(((first + last) / 2 - test::mapPoint(frameToPhoto(kFrames - 1), {160, 120})).norm(),
              1);
    // A pixel of the canvas covers 1 / 0.4 = 2.5 metres, which are 1.25 pixels of the photograph.
    EXPECT_GT(likeness(test::similarity(0, 1.25, {0, 0}, first)).correlation, 0.95);

    // The box spans the antimeridian, not the rest of the world.
    ASSERT_TRUE(mosaicker.getBoundingBox(box));
    EXPECT_LT((inPhoto(box, &CameraMetadata::getImageUpperLeft) - tnl_vector_2(25, 60)).norm(), 1);
    // The last frame is turned by 7.6 degrees, so its upper right corner reaches farthest to the
    // right and its lower right one farthest down.
    const tnl_vector_2 far(test::mapPoint(frameToPhoto(kFrames - 1), {320, 0}).x(),
                           test::mapPoint(frameToPhoto(kFrames - 1), {320, 240}).y());
    EXPECT_LT((inPhoto(box, &CameraMetadata::getImageLowerRight) - far).norm(), 1);
}

/// The chain of frames bends with such a lens. After 40 of their widths, those behind have shrunk
/// to a point, or lie past infinity.
TEST_F(Pan, MetadataKeepsTheFramesOfARealLensOnTheGround) {
    const Size size(160, 120);
    // Continues the photograph beyond its borders by reflection, as the flight is much longer than
    // the photograph is wide. For a length of 4, the positions 3, 4 and 5 give 3, 3 and 2, and -1
    // gives 0. The second % brings negative positions into range.
    const auto mirrored = [](int at, int length) {
        const int folded = (at % (2 * length) + 2 * length) % (2 * length);
        return std::min(folded, 2 * length - 1 - folded);
    };
    const auto ground = [&](const tnl_vector_2& at) {
        const int x = std::floor(at.x()), y = std::floor(at.y());
        const auto pixel = [&](int column, int row) -> double {
            return photo(mirrored(column, photo.width()), mirrored(row, photo.height()));
        };
        return std::lerp(std::lerp(pixel(x, y), pixel(x + 1, y), at.x() - x),
                         std::lerp(pixel(x, y + 1), pixel(x + 1, y + 1), at.x() - x), at.y() - y);
    };
    for (const double distortion : {0.03, -0.03}) {
        ASSERT_EQ(mosaicker.initialize({400, 300}, true, 0.5, 0.5, 0.2), SUCCESS);
        ASSERT_TRUE(mosaicker.setMetadataRemapPeriod(1));
        CameraMetadata canvas;
        double worst = 0;
        for (int i = 0; i < 300; ++i) {
            const tnl_vector_2 centre(100 + 25 * i, 200 + 4 * i);
            const auto seen = [&](double x, double y) -> tnl_vector_2 {
                const tnl_vector_2 ray(x - 80, y - 60);
                // A corner of the frame is 100 pixels from its centre, where the squared distance
                // over 10,000 is 1. The lens moves it outwards or inwards by 3 pixels.
                return centre + (1 + distortion * ray.squaredNorm() / 10'000) * ray;
            };
            // Receivers may begin with a place far away, or name one for a moment, and metadata may
            // come seldom.
            const double ahead = i < 5 ? 1e6 : i == 100 ? 1000 : 0;
            const auto place = [&](double x, double y) {
                const tnl_vector_2 at = kMetresPerPixel * seen(x, y);
                return GISUtilities::convertENUtoLLA(origin, {at.x() + ahead, -at.y()});
            };
            CameraMetadata corners;
            // Frame 100 has to be named, as it is no multiple of 3. Other frames pass corners that
            // are not set.
            if (i < 5 || i % 3 == 0 || i == 100) {
                corners.setImageUpperLeft(place(0, 0));
                corners.setImageUpperRight(place(160, 0));
                corners.setImageLowerRight(place(160, 120));
                corners.setImageLowerLeft(place(0, 120));
            }
            const GreyFrame frame(size, [&](int x, int y) { return ground(seen(x, y)); });
            ASSERT_EQ(mosaicker.addImage(step, frame, corners), SUCCESS) << i;
            // Measures from frame 51 on, when the false start should be forgotten. The outlier at
            // frame 100 is not measured itself, but it must not show in frame 102.
            if (i < 50 || i % 3 != 0) continue;

            ASSERT_TRUE(mosaicker.getCanvasFourCorners(canvas));
            const tnl_vector_2 first = inPhoto(canvas, &CameraMetadata::getImageUpperLeft);
            const tnl_vector_2 last = inPhoto(canvas, &CameraMetadata::getImageLowerRight);
            worst = std::max(worst, ((first + last) / 2 - centre).norm());
        }
        EXPECT_LT(worst, 5) << distortion;
    }
}

TEST_F(Pan, WhatIsDrawnGoesAlongWithMetadataThatWanders) {
    ASSERT_EQ(mosaicker.initialize({400, 300}, true, 0.5, 0.4, 0.2), SUCCESS);
    for (int i = 0; i < 30; ++i) {
        add(0, metadata(0));
        // The metadata of the same picture moves 2 metres east and 1 north between frames.
        origin = GISUtilities::convertENUtoLLA(origin, {2, 1});
    }
    // Of a camera that stands still, only one frame is to be seen.
    EXPECT_NEAR(likeness(tnl_matrix_3x3::Identity()).drawn, 256 * 192, 3 * (256 + 192));
}

TEST_F(Pan, TheCanvasFollowsFramesWithoutMetadata) {
    ASSERT_EQ(mosaicker.initialize({520, 440}, true, 0.5, 1, 0.2), SUCCESS);
    for (int i = 0; i <= 7; ++i) add(i);
    // Metadata is turned on but none arrives, so the canvas recentres on frame 7 just as it does
    // without metadata.
    EXPECT_GT(likenessAround(7, {100, 100}).correlation, 0.95);

    // Over the ground, where the mosaic already lies there.
    ASSERT_EQ(mosaicker.initialize({400, 300}, true, 0.5, 0.4, 0.2), SUCCESS);
    for (int i = 0; i < kFrames; ++i) {
        if (i == 15) mosaicker.switchToDirectMethod(SerialMosaicker::AFFINE);
        // Five frames with corners are enough to lay the mosaic on the ground. From then on the
        // registration alone has to carry the position, also across the change of method at frame
        // 15.
        add(i, i < 5 ? metadata(i) : CameraMetadata());
    }
    CameraMetadata canvas;
    ASSERT_TRUE(mosaicker.getCanvasFourCorners(canvas));
    const tnl_vector_2 first = inPhoto(canvas, &CameraMetadata::getImageUpperLeft);
    const tnl_vector_2 last = inPhoto(canvas, &CameraMetadata::getImageLowerRight);
    const tnl_vector_2 latest = test::mapPoint(frameToPhoto(kFrames - 1), {160, 120});
    // The canvas spans 500 by 375 pixels of the photograph and the pan goes on for 200 columns
    // after the last metadata, so it must have moved to stay this close.
    EXPECT_LT(((first + last) / 2 - latest).norm(), 100);
    EXPECT_GT(likeness(test::similarity(0, 1.25, {0, 0}, first)).correlation, 0.95);
    mosaicker.reset();
    EXPECT_FALSE(mosaicker.getCanvasFourCorners(canvas));
}

TEST_F(Pan, RemapsOnlyWithAPeriodAndUsableCorners) {
    CameraMetadata point, incomplete = metadata(0), canvas;
    incomplete.clear(CameraMetadata::IMAGE_LOWER_LEFT);
    point.setImageUpperLeft(origin);
    point.setImageUpperRight(origin);
    point.setImageLowerLeft(origin);
    point.setImageLowerRight(origin);
    // Good corners with the remapping turned off, then a missing corner, then four corners in one
    // point, which span no area.
    for (const auto& [period, corners] : {std::pair(0, metadata(0)), {1, incomplete}, {1, point}}) {
        ASSERT_EQ(mosaicker.initialize({500, 400}, true, 0.5, 1, 0.2), SUCCESS);
        ASSERT_TRUE(mosaicker.setMetadataRemapPeriod(period));
        for (int i = 0; i < 3; ++i) add(i, corners);
        EXPECT_FALSE(mosaicker.getCanvasFourCorners(canvas));
        // The mosaic is the one without metadata, with the first frame in the middle of the canvas
        // at ((500 - 320) / 2, (400 - 240) / 2).
        EXPECT_GT(likenessAround(0, {90, 80}).correlation, 0.95);
    }
}

TEST_F(Pan, ARejectedFrameLosesNothing) {
    const GreyFrame blank(Size(200, 100), [](int, int) { return 90; }), other("box.png");
    // Frame 0 enlarged by 2%, which registers well but is to be refused for its distortion.
    const GreyFrame zoomed(frame(0), test::motionOf(frame(0), 0, 1.02, 0, 0));
    Mask small;
    small.setSize(10, 10);
    for (const bool features : {true, false}) {
        initialize(features, {600, 500});
        add(0);
        const auto rejection = features ? TOO_FEW_FEATURES : DIRECT_REGISTRATION_FAILURE_AFFINE;
        EXPECT_EQ(mosaicker.addImage(step, blank), rejection);
        EXPECT_NE(mosaicker.addImage(step, other), SUCCESS);
        EXPECT_EQ(mosaicker.addImage(step, Image()), PROCESSING_FAILURE);
        EXPECT_EQ(mosaicker.addImage(step, frame(1), kFrame, small), MASK_SIZE_MISMATCH);
        // Low enough for the zoom, which changes the area by some 4%, and high enough for frame 1,
        // which comes later and changes it by 0.4%.
        ASSERT_TRUE(mosaicker.setDistortionTolerance(0.02));
        EXPECT_NE(mosaicker.addImage(step, zoomed), SUCCESS);
        // The step is filled in even though the frame is refused. Division by the last element
        // removes the free scale of a homography.
        EXPECT_NEAR(step(0, 0) / step(2, 2), 1 / 1.02, 0.005) << "what was registered";

        // Another colour space and row order, which must not cost the canvas.
        Image colour, bottomUp;
        ASSERT_TRUE(frame(1).convert(colour, Image::RGB24));
        ASSERT_TRUE(colour.moveOrigin(bottomUp, Image::BOTTOM_LEFT));
        // Succeeds if the refused frames have not replaced frame 0 as the reference.
        EXPECT_EQ(mosaicker.addImage(step, bottomUp), SUCCESS);
        const Likeness both =
            likenessAround(0, features ? tnl_vector_2(140, 130) : findFirstFrame());
        EXPECT_GT(both.correlation, 0.95);
        // Frame 1 adds a strip at the right and one at the bottom, together less than 5000 pixels.
        // More than 2500 new ones show that both frames are on the same canvas.
        EXPECT_GT(both.drawn, 320 * 240 + 2500);
        EXPECT_EQ(mosaic.getSize(), Size(600, 500));
    }
}

TEST_F(Pan, DrawsNeitherMaskedPixelsNorThoseOutsideTheRegion) {
    const Rectangle caption(100, 100, Size(120, 24)), region(0, 0, Size(300, 240));
    Mask mask;
    mask.setSize(kFrameSize);
    // Hides 4 pixels more than the caption on each side, so that interpolation at its edges finds
    // ground.
    mask.clear({96, 96, Size(128, 32)});
    for (const bool features : {true, false}) {
        initialize(features, {600, 500});
        for (int i = 0; i < 8; ++i) {
            GreyFrame captioned = frame(i);
            captioned.clear(caption);
            captioned.clear({300, 0, Size(20, 240)});
            ASSERT_EQ(mosaicker.addImage(step, captioned, region, mask), SUCCESS);
        }
        ASSERT_EQ(mosaicker.getMosaic(mosaic), SUCCESS);
        int black = 0, drawn = 0;
        for (int i = 0; i < 600 * 500; ++i) {
            // Counts over the whole canvas, so the background must not be black either.
            black += colorAt(i % 600, i / 600).getGreen() < 5;
            drawn += colorAt(i % 600, i / 600).getAlpha() == 255;
        }
        EXPECT_EQ(black, 0);
        EXPECT_GT(drawn, 300 * 240);
    }
}

TEST_F(Pan, WhatAMaskHidesDoesNotHoldTheFrames) {
    const Rectangle seen(50, 40, Size(220, 160));
    Mask mask;
    mask.setSize(kFrameSize);
    // Hides the whole frame first, then opens the one rectangle.
    mask.clear();
    mask.set(std::vector{seen}, true);
    for (const bool features : {true, false}) {
        initialize(features, {600, 500});
        for (int i = 0; i < 8; ++i) {
            const GreyFrame ground = frame(i);
            const GreyFrame framed(kFrameSize, [&](int x, int y) {
                // The white surroundings are the same in each frame. If they took part in the
                // registration, they would pull the step towards a standstill, about 14 pixels
                // from the truth.
                return mask.getValue(x, y) ? ground.getBaseAddress()[y * ground.getStride() + x]
                                           : 255;
            });
            ASSERT_EQ(mosaicker.addImage(step, framed, kFrame, mask), SUCCESS) << i;
            if (i == 0) continue;
            const tnl_matrix_3x3 truth = frameToPhoto(i - 1).inverse() * frameToPhoto(i);
            // Measured at the corners of what is seen, since nothing beyond them bears on the
            // registration.
            EXPECT_LT(test::cornerError(step, test::toHomography(truth), seen), 1) << i;
        }
    }
}

TEST_F(Pan, DrawsEveryNthFrameOrNone) {
    initialize(true, {600, 500});
    ASSERT_TRUE(mosaicker.setRenderPeriod(3));
    std::vector<int> drawn;
    for (int i = 0; i < 4; ++i) {
        add(i);
        drawn.push_back(likenessAround(0, {140, 130}).drawn);
    }
    // Frame 0 lies upright at whole pixels, so its count is exact. Frames 1 and 2 leave the canvas
    // alone and frame 3 is drawn again.
    EXPECT_EQ(drawn[0], 320 * 240);
    EXPECT_EQ(drawn[2], drawn[0]);
    EXPECT_TRUE(drawn[3] > drawn[0]);

    ASSERT_TRUE(mosaicker.setRenderPeriod(0));
    // A period of 0 gives the canvas up. Registration goes on, but drawing comes back only with a
    // new initialize().
    EXPECT_FALSE(mosaicker.setRenderPeriod(1));
    EXPECT_LT(add(4), 1);
    EXPECT_EQ(mosaicker.getMosaic(mosaic), NOT_AVAILABLE);
    initialize(true, {600, 500});
    add(0);
    EXPECT_EQ(likenessAround(0, {140, 130}).drawn, 320 * 240);

    initialize(false, {});
    add(0);
    EXPECT_LT(add(1), 1);
    EXPECT_EQ(mosaicker.getMosaic(mosaic), NOT_AVAILABLE);
}

TEST_F(Pan, RefusesSettingsThatDoNotApply) {
    EXPECT_EQ(mosaicker.addImage(step, frame(0)), NOT_INITIALIZED);
    EXPECT_FALSE(mosaicker.setFeatureCount(9));
    EXPECT_FALSE(mosaicker.switchToDirectMethod({}));
    EXPECT_EQ(mosaicker.initialize({9, 9}, true, 1.1, 1, 0), INVALID_PARAMETER);
    EXPECT_EQ(mosaicker.initialize({9, 9}, SerialMosaicker::RIGID, -1, 0), INVALID_PARAMETER);
    // A width of 0 passes the check of the parameters and fails at the canvas. A size that is
    // empty altogether, as below, is accepted and means no canvas.
    EXPECT_EQ(mosaicker.initialize({0, 9}, true, 1, 1, 0), ALLOCATION_FAILURE);

    ASSERT_EQ(mosaicker.initialize({}, true, 0.5, 1, 0.2), SUCCESS);
    // From here on there are features but no canvas and no direct method. The threshold of -1 and
    // the motion model 3 are refused for their values.
    EXPECT_FALSE(mosaicker.setRecenteringTolerance(0.3));
    EXPECT_FALSE(mosaicker.setMotionModel({}));
    EXPECT_FALSE(mosaicker.setBackgroundColor({}));
    EXPECT_FALSE(mosaicker.setFeatureThreshold(-1));
    EXPECT_FALSE(mosaicker.switchToDirectMethod(static_cast<SerialMosaicker::MotionModelEnum>(3)));
    const GreyFrame other("graf1.png");
    add(0);
    // The same foreign picture fails in three ways, by the number of features asked for. The last
    // number exceeds the 76,800 pixels of frame 0.
    for (const auto& [count, result] : {std::pair(100, REGISTRATION_FAILURE_LOW_FEATURE_COUNT),
                                        {300, REGISTRATION_FAILURE},
                                        {100'000, TOO_FEW_FEATURES}}) {
        ASSERT_TRUE(mosaicker.setFeatureCount(count));
        EXPECT_EQ(mosaicker.addImage(step, other), result);
    }

    ASSERT_TRUE(mosaicker.switchToDirectMethod(SerialMosaicker::TRANSLATION));
    EXPECT_FALSE(mosaicker.useMetadata(true));
    EXPECT_FALSE(mosaicker.setMetadataRemapPeriod(2));
    EXPECT_FALSE(mosaicker.setFeatureCount(9));
    // Frame 0 is still the reference, as the foreign pictures were rejected, and it serves the
    // direct method as well.
    ASSERT_EQ(mosaicker.addImage(step, frame(1)), SUCCESS);
    // Exactly 0, although the frame is turned by 0.4 degrees: a pure translation has no such term.
    EXPECT_EQ(step(0, 1), 0);
}

}  // namespace
}  // namespace quarnel::vision
