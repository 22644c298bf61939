/*
 * Checks haze removal on photographs that get a synthetic haze, so that the untouched photograph
 * is the truth to measure against. One fixture holds a dehazer, which carries its region, mask and
 * estimate from one call to the next, and the tests steer that state through setROI, setMask and
 * reset. The last argument of dehaze asks for a new measurement; with false, an estimate from a
 * fitting earlier frame may serve again. Results are judged by RMS difference, against a NumPy
 * reference, or by exact equality where kept state must show or must not.
 */
#include "quarnel/vision/Dehazer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "tests/core/src/vision/enhancement/Fixtures.h"

namespace quarnel::vision {
namespace {

using namespace test;

/// A photograph under haze that thickens towards the horizon, at its top.
struct Hazy : Photo {
    explicit Hazy(std::string_view name, ColorSpaceEnum space = RGB24) : Photo(name, space) {
        constexpr double kHaze[] = {200, 208, 220};
        for (unsigned int y = 0; y < getHeight(); ++y) {
            // The share of the scene that shows through is 0.15 in the top row and nearly 0.85 in
            // the bottom one. A first byte of 100 at the top becomes 0.15 * 100 + 0.85 * 200 =
            // 185.
            const double clear = 0.15 + 0.7 * y / getHeight();
            for (unsigned int x = 0; x < getWidth(); ++x) {
                unsigned char* pixel = planes::at(*this, x, y);
                // Blends three bytes by position, whatever the channel order, and leaves a fourth,
                // the alpha, as it was. The colour space must therefore have at least three bytes
                // per pixel.
                for (int c = 0; c < 3; ++c) {
                    pixel[c] = std::lround(clear * pixel[c] + (1 - clear) * kHaze[c]);
                }
            }
        }
    }
};

// Differences of 3 and 4 over two bytes give sqrt(25 / 2), about 3.5. A shorter second image makes
// at() throw, and two empty images give NaN, which fails the comparisons made with it.
double rmsDifference(const Image& a, const Image& b) {
    const Bytes first = pixelsOf(a), second = pixelsOf(b);
    double sum = 0;
    for (std::size_t i = 0; i < first.size(); ++i) sum += std::pow(first[i] - second.at(i), 2);
    return std::sqrt(sum / first.size());
}

// GoogleTest builds a new fixture for each test, so a region, mask or estimate set in one does not
// reach the next.
struct Dehazing : testing::Test {
    Dehazing() { dehazer.initialize(); }

    Dehazer dehazer;
    Image output;
};

TEST_F(Dehazing, ClearsHazeAndLeavesClearPicturesAlone) {
    for (const char* name : {"astronaut.png", "building.jpg", "baboon.jpg"}) {
        const Photo clear(name);
        Hazy hazy(name);
        // The patches are not in the reference photograph, so they count in the error both before
        // and after.
        for (int y : {60, 200, 340}) hazy.clear({40, y, {60, 9}});  // such as burned-in text
        ASSERT_TRUE(dehazer.dehaze(output, hazy, true));
        const double before = rmsDifference(hazy, clear), after = rmsDifference(output, clear);
        RecordProperty(name, std::to_string(before) + " to " + std::to_string(after));
        EXPECT_LT(after, before * 0.5) << name;
        // The opposite risk: a picture without added haze may change by less than 4 levels RMS.
        ASSERT_TRUE(dehazer.dehaze(output, clear, true));
        EXPECT_LT(rmsDifference(output, clear), 4) << name;
    }
}

TEST_F(Dehazing, ClearsWholeFramesOfAnySizeByDefault) {
    for (const char* name : {"astronaut.png", "building.jpg"}) {
        const Hazy hazy(name);
        ASSERT_TRUE(dehazer.dehaze(output, hazy, false));
        // Strips of 20 columns at the left and right edges are judged alone, because a fault there
        // would hardly move the average of a whole frame. The cast keeps the subtraction signed
        // and the list of one type.
        for (int x : {0, static_cast<int>(hazy.getWidth()) - 20}) {
            Image before, after, truth;
            const Rectangle side(x, 0, {20, hazy.getHeight()});
            ASSERT_TRUE(hazy.clip(before, side) && output.clip(after, side) &&
                        Photo(name).clip(truth, side));
            EXPECT_LT(rmsDifference(after, truth), 0.6 * rmsDifference(before, truth)) << name;
        }
    }
}

TEST_F(Dehazing, EqualsNumPyInsideTheRegionAndCopiesTheRest) {
    const Rectangle region(30, 50, {400, 300});
    Hazy withAlpha("aero1.jpg", Image::BGRA32);
    // The reference must be computed first, as the frame is then dehazed in place. Its bytes
    // include the noisy alpha, so a changed alpha would show too.
    const Bytes expected = byNumPy("dehaze", withAlpha, region);
    ASSERT_TRUE(dehazer.setROI(region));
    ASSERT_TRUE(dehazer.dehaze(withAlpha, withAlpha, true));
    EXPECT_LE(largestDifference(pixelsOf(withAlpha), expected), 1);
}

TEST_F(Dehazing, AMaskHidesPixelsFromEveryStep) {
    Hazy frame("aero1.jpg", Image::RGBA32);
    frame.clear({0, 0, {100, 480}});
    Image expected;
    // The expected picture comes from a region that leaves out the first 100 columns; the mask
    // below has to give the same result for the whole frame.
    ASSERT_TRUE(dehazer.setROI({100, 0, {540, 480}}));
    ASSERT_TRUE(dehazer.dehaze(expected, frame, true));

    Mask mask;
    ASSERT_TRUE(mask.setSize(frame.getSize()));
    // One byte per pixel: the first 100 of each row get the half-way value 128, which must count
    // as hidden for the comparison to hold.
    for (unsigned int y = 0; y < 480; ++y) std::fill_n(planes::row(mask.getImage(), y), 100, 128);
    // The region set above is still in force and has to be widened, or the mask would have nothing
    // to hide.
    ASSERT_TRUE(dehazer.setROI(planes::bounds(frame)));
    ASSERT_TRUE(dehazer.setMask(mask));
    ASSERT_TRUE(dehazer.dehaze(output, frame, true));
    EXPECT_TRUE(samePixels(output, expected));

    // With each pixel hidden there is nothing to measure, yet the call has to succeed and copy the
    // frame.
    mask.clear();
    ASSERT_TRUE(dehazer.setMask(mask));
    ASSERT_TRUE(dehazer.dehaze(output, frame, true));
    EXPECT_TRUE(samePixels(output, frame));
}

TEST_F(Dehazing, KeepsItsEstimateOnlyForFramesOfTheSameKind) {
    const Hazy first("aero1.jpg"), second("aero3.jpg"), larger("building.jpg");
    const Rectangle usual(10, 10, {300, 300});
    // Measures the first frame, then dehazes the next one without and with a new measurement. If
    // the two outputs differ, the former must have used the kept estimate, which works because the
    // scenes differ.
    const auto reuses = [&](const Image& next, const Rectangle& region) {
        EXPECT_TRUE(dehazer.setROI(usual));
        EXPECT_TRUE(dehazer.dehaze(output, first, true));
        EXPECT_TRUE(dehazer.setROI(region));
        EXPECT_TRUE(dehazer.dehaze(output, next, false));
        const Bytes kept = pixelsOf(output);
        EXPECT_TRUE(dehazer.dehaze(output, next, true));
        return kept != pixelsOf(output);
    };
    EXPECT_TRUE(reuses(second, usual));
    EXPECT_TRUE(reuses(second, {10, 20, {300, 300}})) << "the region follows something";
    EXPECT_FALSE(reuses(larger, usual));
    EXPECT_FALSE(reuses(Hazy("aero3.jpg", Image::BGR24), usual));
}

TEST_F(Dehazing, DoesNotFlickerWhenEachFrameIsMeasured) {
    const Hazy sharp("aero1.jpg");
    Hazy soft("aero1.jpg");  // as a codec leaves every other frame
    // The views share memory with the images, so the blur is written straight into the soft frame.
    cv::GaussianBlur(planes::view(sharp), planes::view(soft), {3, 3}, 0.5);
    // Whichever frame is measured, the sharp one is dehazed last, so outputs can differ only
    // through the estimate.
    const auto dehazed = [&](const Image& measured) {
        EXPECT_TRUE(dehazer.dehaze(output, measured, true));
        EXPECT_TRUE(dehazer.dehaze(output, sharp, false));
        return pixelsOf(output);
    };
    const Bytes first = dehazed(sharp);
    EXPECT_TRUE(dehazed(soft) == first);
    // Without the earlier estimate the soft frame yields a slightly different one, which proves
    // that the equality above comes from holding on to the old estimate.
    dehazer.reset();
    EXPECT_FALSE(dehazed(soft) == first);
    dehazed(Photo("aero3.jpg"));
    EXPECT_TRUE(dehazed(sharp) == first) << "another scene is measured anew";
}

TEST_F(Dehazing, RefusesWhatDoesNotFitUntilReset) {
    const auto frame = Picture::noise({40, 10}, Image::GREYSCALE);
    EXPECT_FALSE(Dehazer().dehaze(output, frame, true));
    EXPECT_FALSE(dehazer.setROI({-1, 0, {4, 4}}));
    EXPECT_FALSE(dehazer.dehaze(output, Image(), true));
    EXPECT_TRUE(dehazer.dehaze(output, frame, true));
    EXPECT_EQ(output.getColorSpace(), Image::RGB24);

    Mask mask;
    // One row more than the frame has. Mask and region are accepted when set and refused only once
    // a frame shows that they do not fit.
    ASSERT_TRUE(mask.setSize(40, 11));
    ASSERT_TRUE(dehazer.setMask(mask));
    EXPECT_FALSE(dehazer.dehaze(output, frame, true));
    dehazer.reset();
    // Columns 1 to 40 of a frame whose last column is 39.
    ASSERT_TRUE(dehazer.setROI({1, 0, {40, 10}}));
    EXPECT_FALSE(dehazer.dehaze(output, frame, true));
    dehazer.reset();
    const Picture black({40, 10}, Image::RGB24, {0});
    ASSERT_TRUE(dehazer.dehaze(output, black, false));
    EXPECT_TRUE(samePixels(output, black));
}

}  // namespace
}  // namespace quarnel::vision
