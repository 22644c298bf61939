/*
 * Checks the blob detector on synthetic bells, single pixels and photographs: where blobs are
 * found, their sign, scale and response, and the descriptors that go with them. Two Python scripts
 * recompute maxima and descriptors from the same pixels as an independent reference. The fixture's
 * detector replaces the list of blobs on success, so tests that compare two pictures copy the list
 * in between. The threshold is shared as well, because the detector may rewrite it to satisfy
 * limits on the count.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "quarnel/vision/FeatureDetector.h"
#include "tests/core/src/image/Pictures.h"
#include "tests/support/Process.h"
#include "tests/support/frames/Frames.h"

namespace quarnel::vision {
namespace {

using test::GreyFrame;
using Features = std::list<Feature>;

// The list must not be empty, since the result of the search is dereferenced unchecked. The
// reference points into the list and holds only as long as the list keeps its elements.
const Feature& nearestTo(const Features& features, const Point<double>& position) {
    return *std::ranges::min_element(
        features, {}, [&](const Feature& f) { return (f.getPosition() - position).getLength(); });
}

// A round bump that is 1 at its centre and about 0.61 at a distance of one sigma.
double bell(double dx, double dy, double sigma) {
    return std::exp(-(dx * dx + dy * dy) / (2 * sigma * sigma));
}

struct Blobs : testing::Test {
    Blobs() { detector.initialize(); }

    // A limit of 0 sets no bound on the count. The call may change the threshold field, and the
    // next call then starts from the changed value.
    bool detect(const Image& image, const Rectangle& region, unsigned int minimum = 0,
                unsigned int maximum = 0) {
        return detector.detectBlobs(blobs, image, region, threshold, minimum, maximum, true, false,
                                    false, true);
    }

    FeatureDetector detector;
    Features blobs;
    double threshold = 0.0002;
};

TEST_F(Blobs, PlantedOnesAreFoundWithTheirSignAndScale) {
    const struct {
        double x, y, sigma, contrast;
    } planted[] = {{80.3, 70.6, 3, 100},
                   {250.7, 90.2, 5, -100},
                   {120.4, 260.5, 8, 90},
                   {290.0, 270.9, 14, -90}};
    const GreyFrame scene({420, 400}, [&](int x, int y) {
        double grey = 128;
        // Bumps are added to a mid grey, so that those of negative contrast have room to go dark.
        // The centres are fractions, to test positions finer than a pixel.
        for (const auto& p : planted) grey += p.contrast * bell(x - p.x, y - p.y, p.sigma);
        return grey;
    });
    // The region does not start at the origin, yet positions have to come back in coordinates of
    // the whole picture.
    ASSERT_TRUE(detect(scene, {11, 6, {400, 390}}));
    for (const auto& p : planted) {
        const Feature& blob = nearestTo(blobs, {p.x, p.y});
        EXPECT_LT(std::hypot(blob.getU() - p.x, blob.getV() - p.y), 1) << p.sigma;
        // The sign is 1 for a dark blob and -1 for a bright one.
        EXPECT_EQ(blob.getContrastSign(), p.contrast < 0 ? 1 : -1);
        // Scale follows sigma at a ratio of about 0.7: for a sigma of 5, between 2.9 and 4.1 is
        // accepted.
        EXPECT_NEAR(blob.getScale() / p.sigma, 0.7, 0.12);
        EXPECT_EQ(blob.getType(), 1U);
    }
}

TEST_F(Blobs, ResponseIsTheDeterminantOfTheBoxFilters) {
    // One white pixel under the 9 x 9 filter: both second derivatives are -2, the mixed one 0.
    const GreyFrame dot({17, 17}, [](int x, int y) { return x == 7 && y == 7 ? 255 : 0; });
    // Nine white pixels in place of one make both derivatives nine times as large.
    const GreyFrame square({17, 17}, [](int x, int y) {
        return std::abs(x - 7) <= 1 && std::abs(y - 7) <= 1 ? 255 : 0;
    });
    for (const auto& [image, pixels] : {std::pair(&dot, 1), std::pair(&square, 9)}) {
        ASSERT_TRUE(detector.detectBlobs(blobs, *image, 0.0, false, false, false, false));
        ASSERT_EQ(blobs.size(), 1U);
        // The sums are divided by the filter's 81 pixels before they are multiplied: (2 / 81)^2 is
        // about 0.00061 for the dot, and (18 / 81)^2 about 0.049 for the square.
        EXPECT_NEAR(blobs.front().getValue(), std::pow(2.0 * pixels / 81, 2), 1e-12);
    }
}

TEST_F(Blobs, AreThoseThatNumPyFinds) {
    Image part;
    ASSERT_TRUE(GreyFrame("aero1.jpg").clip(part, 200, 150, {231, 204}));
    ASSERT_TRUE(detect(part, {0, 0, part.getSize()}));
    ASSERT_GT(blobs.size(), 100U);
    const test::Bytes pixels = test::pixelsOf(part);
    // The script gets the width of the clipped part and the threshold, which must equal the
    // fixture's.
    std::istringstream expected(test::runPython("tests/core/src/vision/features/blob_maxima.py",
                                                test::words("231 0.0002"),
                                                std::string(pixels.begin(), pixels.end())));
    double value = 0;
    for (const Feature& b : blobs) {
        // Five numbers per blob are read in this order, so both sides must also list the blobs in
        // the same order.
        for (double found :
             {b.getU(), b.getV(), b.getScale(), b.getValue(), 1.0 * b.getContrastSign()}) {
            ASSERT_TRUE(expected >> value);
            ASSERT_NEAR(found, value, 1e-8);
        }
    }
    // Reading must fail now, or the script found more blobs than the detector.
    EXPECT_FALSE(expected >> value);
}

TEST_F(Blobs, OrientedDescriptorsSurviveATurn) {
    const GreyFrame photo("aero1.jpg");
    for (const double degrees : {40, 90, 200}) {
        const Homography turn = test::motionOf(photo, degrees, 1, 0, 0);
        // Keeps up to 600 blobs in the turned picture but 400 in the upright one, so that a twin
        // is less likely to be missing merely because it ranks a little lower.
        ASSERT_TRUE(detect(GreyFrame(photo, turn), photo.bounds(), 0, 600));
        const Features turned = blobs;
        ASSERT_TRUE(detect(photo, photo.bounds(), 0, 400));

        int repeated = 0, recognised = 0, aligned = 0, alignedAndRecognised = 0;
        for (const Feature& blob : blobs) {
            const Point<double> there = turn * blob.getPosition();
            const Feature& twin = nearestTo(turned, there);
            // No blob within 1.5 pixels of the expected place means that this one was not found
            // again, and it says nothing about descriptors.
            if ((twin.getPosition() - there).getLength() > 1.5) continue;
            // Compares addresses: the closest descriptor among all turned blobs must belong to the
            // very blob that is closest in place.
            const bool isNearest =
                &twin == &*std::ranges::min_element(turned, {}, [&](const Feature& f) {
                    return blob.getDescriptorDistance(f);
                });
            const double missedTurn =
                twin.getOrientation() - blob.getOrientation() - std::atan2(turn(1, 0), turn(0, 0));
            // The cosine takes care of full turns: an error of 2 pi - 0.1 counts as 0.1. The limit
            // of 0.2 radians is about 11 degrees.
            const bool isAligned = std::cos(missedTurn) > std::cos(0.2);
            ++repeated;
            recognised += isNearest;
            aligned += isAligned;
            alignedAndRecognised += isAligned && isNearest;
        }
        EXPECT_GT(repeated, 80) << degrees;
        // Most misses are small round blobs, whose direction tips over at the least change. With
        // the responses turned the wrong way, under a tenth are recognised.
        EXPECT_GT(aligned, 0.5 * repeated) << degrees;
        // Alignment is judged first because a descriptor sampled in the wrong direction cannot be
        // expected to match. Of 100 repeated blobs with 60 aligned, more than 48 of those must be
        // recognised.
        EXPECT_GT(alignedAndRecognised, 0.8 * aligned) << degrees;
        EXPECT_GT(recognised, 0.55 * repeated) << degrees;
    }
}

TEST_F(Blobs, DescriptorsAreTheSameUpsideDown) {
    // The sizes put the samples of both pictures in the same places.
    const GreyFrame photo("aero1.jpg");
    const auto grey = [&](int x, int y) {
        unsigned char value = 0;
        photo.getGrey(x, y, value);
        return double(value);
    };
    const GreyFrame upright({201, 201}, grey);
    // Mirrors both axes, a half turn about (100, 100). With 201 pixels a side, 0 to 200 maps onto
    // itself and no pixel needs interpolation.
    const GreyFrame turned({201, 201}, [&](int x, int y) { return grey(200 - x, 200 - y); });
    ASSERT_TRUE(detect(turned, turned.bounds()));
    const Features twins = blobs;
    ASSERT_TRUE(detect(upright, upright.bounds()));
    std::vector<double> distances;
    for (const Feature& blob : blobs) {
        const Point<double> there(200 - blob.getU(), 200 - blob.getV());
        distances.push_back(blob.getDescriptorDistance(nearestTo(twins, there)));
    }
    ASSERT_GT(distances.size(), 100U);
    // Puts the median in the middle without sorting the rest. The median lets a few blobs without
    // a true twin pass, where a maximum would not.
    std::ranges::nth_element(distances, distances.begin() + distances.size() / 2);
    EXPECT_LT(distances[distances.size() / 2], 0.01);
}

TEST_F(Blobs, DescriptorsAreThoseThatNumPySums) {
    Image part;
    ASSERT_TRUE(GreyFrame("aero1.jpg").clip(part, 200, 150, {150, 120}));
    const test::Bytes pixels = test::pixelsOf(part);
    for (const bool orientation : {true, false}) {
        // Equal limits of 20 make the detector settle on exactly that many blobs, which keeps the
        // list for the script short.
        ASSERT_TRUE(detector.detectBlobs(blobs, part, {0, 0, part.getSize()}, threshold, 20, 20,
                                         orientation, true, false, true));
        std::ostringstream arguments;
        // 17 significant digits carry a double through text unchanged, so the script samples at
        // precisely the same places.
        arguments.precision(17);
        arguments << part.getWidth() << (orientation ? " turned" : " upright");
        for (const Feature& b : blobs) {
            arguments << ' ' << b.getU() << ' ' << b.getV() << ' ' << b.getScale();
        }
        std::istringstream expected(test::runPython(
            "tests/core/src/vision/features/blob_reference.py", test::words(arguments.str()),
            std::string(pixels.begin(), pixels.end())));
        // The script answers for each blob with its orientation and then its descriptor values, in
        // the order in which the blobs were sent.
        for (const Feature& blob : blobs) {
            double value = 0;
            ASSERT_TRUE(expected >> value);
            ASSERT_NEAR(blob.getOrientation(), value, 1e-9);
            for (double found : blob.getDescriptor()) {
                ASSERT_TRUE(expected >> value);
                ASSERT_NEAR(found, value, 1e-9) << orientation;
            }
        }
    }
}

TEST_F(Blobs, DescriptorLayoutIsColumnsFirstAndSplitsOnRunningSums) {
    // A bright blob: the grey level rises towards it in each of the four inner cells.
    const GreyFrame scene({200, 200}, [](int x, int y) { return 200 * bell(x - 102, y - 102, 5); });
    ASSERT_TRUE(detector.detectBlobs(blobs, scene, 0.001, false, false, false, false));
    ASSERT_FALSE(blobs.empty());
    // A copy, as the next detection replaces the list.
    const std::vector<double> plain = blobs.front().getDescriptor();
    ASSERT_TRUE(detector.detectBlobs(blobs, scene, 0.001, false, true, false, false));
    const std::vector<double> extended = blobs.front().getDescriptor();
    ASSERT_EQ(plain.size(), 64U);
    ASSERT_EQ(extended.size(), 128U);
    EXPECT_EQ(blobs.front().getOrientation(), 0);

    // A cell's index is its column * 4 + its row, with rows counted downwards: 6 is column 1, row
    // 2, and 9 is column 2, row 1. Counted rows first, the two would trade places and the signs
    // below would be reversed.
    constexpr int kLeftBelow = 6, kRightAbove = 9;
    // Each cell holds four numbers, starting with the sums of the horizontal and the vertical
    // change. Left of and below the blob the grey rises to the right and upwards, hence plus and
    // minus.
    ASSERT_TRUE(plain[4 * kLeftBelow] > 0);
    EXPECT_TRUE(plain[4 * kLeftBelow + 1] < 0);
    ASSERT_TRUE(plain[4 * kRightAbove] < 0);
    EXPECT_TRUE(plain[4 * kRightAbove + 1] > 0);
    for (int i = 0; i < 64; ++i) {
        // The extended layout has eight numbers per cell, with the two parts of each plain number
        // four apart. Plain number 25 is cell 6, number 1, and splits into 49 and 53.
        const int first = i / 4 * 8 + i % 4;
        EXPECT_NEAR(extended[first] + extended[first + 4], plain[i], 1e-12);
    }
    EXPECT_GT(extended[8 * kLeftBelow + 4], extended[8 * kLeftBelow]);

    ASSERT_TRUE(detector.detectBlobs(blobs, scene, 0.001, false, false, true, false));
    // Number 2 belongs to cell 0, a corner of the grid, where the plain layout sees little of the
    // blob.
    EXPECT_GT(blobs.front().getDescriptor()[2], 10 * plain[2]) << "outer cells lie nearer";
}

TEST_F(Blobs, ThresholdAdaptsToTheCounts) {
    const GreyFrame photo("aero1.jpg");
    ASSERT_TRUE(detect(photo, photo.bounds(), 0, 5));
    EXPECT_EQ(blobs.size(), 5U);
    // The upper limit cuts the list to the strongest and leaves the threshold alone.
    EXPECT_EQ(threshold, 0.0002);
    EXPECT_TRUE(std::ranges::is_sorted(blobs, std::greater(), &Feature::getValue));

    // Starts from the strongest response, which too few blobs reach, so that the lower limit
    // forces the detector to reduce the threshold. It then reports the response of the weakest
    // blob kept.
    const double strongest = threshold = blobs.front().getValue();
    ASSERT_TRUE(detect(photo, photo.bounds(), 100, 300));
    EXPECT_EQ(blobs.size(), 300U);
    EXPECT_EQ(threshold, blobs.back().getValue());

    threshold = strongest;
    // So many blobs cannot be found. The call fails and must leave both the list and the threshold
    // as they were.
    EXPECT_FALSE(detect(photo, photo.bounds(), 100000, 0));
    EXPECT_EQ(blobs.size(), 300U);
    EXPECT_EQ(threshold, strongest);
}

TEST_F(Blobs, NothingOutsideTheRegionOrFromAnEarlierFrameMatters) {
    const GreyFrame photo("aero1.jpg");
    const Rectangle region(200, 150, {150, 120});
    Image part;
    ASSERT_TRUE(photo.clip(part, region));
    ASSERT_TRUE(detect(part, {0, 0, region.getSize()}));
    const Features alone = blobs;
    // Fills the detector with results from the whole photograph, so that anything left over would
    // disturb the next call.
    ASSERT_TRUE(detect(photo, photo.bounds(), 0, 1));
    ASSERT_TRUE(detect(photo, region));
    ASSERT_GT(alone.size(), 20U);
    // Both lists must have the same length and order. Columns differ by the region's left edge,
    // 200, while the responses have to be equal to the last bit.
    EXPECT_TRUE(std::ranges::equal(blobs, alone, [](const Feature& a, const Feature& b) {
        return std::abs(a.getU() - 200 - b.getU()) < 1e-9 && a.getValue() == b.getValue() &&
               a.getDescriptorDistance(b) < 0.3;
    }));
}

TEST_F(Blobs, StayClearOfTheMask) {
    const GreyFrame photo("aero1.jpg");
    Mask mask;
    mask.setSize(photo.getSize());
    mask.clear({320, 0, {320, 480}});
    const auto detectMasked = [&] {
        return detector.detectBlobs(blobs, photo, {30, 20, {600, 400}}, mask, threshold, 0, 0,
                                    false, false, false, true);
    };
    ASSERT_TRUE(detectMasked());
    EXPECT_GT(blobs.size(), 100U);
    // It is the filter's reach, nine scales from the centre, that must stay out of the hidden
    // half, not just the centre: a blob of scale 4 has to lie left of column 285.
    for (const Feature& blob : blobs) EXPECT_LT(blob.getU() + 9 * blob.getScale(), 321);
    // The mask must have the size of the frame, not merely cover a part of it.
    mask.setSize(320, 240);
    EXPECT_FALSE(detectMasked());
}

TEST_F(Blobs, OneMaskedPixelUnderTheFilterIsEnough) {
    const GreyFrame scene({200, 200}, [](int x, int y) { return 200 * bell(x - 100, y - 100, 8); });
    Mask mask;
    mask.setSize(scene.getSize());
    const auto isFound = [&] {
        EXPECT_TRUE(detector.detectBlobs(blobs, scene, scene.bounds(), mask, threshold, 0, 0, false,
                                         false, false, true));
        return std::ranges::any_of(blobs, [](const Feature& blob) {
            return std::hypot(blob.getU() - 100, blob.getV() - 100) < 2;
        });
    };
    // Shows first that the blob is found while the mask hides nothing; otherwise its absence below
    // would prove little.
    EXPECT_TRUE(isFound());
    mask.clear({103, 103, {1, 1}});  // Between the descriptor's samples.
    EXPECT_FALSE(isFound());
}

TEST_F(Blobs, SmallRegionsAreRefusedEveryTime) {
    const GreyFrame flat({40, 400}, [](int, int) { return 90; });
    const Rectangle outside(500, 0, {20, 20});
    EXPECT_FALSE(FeatureDetector().detectBlobs(blobs, flat, 0.0, false, false, false, false));
    EXPECT_TRUE(detect(flat, outside));
    EXPECT_FALSE(detect(flat, {0, 0, {16, 400}}));
    // Asked twice because a refusal must not leave a state behind that lets the same region pass
    // the next time.
    EXPECT_FALSE(detect(flat, {0, 0, {16, 400}}));
    threshold = -1;
    // The smallest region accepted, 17 x 17, placed so that it ends exactly at the right and lower
    // edges: 23 + 17 = 40 and 383 + 17 = 400.
    EXPECT_TRUE(detect(flat, {23, 383, {17, 17}}));
    // A flat picture has no maxima, so even a threshold below zero lets nothing through.
    EXPECT_TRUE(blobs.empty());
    EXPECT_FALSE(detect(flat, outside));
}

}  // namespace
}  // namespace quarnel::vision
