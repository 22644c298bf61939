/*
 * Runs the planar and georegistered layout algorithms, and the fit of frames to their metadata
 * footprints, on synthetic flights whose true geometry is known. A test places frames on a common
 * plane, derives the registrations between them from those places, and spoils the registrations or
 * the metadata in one particular way. It then checks how far the result is from the truth, or
 * which frames it shows and in how many mosaics. Maps take frame pixels to the plane unless a test
 * says otherwise, and a pair maps its first frame into its second. Whoever changes the true places
 * must derive the pairs anew, or the two contradict each other.
 */
#include <Eigen/Geometry>
#include <Eigen/LU>
#include <map>
#include <random>
#include <set>

#include "core/src/vision/mosaic/video/layout/FootprintFit.h"
#include "core/src/vision/mosaic/video/layout/Straightening.h"
#include "core/src/vision/mosaic/video/layout/VLayout.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "tests/core/src/vision/mosaic/video/Fixtures.h"

namespace Tarrow {
namespace {

/// Exact registrations between neighbours, at the times `start`, `start` + 100 and so on.
void addChain(VTrackingData& pairs, const Homographies& placed, Ticks start) {
    for (std::size_t i = 1; i < placed.size(); ++i) {
        // The earlier map takes a point to the plane, and the inverse of the later one takes it
        // from there into the later frame. In a strip with steps of 60 this is a shift by -60:
        // what the first frame shows at x = 100, the next shows at 40.
        pairs.add(start + 100 * (i - 1), start + 100 * i, placed[i].inverse() * placed[i - 1]);
    }
}

Homographies strip(int count) {
    Homographies set;
    for (int i = 0; i < count; ++i) set.push_back(translation(60 * i, 0));
    return set;
}

const VLayout& layoutOf(const ILayoutAlgo& algorithm, int index) {
    // The cast is to a reference, so that a layout of another type throws instead of yielding a
    // null pointer.
    return dynamic_cast<const VLayout&>(*algorithm.getLayoutSet()->getLayout(index));
}

TEST(PlanarLayout, KeepsSegmentsApartAndSplitsAPanorama) {
    Homographies panorama;  // two thirds of a turn, which no one plane can show
    for (int i = 0; i < 28; ++i) {
        Homographies one{translation(0, 0)};
        ApplyVirtualRotation(0.15 * i, 0, scaleAndShift(600, 159, 119), one);
        // A homography means the same after multiplication by any number but zero, so flipping
        // every other sign changes no place. It shows whether the algorithm depends on the sign of
        // its input.
        panorama.push_back(i % 2 ? one[0] : -one[0]);
    }
    VTrackingData pairs;
    addChain(pairs, strip(5), 100);
    addChain(pairs, panorama, 1000);

    Recorder recorder;
    const Owned<ILayoutAlgoPlanar> algorithm(createLayoutAlgoPlanar());
    // The first two runs each lack one input, and the tracking data is asked for before the area.
    // Together with the good run they must log exactly the three lines below, in this order.
    EXPECT_EQ(recorder.run(*algorithm), EFailure);
    algorithm->setTrackingData(&pairs);
    EXPECT_EQ(recorder.run(*algorithm), EFailure);
    algorithm->setActiveArea(kArea);
    ASSERT_EQ(recorder.run(*algorithm), ESuccess);
    EXPECT_THAT(recorder.lines, ElementsAre("LayoutAlgoPlanar: ERROR: No tracking data",
                                            "LayoutAlgoPlanar: ERROR: No active area specified",
                                            HasSubstr("2 connected groups yielded")));

    int width = 0, height = 0;
    layoutOf(*algorithm, 0).getSize(width, height);
    // Five frames make four steps of 60, and the last frame adds its own width.
    EXPECT_NEAR(width, 4 * 60 + kRect.width(), 1);
    EXPECT_NEAR(height, kRect.height(), 1);

    Ticks next = 1000;
    ASSERT_GT(algorithm->getLayoutSet()->getCount(), 3);
    for (int i = 1; i < algorithm->getLayoutSet()->getCount(); ++i) {
        const VLayout& layout = layoutOf(*algorithm, i);
        EXPECT_LT(ScaleDistortionCost(0, 0, kRect.x1, kRect.y1, layout.GetHomographies()), 0.5);
        for (const Ticks time : layout.GetTimestamps()) {
            // Expects the next time and moves it on by 100 at once. The layouts after the first
            // must therefore carry on where the one before ended, without losing, repeating or
            // reordering a frame of the panorama.
            EXPECT_EQ(time, std::exchange(next, next + 100));
        }
    }
    EXPECT_EQ(next, 1000 + 100 * panorama.size());
}

// Through a lens with 1% of pincushion distortion, a straight flight seems to turn full circle, and
// comes round to its beginning. With barrel distortion, frames shrink to nothing.
TEST(PlanarLayout, ADriftingFlightLaysNoGroundOnTopOfOther) {
    constexpr int kFrames = 400;
    const Homography centre = translation(160, 120);
    for (const double drift : {4e-5, -4e-5}) {
        // The conjugation with the centre puts the drift into coordinates that start at the middle
        // of the frame. The third coordinate there is 1 + drift * x, so one side of the frame
        // shrinks a little with each step while the other grows, and 399 steps add up.
        const Homography step =
            centre * Homography{{1, 0, -60}, {0, 1, 0}, {drift, 0, 1}} * centre.inverse();
        VTrackingData pairs;
        for (int i = 1; i < kFrames; ++i) pairs.add(99 + i, 100 + i, step);
        for (int i = 0; i < 9; ++i) pairs.add(100 + i, 102 + i, step * step);  // Loops come last.
        const Owned<ILayoutAlgoPlanar> algorithm(createLayoutAlgoPlanar());
        algorithm->setTrackingData(&pairs);
        algorithm->setActiveArea(kArea);
        ASSERT_EQ(algorithm->run(), ESuccess);

        std::set<Ticks> shown;
        for (int i = 0; i < algorithm->getLayoutSet()->getCount(); ++i) {
            const std::vector<Ticks>& times = layoutOf(*algorithm, i).GetTimestamps();
            // Neighbours are one tick apart here, so a layout of n frames that spans n - 1 ticks
            // has no holes.
            EXPECT_EQ(times.back() - times.front(), times.size() - 1) << "not one stretch";
            shown.insert(times.begin(), times.end());
        }
        // The set counts distinct times, so this asks that no frame is lost, but lets one appear
        // in two layouts.
        EXPECT_EQ(shown.size(), kFrames);
        EXPECT_LT(algorithm->getLayoutSet()->getCount(), 40);
    }
}

// All frames look at one place, so that their directions say little of which belong together.
TEST(PlanarLayout, AnOrbitStaysInFewMosaics) {
    // Maps the ground to the image, the other way round from the maps that addChain takes. The
    // registration below is therefore the later map times the inverse of the earlier one. Sixteen
    // frames make a full turn, so the 32 frames go round twice, and the sine and cosine terms
    // shake the view by up to 9 pixels.
    const auto seenFrom = [](int frame) {
        const double angle = 2 * std::numbers::pi * frame / 16;
        Homography turn = Homography::Identity();
        turn.topLeftCorner<2, 2>() = Eigen::Rotation2Dd(angle).toRotationMatrix();
        // Naming the type evaluates the product here. A bare Eigen product would return an
        // expression that refers to `turn` and to temporaries, which end with the lambda.
        return Homography(
            translation(160 + 9 * std::sin(5 * frame), 120 + 9 * std::cos(3 * frame)) *
            scaleAndShift(320) * Homography{{1, 0, 0}, {0, 0.7, 0}, {0, 0.7, 1}} * turn);
    };
    VTrackingData pairs;
    for (int i = 1; i < 32; ++i) {
        pairs.add(99 + i, 100 + i, seenFrom(i) * seenFrom(i - 1).inverse());
    }
    const Owned<ILayoutAlgoPlanar> algorithm(createLayoutAlgoPlanar());
    algorithm->setTrackingData(&pairs);
    algorithm->setActiveArea(kArea);
    ASSERT_EQ(algorithm->run(), ESuccess);
    EXPECT_LE(algorithm->getLayoutSet()->getCount(), 5);
}

// The camera looks 40 degrees down on a street that it flies along six times, or 20 on the middle
// of an orbit.
TEST(PlanarLayout, ShowsObliqueFlightsWholeAndInFewMosaics) {
    for (const bool circles : {false, true}) {
        const int count = circles ? 24 : 121;
        const double down = circles ? 0.35 : 0.7, c = std::cos(down), s = std::sin(down);
        Homographies placed;
        for (int i = 0; i < count; ++i) {
            const double angle = circles ? 2 * std::numbers::pi * i / 16 : 0;
            // At a height of 1 the camera's axis meets the ground c / s ahead, so an orbiting
            // camera keeps its centre on one point. On the street, the remainder runs from -20 to
            // 20, and its absolute value goes up and down between 0 and 20: 121 frames make six
            // passes of 20 steps, each 4 heights long.
            const double ahead = circles ? c / s : -0.2 * std::abs(std::remainder(i, 40));
            Homography turn = Homography::Identity();
            turn.topLeftCorner<2, 2>() = Eigen::Rotation2Dd(angle).toRotationMatrix();
            // Read from the right: turn the ground, shift it, tilt it and scale it to pixels. For
            // the orbit, the middle of the ground comes to y = c / s, where -s * y + c = 0, which
            // is the centre of the image. The depth there is c * y + s = 1 / s.
            const Homography toImage = scaleAndShift(480, 160, 120) *
                                       Homography{{1, 0, 0}, {0, -s, c}, {0, c, s}} *
                                       translation(0, ahead) * turn;
            placed.push_back(toImage.inverse());
        }
        VTrackingData pairs;
        addChain(pairs, placed, 0);
        // On the street the passes repeat every 40 frames, so these two frames see the same place,
        // and the pairs tie the passes together. The orbit has 24 frames and gets none.
        for (int i = 40; i < count; i += 10) {
            pairs.add(100 * (i - 40), 100 * i, placed[i].inverse() * placed[i - 40]);
        }
        const Owned<ILayoutAlgoPlanar> algorithm(createLayoutAlgoPlanar());
        algorithm->setTrackingData(&pairs);
        algorithm->setActiveArea(kArea);
        ASSERT_EQ(algorithm->run(), ESuccess);

        const int layouts = algorithm->getLayoutSet()->getCount();
        EXPECT_LE(layouts, circles ? 9 : 5);
        int shown = 0;
        for (int i = 0; i < layouts; ++i) shown += layoutOf(*algorithm, i).getFrameCount();
        // The counts of all layouts are added up, so a frame shown twice would be noticed unless
        // another was missing.
        EXPECT_EQ(shown, count);
    }
}

// Each step passes for one of a view from above.
TEST(PlanarLayout, AFullTurnAgreesWithItsRegistrations) {
    constexpr int kFrames = 60;
    Homographies placed;
    for (int i = 0; i < kFrames; ++i) {
        Homographies one{translation(0, 0)};
        ApplyVirtualRotation(2 * std::numbers::pi * i / kFrames, 0, scaleAndShift(640, 159, 119),
                             one);
        placed.push_back(one[0]);
    }
    VTrackingData pairs;
    addChain(pairs, placed, 0);
    // Closes the circle with a pair that runs back in time, from the last frame to the first.
    // Without it, nothing would connect the two ends of the turn.
    pairs.add(100 * (kFrames - 1), 0, placed.front().inverse() * placed.back());
    const Owned<ILayoutAlgoPlanar> algorithm(createLayoutAlgoPlanar());
    algorithm->setTrackingData(&pairs);
    algorithm->setActiveArea(kArea);
    ASSERT_EQ(algorithm->run(), ESuccess);

    std::map<Ticks, std::pair<int, Homography>> shown;
    for (int i = 0; i < algorithm->getLayoutSet()->getCount(); ++i) {
        const VLayout& layout = layoutOf(*algorithm, i);
        for (int f = 0; f < layout.getFrameCount(); ++f) {
            shown[layout.GetTimestamps()[f]] = {i, layout.GetHomographies()[f]};
        }
    }
    ASSERT_EQ(shown.size(), kFrames);
    double worst = 0;
    for (const auto& [a, b, aToB] : pairs.getEntries()) {
        // Layouts have planes of their own, so frames from two of them cannot be compared.
        if (shown[a].first != shown[b].first) continue;
        // Leads the corners of frame a through the mosaic into frame b and compares them with what
        // the registration says. The error is in pixels of a frame, however large the mosaic shows
        // it.
        worst = std::max(worst, cornerError(shown[b].second.inverse() * shown[a].second, aToB));
    }
    EXPECT_LT(worst, 1);
}

TEST(PlanarLayout, TurnsADiagonalStripOnItsSide) {
    Homographies diagonal;
    for (int i = 0; i < 20; ++i) diagonal.push_back(translation(60 * i, 60 * i));
    VTrackingData pairs;
    addChain(pairs, diagonal, 100);

    Recorder recorder;
    const Owned<ILayoutAlgoPlanar> algorithm(createLayoutAlgoPlanar());
    algorithm->setTrackingData(&pairs);
    algorithm->setActiveArea(kArea);
    ASSERT_EQ(recorder.run(*algorithm), ESuccess);

    int width = 0, height = 0;
    layoutOf(*algorithm, 0).getSize(width, height);
    EXPECT_NEAR(height, (kRect.width() + kRect.height()) / std::numbers::sqrt2, 2);
}

TEST(PlanarLayout, SpreadsTheDriftRoundALoop) {
    constexpr int kFrames = 24;
    constexpr double kDrift = 1.5;
    const auto place = [](int frame) {
        const double angle = 2 * std::numbers::pi * frame / kFrames;
        return translation(300 * std::cos(angle), 300 * std::sin(angle));
    };
    VTrackingData pairs;
    for (int i = 0; i < kFrames; ++i) {
        // The last pair leads back to the first frame. Each registration is 1.5 pixels off in the
        // same direction, so going round the loop once misses the start by 24 * 1.5 = 36 pixels.
        pairs.add(100 + i, 100 + (i + 1) % kFrames,
                  translation(kDrift, 0) * place(i + 1).inverse() * place(i));
    }
    const Owned<ILayoutAlgoPlanar> algorithm(createLayoutAlgoPlanar());
    algorithm->setTrackingData(&pairs);
    algorithm->setActiveArea(kArea);
    ASSERT_EQ(algorithm->run(), ESuccess);

    const VLayout& layout = layoutOf(*algorithm, 0);
    std::map<Ticks, Homography> placed;
    for (int i = 0; i < kFrames; ++i) {
        placed[layout.GetTimestamps()[i]] = layout.GetHomographies()[i];
    }
    for (const auto& [a, b, H] : pairs.getEntries()) {
        const tnl_vector_2 centre(160, 120);
        const tnl_vector_2 apart =
            mapPoint(placed[b], mapPoint(H, centre)) - mapPoint(placed[a], centre);
        // Spread evenly, the 36 pixels would leave 1.5 to each pair. The limit of 4.5 allows for
        // an uneven spread, but not for a loop that is torn open at one pair.
        EXPECT_LT(apart.norm(), 3 * kDrift) << a;
    }
}

TEST(PlanarLayout, ALongSurveyMeetsItself) {
    constexpr int kStrips = 14, kLength = 80;
    std::mt19937 random(1);
    // The standard fixes the numbers of the engine but not those of normal_distribution. Another
    // library may draw other noise from the same seed, so the limits below need some room.
    std::normal_distribution<double> noise(0, 1.2);
    Homographies truth;
    for (int strip = 0; strip < kStrips; ++strip) {
        for (int i = 0; i < kLength; ++i) {
            // Odd strips are flown back with the camera turned by half a circle. The scale of -1
            // turns a frame about its origin, and the shift by 320 and 240 puts it back over the
            // place that an upright frame of that size would cover.
            truth.push_back(strip % 2
                                ? scaleAndShift(-1, 320 + 64 * (kLength - 1 - i), 240 + 150 * strip)
                                : scaleAndShift(1, 64 * i, 150 * strip));
        }
    }
    VTrackingData pairs;
    // Registers a to b as a noisy matcher would: the four corners go through the true map after
    // being moved by about 1.2 pixels each way, and a homography is fitted to the outcome. Every
    // call draws new numbers, so the order of the calls is part of the test data.
    const auto measure = [&](int a, int b) {
        const Homography aToB = truth[b].inverse() * truth[a];
        std::vector<tnl_vector_3> from, to;
        for (const tnl_vector_2& p : MappedFrame(translation(0, 0), kRect).corners()) {
            from.push_back(tmv_homogenize(p));
            to.push_back(aToB * tnl_vector_3(p.x() + noise(random), p.y() + noise(random), 1));
        }
        Homography measured;
        tmv_H_from_matches(from, to, measured);
        pairs.add(100 + a, 100 + b, measured);
    };
    for (int i = 1; i < std::ssize(truth); ++i) {
        measure(i - 1, i);
        // Ties a strip to the one before it, at its first frame and at its middle. The index is
        // mirrored, as the strips run in opposite directions: frame 120 is the 40th after the
        // start of strip 1 and lies beside 2 * 80 - 1 - 120 = 39 of strip 0.
        if (i >= kLength && i % 40 == 0) measure(i / kLength * kLength * 2 - 1 - i, i);
    }
    const Owned<ILayoutAlgoPlanar> algorithm(createLayoutAlgoPlanar());
    algorithm->setTrackingData(&pairs);
    algorithm->setActiveArea(kArea);
    ASSERT_EQ(algorithm->run(), ESuccess);

    const VLayout& layout = layoutOf(*algorithm, 0);
    std::map<Ticks, Homography> placed;
    for (std::size_t i = 0; i < layout.GetTimestamps().size(); ++i) {
        placed[layout.GetTimestamps()[i]] = layout.GetHomographies()[i];
    }
    ASSERT_EQ(placed.size(), truth.size());
    double furthest = 0;
    for (const auto& [a, b, H] : pairs.getEntries()) {
        const tnl_vector_2 centre(160, 120);
        const tnl_vector_2 apart =
            mapPoint(placed[b], mapPoint(H, centre)) - mapPoint(placed[a], centre);
        furthest = std::max(furthest, apart.norm());
    }
    EXPECT_LT(furthest, 4);  // 9 after a single fit

    double gap = 0;  // between neighbouring strips, halfway between their registrations
    // The strips are tied at 80, 120, 160 and so on. Starting at 100 in steps of 40 looks at the
    // frames farthest from a tie, where the strips have most freedom to part.
    for (int i = kLength + 20; i < std::ssize(truth); i += 40) {
        const int across = i / kLength * kLength * 2 - 1 - i;
        const tnl_vector_2 centre(160, 120);
        // Where frame `across` truly sees the centre of frame i. Placing both in the mosaic should
        // give one point, and their distance is the gap.
        const tnl_vector_2 there = mapPoint(truth[across].inverse() * truth[i], centre);
        gap = std::max(
            gap,
            (mapPoint(placed[100 + i], centre) - mapPoint(placed[100 + across], there)).norm());
    }
    EXPECT_LT(gap, 180);  // 254 where slants may grow
}

/// Forty oblique frames along a line or round a circle, registered exactly.
struct Flight {
    static constexpr int kFrames = 40;
    /// The tangent of the tilt, for a focal length of one width.
    static constexpr double kSlant = 0.16;

    explicit Flight(bool circles) {
        // Takes coordinates that start at the middle of the frame and count in widths to pixels.
        // Putting a map between this and its inverse lets it be written in widths, whatever the
        // size of the frame.
        const Homography inWidths = scaleAndShift(kRect.width(), kRect.x1 / 2.0, kRect.y1 / 2.0);
        const Homography oblique =
            inWidths * Homography{{std::hypot(1, kSlant), 0, 0}, {0, 1, 0}, {0, kSlant, 1}} *
            inWidths.inverse();
        for (int k = 0; k < kFrames; ++k) {
            const double angle = 2 * std::numbers::pi * k / kFrames, width = kRect.width();
            const Homography place = circles ? translation(width * cos(angle), width * sin(angle))
                                             : translation(0.2 * width * k, 0);
            truth.push_back(scaleAndShift(0.4) * place * oblique);
        }
        // A circle has a pair for each of its 40 frames, the last one leading back to frame 0. A
        // line has 39, and the remainder below never comes into play there.
        for (int a = 0; a < kFrames - !circles; ++a) {
            const int b = (a + 1) % kFrames;
            pairs.push_back({a, b, truth[b].inverse() * truth[a]});
        }
    }

    /// What corners with an error of 5 pixels in each direction say.
    Homographies fromMetadata(unsigned int seed) const {
        std::mt19937 random(seed);
        // The noise is in pixels of the frame and is added before the map to the plane. At a scale
        // of 0.4, 5 pixels are about 2 units there.
        std::normal_distribution<double> noise(0, 5);
        Homographies set;
        for (const Homography& H : truth) {
            std::vector<tnl_vector_3> from, to;
            for (const tnl_vector_2& p : corners) {
                from.push_back(tmv_homogenize(p));
                to.push_back(H * tnl_vector_3{p.x() + noise(random), p.y() + noise(random), 1});
            }
            tmv_H_from_matches(from, to, set.emplace_back());
        }
        return set;
    }

    // The root mean square distance of all 160 corners from their true places, in units of the
    // plane. It needs a map for each of the 40 frames, in the order of `truth`.
    double errorOf(const Homographies& set) const {
        double sum = 0;
        for (int k = 0; k < kFrames; ++k) {
            for (const tnl_vector_2& p : corners) {
                sum += (mapPoint(set[k], p) - mapPoint(truth[k], p)).squaredNorm();
            }
        }
        return std::sqrt(sum / (4 * kFrames));
    }

    // Being const, this member lets a Flight be copied but not assigned. Tests that need another
    // geometry change `truth` and `pairs` in place.
    const std::array<tnl_vector_2, 4> corners = MappedFrame(translation(0, 0), kRect).corners();
    Homographies truth;
    std::vector<MeasuredPair> pairs;
};

// Single flights scatter between twofold and fourfold.
TEST(GeoregisteredFit, CutsCornerNoiseThreefoldOnAverage) {
    double before = 0, after = 0;
    for (const Flight& flight : {Flight(false), Flight(true)}) {
        for (unsigned int seed = 1; seed <= 8; ++seed) {
            // The fit replaces its first argument, so each seed needs a fresh set. The errors of
            // all 16 flights are summed before they are compared, which lets a single flight stay
            // below threefold.
            Homographies set = flight.fromMetadata(seed);
            before += flight.errorOf(set);
            FitKeyFrameHomographies(set, flight.pairs, kRect, 0.99);
            after += flight.errorOf(set);
        }
    }
    EXPECT_LT(after, before / 3);
}

TEST(GeoregisteredFit, ACoefficientOfZeroKeepsTheMetadata) {
    const Flight flight(true);
    Homographies set = flight.fromMetadata(1);
    const double before = flight.errorOf(set);
    FitKeyFrameHomographies(set, flight.pairs, kRect, 0);
    EXPECT_NEAR(flight.errorOf(set), before, 1e-6);
}

TEST(GeoregisteredFit, KeepsTheScaleOfAnObliqueViewWhoseMetadataDrifts) {
    const Homography oblique = Flight(false).truth[0];
    // The metadata says that the second frame is 100 units away, but the registration says that
    // both see the same. Smaller frames would soften that contradiction, so the fit must not find
    // its way out by shrinking them.
    Homographies set{oblique, translation(100, 0) * oblique};
    FitKeyFrameHomographies(set, {{0, 1, translation(0, 0)}}, kRect, 0.99);
    EXPECT_NEAR(MeanScale(kRect, set) / MeanScale(kRect, {oblique}), 1, 0.1);
}

// A compass that is 9 degrees off, a height that is 10% too great, and one wild position.
TEST(GeoregisteredFit, CorrectsWhatAllFootprintsShare) {
    const Flight flight(false);
    Homography shared = scaleAndShift(1.1);
    shared.topLeftCorner<2, 2>() *= Eigen::Rotation2Dd(0.16).toRotationMatrix();
    // The point straight below the camera. With a focal length of one width, it lies the tangent
    // of the tilt, 0.16 widths, below the middle of the frame.
    const tnl_vector_2 nadir(kRect.x1 / 2.0, kRect.y1 / 2.0 + Flight::kSlant * kRect.width());
    Homographies set;
    for (const Homography& H : flight.truth) {
        const tnl_vector_2 below = mapPoint(H, nadir);
        const Homography toNadir = translation(-below.x(), -below.y());
        // Turns and enlarges the footprint about the point below the camera. The position of the
        // camera itself stays right, as it does when only its heading and height are wrong.
        set.push_back(toNadir.inverse() * shared * toNadir * H);
    }
    const double before = flight.errorOf(set);
    // Done after `before` is taken, so the limit does not profit from the wild frame. The fit has
    // to bring this one back, too, as errorOf counts it like the others.
    set[20] = translation(600, 0) * set[20];
    FootprintErrors errors;
    ASSERT_TRUE(FitToFootprints(set, {}, flight.pairs, kRect, 0.99, errors));
    EXPECT_LT(flight.errorOf(set), before / 5);
    EXPECT_NEAR(errors.turn, 0.16, 0.02);
}

// On an orbit, a wrong tilt moves the footprints as a wrong height or heading does, but slants
// them, too. Along a line nothing tells by how much it moves them.
TEST(GeoregisteredFit, CorrectsATiltThatIsAlwaysOffOrSaysHowFarOffTheFramesMayBe) {
    constexpr double kTilt = 0.035;
    const double width = kRect.width();
    const Homography inWidths = scaleAndShift(width, kRect.x1 / 2.0, kRect.y1 / 2.0);
    for (const double focalLength : {1.0, 3.0, 11.0}) {
        // In widths, a small tilt moves the image by the angle times the focal length and slants
        // it by the angle divided by that length. For a focal length of 1 both are 0.035. For 11
        // the shift is 0.385 and the slant 0.003, so that the slant hardly gives the tilt away.
        const double shift = kTilt * focalLength, slant = -kTilt / focalLength;
        const Homography tilt{{1, 0, shift}, {0, 1, shift}, {slant, slant, 1}};
        for (const bool circles : {true, false}) {
            Flight flight(circles);
            Homographies set;
            for (int k = 0; k < Flight::kFrames; ++k) {
                const double angle = 2 * std::numbers::pi * k / Flight::kFrames;
                Homography turn = Homography::Identity();
                turn.topLeftCorner<2, 2>() = Eigen::Rotation2Dd(angle).toRotationMatrix();
                // Replaces the oblique frames by views from straight above, at one unit of the
                // plane to a pixel. The orbit keeps a radius of one width, and its frames now turn
                // along with the camera.
                flight.truth[k] =
                    scaleAndShift(width) *
                    (circles ? Homography(turn * translation(1, 0)) : translation(0.2 * k, 0)) *
                    inWidths.inverse();
                set.push_back(flight.truth[k] * inWidths * tilt * inWidths.inverse());
            }
            // The pairs still belong to the old places, and have to follow before the fit.
            for (auto& [a, b, H] : flight.pairs) H = flight.truth[b].inverse() * flight.truth[a];
            const double before = flight.errorOf(set);
            FootprintErrors errors;
            ASSERT_TRUE(FitToFootprints(set, {}, flight.pairs, kRect, 0.99, errors));
            // On an orbit the tilt can be found, and the error must fall to a tenth. On a line the
            // fit may leave it, but then `doubt`, which counts in widths of a frame, has to cover
            // the error three times over.
            EXPECT_LT(flight.errorOf(set), circles ? before / 10 : 3 * width * errors.doubt)
                << focalLength;
        }
    }
}

// Rising ground makes each frame seem larger than the last, which may not pass for a wrong height
// or tilt.
TEST(GeoregisteredFit, HillsLeaveTheFramesWhereGoodMetadataPutsThem) {
    for (const bool circles : {true, false}) {
        Flight flight(circles);
        const double growth = circles ? 1.01 : 1.003;
        // Enlarges about the middle of the frame: x1 / 2 goes to growth * x1 / 2 + (1 - growth) *
        // x1 / 2, which is itself. The pairs are thus wrong in their scale, but not in where they
        // put the centre.
        const Homography grown =
            scaleAndShift(growth, (1 - growth) * kRect.x1 / 2.0, (1 - growth) * kRect.y1 / 2.0);
        // Round the circle the factors multiply to 1.01^40 = 1.49 where they should give 1, and
        // along the line to 1.003^39 = 1.12. The metadata is exact, so any movement of the frames
        // is an error of the fit.
        for (auto& [a, b, aToB] : flight.pairs) aToB = aToB * grown;
        Homographies set = flight.truth;
        FootprintErrors errors;
        ASSERT_TRUE(FitToFootprints(set, {}, flight.pairs, kRect, 0.99, errors));
        EXPECT_LT(flight.errorOf(set), 0.01 * kRect.width()) << circles;
    }
}

/// Forty frames on an orbit, which look at its middle.
Flight orbit(double height, double tilt, double focalLength) {
    Flight flight(true);
    const double width = kRect.width();
    // Takes a pixel to the direction of its ray: first to widths from the middle, then divided by
    // the focal length, with a depth of 1.
    const Homography toRay = scaleAndShift(1 / focalLength) *
                             scaleAndShift(width, kRect.x1 / 2.0, kRect.y1 / 2.0).inverse();
    // At height * tan(tilt) the camera's axis meets the middle of the circle. Without a tilt this
    // would be 0 and the frames would turn on the spot, so the radius is at least one width of a
    // frame on the ground: orbit(300, 0, 1) gets 300.
    const double radius = std::max(height * std::tan(tilt), height / focalLength);
    for (int k = 0; k < Flight::kFrames; ++k) {
        const Eigen::AngleAxisd turn(2 * std::numbers::pi * k / Flight::kFrames,
                                     tnl_vector_3::UnitZ());
        const Eigen::AngleAxisd tilted(tilt, tnl_vector_3::UnitX());
        // Read from the right: the ray is tilted, followed down to the ground from `height`, moved
        // out to the camera's place on the circle and turned with it. The plane is therefore in
        // the units of `height`.
        flight.truth[k] = turn.toRotationMatrix() * scaleAndShift(height, 0, radius) *
                          tilted.toRotationMatrix() * toRay;
    }
    for (auto& [a, b, H] : flight.pairs) H = flight.truth[b].inverse() * flight.truth[a];
    return flight;
}

TEST(GeoregisteredFit, FindsHeadingsOfAnotherAxisAndHeightsInFeet) {
    const Flight flight = orbit(300, 0, 1);
    const Homography centred = translation(kRect.x1 / 2.0, kRect.y1 / 2.0);
    Homography quarterTurn = Homography::Identity();
    quarterTurn.topLeftCorner<2, 2>() = Eigen::Rotation2Dd(std::numbers::pi / 2).toRotationMatrix();
    // The errors are far larger than those of the other tests. Both are applied about the middle
    // of the frame, so the centres of the footprints stay right and only their direction or size
    // is wrong.
    for (const Homography& error : {quarterTurn, scaleAndShift(3.28)}) {
        Homographies set;
        for (const Homography& H : flight.truth) {
            set.push_back(H * centred * error * centred.inverse());
        }
        FootprintErrors errors;
        ASSERT_TRUE(FitToFootprints(set, {}, flight.pairs, kRect, 0.99, errors));
        // At a focal length of 1, a frame is as wide on the ground as the camera is high, so this
        // allows 2% of a width.
        EXPECT_LT(flight.errorOf(set), 0.02 * 300) << error;
    }
}

// Near the ground they are a fifth of a frame's width.
TEST(GeoregisteredFit, ErrorsOfSinglePositionsDoNotPassForOthers) {
    const Flight flight = orbit(30, 0.8, 3);
    std::mt19937 random(1);
    std::normal_distribution<double> metres(0, 3);
    Homographies set;
    for (const Homography& H : flight.truth) {
        // Drawn in two statements, as the order in which two arguments of one call are evaluated
        // is not fixed.
        const double east = metres(random), south = metres(random);
        set.push_back(translation(east, south) * H);
    }
    const double before = flight.errorOf(set);
    FootprintErrors errors;
    ASSERT_TRUE(FitToFootprints(set, {}, flight.pairs, kRect, 0.99, errors));
    EXPECT_LT(flight.errorOf(set), before / 3);
    // MeanScale gives units of the plane per pixel, so the product turns `doubt` from widths of a
    // frame into the units of errorOf. The fit must own up to at least the error that it leaves.
    EXPECT_LT(flight.errorOf(set), errors.doubt * kRect.width() * MeanScale(kRect, set));
}

// Nothing tells the scale of frames that stay in place. Larger ones would make the same wild
// position a smaller error.
TEST(GeoregisteredFit, WildPositionsDoNotPassForAWrongHeight) {
    Flight flight(false);
    for (int k = 0; k < Flight::kFrames; ++k) {
        // The frames only sway by up to 5 units, which says nothing about how large they are.
        flight.truth[k] = translation(5 * std::sin(k), 0) * flight.truth[0];
    }
    for (auto& [a, b, H] : flight.pairs) H = flight.truth[b].inverse() * flight.truth[a];
    Homographies set = flight.truth;
    const double metres = kRect.width() * MeanScale(kRect, set);
    // Three frames of 40 are thrown off by one width and two, or 2.24 widths. That alone is a root
    // mean square error of sqrt(3 * 5 / 40) = 0.61 widths, of which the fit may leave 0.02.
    for (const int k : {10, 20, 30}) set[k] = translation(metres, 2 * metres) * set[k];
    FootprintErrors errors;
    ASSERT_TRUE(FitToFootprints(set, {}, flight.pairs, kRect, 0.99, errors));
    EXPECT_LT(flight.errorOf(set), 0.02 * metres);
}

// Along a straight line, the frames cannot tell late metadata from a wrong position.
TEST(GeoregisteredFit, FindsThatMetadataIsLateOrSaysHowFarOffTheFramesMayBe) {
    constexpr double kDelay = 0.4, kSecondsPerFrame = 0.4;
    for (const bool swerves : {true, false}) {
        Flight flight(false);
        // The true place at a given time: half a width per second to the right and, if the flight
        // swerves, up to one width to either side. It reads the scale and the first frame from
        // `flight.truth`, so that must not change while the places are being made.
        const auto frameAt = [&](double seconds) -> Homography {
            const double width = kRect.width() * MeanScale(kRect, flight.truth);
            return translation(width * seconds / 2, swerves * width * std::sin(seconds / 2)) *
                   flight.truth[0];
        };
        std::vector<double> times;
        Homographies set, truth;
        for (int k = 0; k < Flight::kFrames; ++k) {
            times.push_back(kSecondsPerFrame * k);
            truth.push_back(frameAt(times[k]));
            // The delay equals the time between two frames, so the metadata of a frame describes
            // the place of the one before it.
            set.push_back(frameAt(times[k] - kDelay));
        }
        flight.truth = truth;
        for (auto& [a, b, H] : flight.pairs) H = truth[b].inverse() * truth[a];
        const double before = flight.errorOf(set);
        FootprintErrors errors;
        ASSERT_TRUE(FitToFootprints(set, times, flight.pairs, kRect, 0.99, errors));
        const double metres = kRect.width() * MeanScale(kRect, set);
        EXPECT_LT(flight.errorOf(set), swerves ? before / 20 : errors.doubt * metres);
        EXPECT_NEAR(errors.delay, swerves ? kDelay : 0, 0.05);
        // `centre` counts in widths. On the swerving flight it has to match the error that the
        // metadata had before the fit, and on the straight one it must stay near 0, like the
        // delay.
        EXPECT_NEAR(errors.centre * metres, swerves ? before : 0, 0.1 * before);
    }
}

// Hills contradict the flat ground of the footprints, from which few frames could drift off
// together.
TEST(GeoregisteredFit, FewFramesOverHillsStayWithTheMetadata) {
    constexpr double kHeight = 300, kTilt = 0.8, kSteepest = 0.4;
    constexpr int kFrames = 8;
    const Flight flight = orbit(kHeight, kTilt, 7);
    // Follows the rays of frame k to a plane that rises by `slope` towards +x instead of to flat
    // ground, and gives where they meet as seen from above. `above` is how high the camera is over
    // that plane. With a slope of 0 the matrix is kHeight times the identity, which leaves the map
    // as it was.
    const auto onSlope = [&](int k, double slope) -> Homography {
        const double angle = 2 * std::numbers::pi * k / kFrames;
        const double radius = kHeight * std::tan(kTilt);
        const double above = kHeight + slope * radius * std::sin(angle);
        return Homography{{kHeight, 0, 0},
                          {slope * radius * std::cos(angle), above, 0},
                          {slope, 0, above}} *
               flight.truth[k * Flight::kFrames / kFrames];
    };
    Homographies truth;
    std::vector<MeasuredPair> pairs;
    for (int a = 0; a < kFrames; ++a) {
        const int b = (a + 1) % kFrames;
        // The slope changes from pair to pair, in three waves round the orbit: 0 at first, then
        // 0.28, then -0.4. Both frames of a pair see the same slope, so a registration is exact by
        // itself but does not agree with the next.
        const double slope = kSteepest * std::sin(6 * std::numbers::pi * a / kFrames);
        truth.push_back(onSlope(a, 0));
        pairs.push_back({a, b, onSlope(b, slope).inverse() * onSlope(a, slope)});
    }
    Homographies set = truth;
    FootprintErrors errors;
    // The result is left unchecked, as the test only asks where the frames end up.
    FitToFootprints(set, {}, pairs, kRect, 0.99, errors);
    const tnl_vector_2 centre(kRect.x1 / 2.0, kRect.y1 / 2.0);
    for (int k = 0; k < kFrames; ++k) {
        EXPECT_LT((mapPoint(set[k], centre) - mapPoint(truth[k], centre)).norm(),
                  0.3 * kRect.width() * MeanScale(kRect, truth));  // 5 where they drift
    }
}

// Ground that lies higher or slopes moves, stretches and shears along the way of the camera.
TEST(GeoregisteredFit, RegistrationsThatHillsBendDoNotOutweighTheMetadata) {
    Flight flight(false);
    const Homography inWidths = scaleAndShift(kRect.width(), kRect.x1 / 2.0, kRect.y1 / 2.0);
    for (auto& [a, b, aToB] : flight.pairs) {
        // The slope follows the cosine where the height follows the sine, as on a ground of waves
        // some 25 frames long. Both reach 3%: the height moves the image along x, while the slope
        // stretches it and shears it along x.
        const double height = 0.03 * std::sin(a / 4.0), slope = 0.03 * std::cos(a / 4.0);
        const Homography bent{{1 + slope, slope, height}, {0, 1, 0}, {0, 0, 1}};
        aToB = inWidths * bent * inWidths.inverse() * aToB;
    }
    Homographies set = flight.truth;
    FootprintErrors errors;
    ASSERT_TRUE(FitToFootprints(set, {}, flight.pairs, kRect, 0.99, errors));
    EXPECT_LT(flight.errorOf(set), 0.1 * kRect.width() * MeanScale(kRect, flight.truth));
}

// A hilltop that frames see from all sides slants all of their registrations alike.
TEST(GeoregisteredFit, HilltopsWithinTheFramesDoNotContradictTheMetadata) {
    constexpr double kHeight = 1000, kTilt = std::numbers::pi / 4, kHill = 100, kLength = 1500;
    Flight flight = orbit(kHeight, kTilt, 1.87);
    const auto heightAt = [](const tnl_vector_2& p) {
        const tnl_vector_2 phase = 2 * std::numbers::pi / kLength * p;
        return kHill * std::sin(phase.x() + 1) * std::sin(phase.y());
    };
    // The point on the ground below the camera. At 45 degrees it is 1000 from the middle, the same
    // radius as orbit() uses for this height and tilt. If the two differed, the parallax would
    // belong to another camera.
    const auto below = [](int frame) -> tnl_vector_2 {
        const double angle = 2 * std::numbers::pi * frame / Flight::kFrames;
        return Eigen::Rotation2Dd(angle) * tnl_vector_2(0, kHeight * std::tan(kTilt));
    };
    for (auto& [a, b, aToB] : flight.pairs) {
        std::vector<tnl_vector_3> from, to;
        for (int i = 0; i < 99; ++i) {
            // A grid of 11 by 9 points over the whole frame.
            const tnl_vector_2 pixel(kRect.x1 * (i % 11) / 10.0, kRect.y1 * (i / 11) / 8.0);
            const tnl_vector_2 onPlane = mapPoint(flight.truth[a], pixel);
            tnl_vector_2 place = onPlane;
            for (int round = 0; round < 20; ++round) {
                // Finds where the ray meets the hills. At a height h, the ray has come h / kHeight
                // of the way back from the flat ground towards the point below the camera. The
                // height depends on the place and the place on the height, hence the rounds, which
                // settle because the hills are low against the camera.
                place = onPlane + heightAt(place) / kHeight * (below(a) - onPlane);
            }
            const double height = heightAt(place);
            // Where camera b sees that point on the flat ground: it slides away from the point
            // below b. A height of 100 moves it by 100 / 900, a ninth of its distance.
            const tnl_vector_2 seen = place + height / (kHeight - height) * (place - below(b));
            from.push_back(tmv_homogenize(pixel));
            to.push_back(tmv_homogenize(mapPoint(flight.truth[b].inverse(), seen)));
        }
        // One homography cannot follow the hills, so the fit gives the compromise that a
        // registration over such ground would settle on.
        ASSERT_TRUE(tmv_H_from_matches(from, to, aToB));
    }
    Homographies set = flight.truth;
    FootprintErrors errors;
    ASSERT_TRUE(FitToFootprints(set, {}, flight.pairs, kRect, 0.99, errors));
    EXPECT_LT(flight.errorOf(set), 0.1 * kRect.width() * MeanScale(kRect, flight.truth));
}

// They all see the same hill, and err alike.
TEST(GeoregisteredFit, NorDoManyRegistrationsOverLongHills) {
    constexpr double kStep = 0.05, kMetres = 100;
    const Homography inWidths = scaleAndShift(kRect.width(), kRect.x1 / 2.0, kRect.y1 / 2.0);
    // The distance from the camera to the ground, which varies by 10% over waves of 6 widths, or
    // 120 frames.
    const auto distance = [](double frame) {
        return 1 - 0.1 * std::sin(2 * std::numbers::pi * kStep * frame / 6);
    };
    Homographies truth;
    std::vector<MeasuredPair> pairs;
    for (int k = 0; k < 160; ++k) {
        truth.push_back(scaleAndShift(kMetres * distance(k), kMetres * kStep * k, 0) *
                        inWidths.inverse());
        if (k == 0) continue;
        // Nearer ground moves faster through the image, so the step is divided by the distance
        // halfway between the frames. The slight change of scale from one frame to the next, at
        // most about 0.5%, is left out, and all pairs share this kind of error.
        pairs.push_back(
            {k - 1, k, inWidths * translation(-kStep / distance(k - 0.5), 0) * inWidths.inverse()});
    }
    Homographies set = truth;
    FootprintErrors errors;
    ASSERT_TRUE(FitToFootprints(set, {}, pairs, kRect, 0.99, errors));
    const tnl_vector_2 centre = mapPoint(inWidths, {0, 0});
    double sum = 0;
    for (std::size_t k = 0; k < set.size(); ++k) {
        sum += (mapPoint(set[k], centre) - mapPoint(truth[k], centre)).squaredNorm();
    }
    EXPECT_LT(std::sqrt(sum / set.size()), 0.02 * kMetres);  // 0.056 where each counts by itself
}

TEST(GeoregisteredFit, RefusesFootprintsWhoseCornersRunTheOtherWay) {
    const Flight flight(false);
    Homographies set;
    for (const Homography& H : flight.truth) {
        // Takes x to x1 - x, which swaps left and right, so that the corners go round the other
        // way. No turn or tilt of a camera does that.
        set.push_back(H * Homography{{-1, 0, kRect.x1 * 1.0}, {0, 1, 0}, {0, 0, 1}});
    }
    const Homographies metadata = set;
    FootprintErrors errors;
    EXPECT_FALSE(FitToFootprints(set, {}, flight.pairs, kRect, 0.99, errors));
    // A refusal must leave the metadata as it was, to the last bit.
    EXPECT_EQ(set, metadata);
}

// As registrations over steep mountains may ask for.
TEST(GeoregisteredFit, PlacesNoFrameUpToTheHorizon) {
    Flight flight(false);
    const Homography inWidths = scaleAndShift(kRect.width(), kRect.x1 / 2.0, kRect.y1 / 2.0);
    const Homography slant{{1, 0, 0}, {0, 1, 0}, {0.2, 0, 1}};
    // Each pair adds a slant of 0.2. Ten of them in a row, with nothing in between, would make the
    // third coordinate 1 + 2x, which is zero at x = -0.5 widths, the left edge of the frame. There
    // are 39 pairs, so the fit cannot simply follow them.
    for (auto& [a, b, aToB] : flight.pairs) aToB = inWidths * slant * inWidths.inverse() * aToB;
    Homographies set = flight.truth;
    FootprintErrors errors;
    FitToFootprints(set, {}, flight.pairs, kRect, 0.99, errors);
    for (const Homography& H : set) EXPECT_FALSE(CrossesHorizon(H, kRect));
}

/// A strip along the equator from `west`, at 100,000 pixels to a degree.
class GeoregisteredLayout : public testing::TestWithParam<double> {
protected:
    GeoregisteredLayout() {
        addChain(pairs, strip(5), 1000);
        algorithm->setActiveArea(kArea);
        algorithm->setMetadataDB(&database);
    }

    void addSample(Ticks time, int cornerCount = 4) {
        // Agrees with the chain of the constructor: 0 at time 1000, and 60 more with every 100
        // ticks. Samples between the key frames thus lie exactly on the way.
        addSample(time, translation(0.6 * time - 600, 0), cornerCount);
    }
    void addSample(Ticks time, const Homography& place, int cornerCount = 4) {
        FrameCornerRecord record;
        record.setTimestamp(time);
        const auto corners = MappedFrame(place, kRect).corners();
        // Fewer than four leave the last corners unset, which makes the record incomplete.
        for (int i = 0; i < cornerCount; ++i) {
            // The y axis points down and so south, hence the minus. The remainder wraps longitudes
            // beyond 180 to negative ones, so that a strip from 179.998 has its samples on both
            // sides of the antimeridian.
            record.setCorner(FrameCornerRecord::kCorners[i], -corners[i].y() / 1e5,
                             std::remainder(GetParam() + corners[i].x() / 1e5, 360));
        }
        database.add(record);
    }

    int run() {
        // Set here and not in the constructor, so that the pairs a test has added or replaced by
        // then are the ones in use.
        algorithm->setTrackingData(&pairs);
        return recorder.run(*algorithm);
    }

    VTrackingData pairs;
    TarrowMetadataDB database;
    Recorder recorder;
    // Declared last and so destroyed first, while the pairs, the database and the recorder that it
    // was given still exist.
    const Owned<ILayoutAlgoGeoregistered> algorithm{createLayoutAlgoGeoregistered()};
};

TEST_P(GeoregisteredLayout, PlacesKeyFramesBetweenSamples) {
    addChain(pairs, strip(2), 9000);
    for (const Ticks time : {700, 930, 1170, 1410, 1500}) addSample(time);
    // The request is made before the run and stops that one run. The next must start afresh, and
    // the three lines expected below are all its own, so the aborted one may log nothing.
    algorithm->abort();
    EXPECT_EQ(run(), EAborted);
    ASSERT_EQ(run(), ESuccess);
    EXPECT_THAT(recorder.lines,
                ElementsAre(HasSubstr("Segment 0 lies 0.0 m from its metadata"),
                            "LayoutAlgoGeoregisteredFit: Segment 1 does not have valid four-corner "
                            "metadata samples",
                            HasSubstr("2 connected groups yielded 1 renderable layouts")));

    const VLayout& layout = layoutOf(*algorithm, 0);
    EXPECT_THAT(layout.GetTimestamps(), ElementsAre(1000, 1100, 1200, 1300, 1400));
    const GeoBounds bounds = layout.getGeoBounds();
    EXPECT_NEAR(bounds.north, 0, 1e-7);
    EXPECT_NEAR(bounds.south, -kRect.y1 / 1e5, 1e-7);
    EXPECT_NEAR(bounds.west, GetParam(), 1e-7);
    // The eastern bound is not wrapped: past the antimeridian it exceeds 180, so that east stays
    // greater than west.
    EXPECT_NEAR(bounds.east, GetParam() + (240 + kRect.x1) / 1e5, 1e-7);
    double eastWest = 0, northSouth = 0;
    layout.GetGroundSize(eastWest, northSouth);
    // A degree of longitude at the equator is 111,319.5 metres, and a pixel is a 100,000th of it.
    EXPECT_NEAR(eastWest, 1.113195 * (240 + kRect.x1), 0.01);
}

// As of a receiver that has no satellites: many without an extent, and one with that of the frame.
TEST_P(GeoregisteredLayout, PassesOverSamplesAtZero) {
    for (const Ticks time : {1000, 1050, 1250, 1400}) addSample(time);
    for (const Ticks time : {1150, 1310, 1320, 1330, 1340, 1350}) {
        // The record at 1150 spans a plausible 0.001 degrees, or 100 pixels, but lies at zero
        // latitude and longitude, far from the others. It is the one that must be reported as
        // passed over. The five later ones, with all corners in one point, do not appear in that
        // count.
        const double extent = time == 1150 ? 0.001 : 0;
        FrameCornerRecord record;
        record.setTimestamp(time);
        record.setCorner(FrameCornerRecord::EUpperLeft, extent, 0);
        record.setCorner(FrameCornerRecord::EUpperRight, extent, extent);
        record.setCorner(FrameCornerRecord::ELowerRight, 0, extent);
        record.setCorner(FrameCornerRecord::ELowerLeft, 0, 0);
        database.add(record);
    }
    ASSERT_EQ(run(), ESuccess);
    EXPECT_THAT(recorder.lines, Contains(HasSubstr("Passed over 1 records")));
    EXPECT_EQ(layoutOf(*algorithm, 0).GetTimestamps().size(), 5);
    const GeoBounds bounds = layoutOf(*algorithm, 0).getGeoBounds();
    EXPECT_NEAR(bounds.south, -kRect.y1 / 1e5, 1e-7);
    EXPECT_NEAR(bounds.west, GetParam(), 1e-7);
    EXPECT_NEAR(bounds.east, GetParam() + (240 + kRect.x1) / 1e5, 1e-7);
}

TEST_P(GeoregisteredLayout, LeavesOutKeyFramesBeyondTheCompleteSamples) {
    addSample(1000, 3);
    addSample(1050);
    addSample(1300);
    ASSERT_EQ(run(), ESuccess);
    // The record at 1000 lacks a corner, so complete samples reach from 1050 to 1300. The key
    // frames at 1000 and 1400 lie outside, while the one at 1300 coincides with the last sample
    // and stays.
    EXPECT_THAT(layoutOf(*algorithm, 0).GetTimestamps(), ElementsAre(1100, 1200, 1300));
}

// From both of its ends, by one and a half widths.
TEST_P(GeoregisteredLayout, PlacesKeyFramesInAPauseByTheirNeighbours) {
    pairs = {};
    addChain(pairs, strip(20), 1000);
    for (const Ticks time : {1000, 1050, 2900}) addSample(time);
    algorithm->setLongestGap(60);
    ASSERT_EQ(run(), ESuccess);
    EXPECT_THAT(recorder.lines, Contains(HasSubstr("Left out 4 key frames")));
    const VLayout& layout = layoutOf(*algorithm, 0);
    const Homographies& placed = layout.GetHomographies();
    ASSERT_EQ(placed.size(), 16);
    for (std::size_t i = 1; i < placed.size(); ++i) {
        const Ticks time = layout.GetTimestamps()[i] - layout.GetTimestamps()[i - 1];
        // Eight frames hang on to either end of the pause, from 1000 to 1700 and from 2200 to
        // 2900. The four between them are left out, which makes the one long step.
        EXPECT_EQ(time, i == 8 ? 500 : 100);
        const tnl_vector_2 step = mapPoint(placed[i], {0, 0}) - mapPoint(placed[i - 1], {0, 0});
        EXPECT_NEAR(step.x(), 0.6 * time, 0.005 * time);  // degrees are not equally long both ways
    }
}

TEST_P(GeoregisteredLayout, LeavesOutKeyFramesInAPauseThatZoomFarOutOrSeeTheHorizon) {
    pairs = {};
    // The chain nearly doubles the scale each time. 1.9 and 3.6 are still accepted beyond the last
    // sample at 1050, while 7 is too far out.
    addChain(pairs, {scaleAndShift(1), scaleAndShift(1.9), scaleAndShift(3.6), scaleAndShift(7)},
             1000);
    // Placing this frame takes the inverse, whose third coordinate is 1 - 0.006 y and reaches zero
    // near y = 167.
    pairs.add(1000, 1400, Homography{{1, 0, 0}, {0, 1, 0}, {0, 0.006, 1}});
    for (const Ticks time : {1000, 1050}) addSample(time);
    algorithm->setLongestGap(60);
    ASSERT_EQ(run(), ESuccess);
    ASSERT_EQ(algorithm->getLayoutSet()->getCount(), 1);
    EXPECT_THAT(layoutOf(*algorithm, 0).GetTimestamps(), ElementsAre(1000, 1100, 1200));
}

TEST_P(GeoregisteredLayout, TakesNoPausesForRecordsThatAreMostlyRare) {
    // The samples are 50, 210 and 180 ticks apart, so most gaps exceed the limit of 60. They must
    // then count as the usual spacing and not as pauses, and no key frame may be lost, not even
    // the one at 1400, just after the last sample.
    for (const Ticks time : {950, 1000, 1210, 1390}) addSample(time);
    algorithm->setLongestGap(60);
    ASSERT_EQ(run(), ESuccess);
    EXPECT_EQ(layoutOf(*algorithm, 0).GetTimestamps().size(), 5);
}

// The camera swings by two and a half widths of a frame, and then moves on slowly.
TEST_P(GeoregisteredLayout, FindsHowLateRecordsAreWhoseMosaicBeginsWithinASlew) {
    const auto placeAt = [](double seconds) -> Homography {
        // Falls from 1 to 0 within the first second, and its square lets the swing slow down
        // smoothly. Before time 0 it exceeds 1, so the late records of the beginning lie outside
        // the mosaic, on the way that the camera came.
        const double left = std::max(1 - seconds, 0.0);
        return translation(800 - 800 * left * left + 20 * seconds, 400 * left * left);
    };
    pairs = {};
    std::vector<double> times;
    // Ten key frames in the first second, 0.1 apart, and then one a second up to 20.
    for (int i = 0; i < 30; ++i) times.push_back(i < 10 ? 0.1 * i : i - 9);
    // Rounds, because sums of 0.1 may fall just short of a whole tick, and a plain conversion
    // would lose it.
    const auto ticksAt = [](double seconds) { return Ticks(std::lround(5000 + 1000 * seconds)); };
    for (std::size_t i = 1; i < times.size(); ++i) {
        pairs.add(ticksAt(times[i - 1]), ticksAt(times[i]),
                  placeAt(times[i]).inverse() * placeAt(times[i - 1]));
    }
    for (double time = 0; time < 21; time += 0.1) {
        // A record carries the place where the camera was 0.6 seconds earlier. The records go on
        // beyond the last key frame at 20 seconds, so that it has samples around it even after the
        // delay is corrected.
        addSample(ticksAt(time), placeAt(time - 0.6));
    }
    algorithm->setTicksPerSecond(1000);
    algorithm->setLongestGap(10000);
    ASSERT_EQ(run(), ESuccess);
    EXPECT_THAT(recorder.lines, Contains(HasSubstr("0.6 s late")));
    const VLayout& layout = layoutOf(*algorithm, 0);
    ASSERT_EQ(layout.GetTimestamps().size(), times.size());
    const GeoBounds bounds = layout.getGeoBounds();
    // The first frame begins at x = 0 and is also the lowest, at y = 400, so it sets both bounds.
    // If the delay went uncorrected, this frame would be the one farthest off.
    EXPECT_NEAR(bounds.west, GetParam(), 0.02 * kRect.width() / 1e5);
    EXPECT_NEAR(bounds.south, -(400 + kRect.y1) / 1e5, 0.02 * kRect.width() / 1e5);
}

// The second strip starts 0.002 degrees, or 200 pixels, before the antimeridian and crosses it.
INSTANTIATE_TEST_SUITE_P(AlsoAtTheAntimeridian, GeoregisteredLayout, testing::Values(20, 179.998));

}  // namespace
}  // namespace Tarrow
