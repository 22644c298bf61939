/*
 * Drives a MetadataOptimizer from input to results, with rendered flights whose true attitudes are
 * known, and with one unchanging image for status codes and edge cases. The usual order is
 * settings, initialize, the metadata ahead of the images it belongs to, tie points after their
 * image, flush, and then fetching results until none is left. One result comes out per frame,
 * starting with the first frame that has metadata. A second initialize needs a reset, which also
 * takes the window size back to 30, so that settings are made after it.
 */
#include "quarnel/vision/MetadataOptimizer.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <sstream>

#include "quarnel/base/Assert.h"
#include "quarnel/base/Logger.h"
#include "tests/core/src/gis/geodesy/Scene.h"
#include "tests/core/src/vision/georegistration/Records.h"
#include "tests/core/src/vision/georegistration/optimizer/ScarceMemory.h"
#include "tests/support/flight/Flight.h"

namespace quarnel::vision {
namespace {

using test::Flight;
using testing::Contains;
using testing::HasSubstr;
using enum MetadataOptimizer::StatusEnum;

/// What an optimizer makes of a rendered flight.
struct FlightTest : testing::Test {
    // Plays the whole flight, then fetches both kinds of results and keeps their errors. A fatal
    // failure in here ends only this method, which is why the tests call it within
    // ASSERT_NO_FATAL_FAILURE.
    void fly(Flight& flight, int rate, int framesBetweenTiePoints = 0) {
        optimizer.setFrameRate(rate);
        const Size size(Flight::kFrameSize.getWidth() * enlargement,
                        Flight::kFrameSize.getHeight() * enlargement);
        ASSERT_EQ(optimizer.initialize(size, flight.footprint()), SUCCESS);
        flight.play([&](int frame, const Image& image, const gis::CameraMetadata& camera) {
            // Image times are rounded to microseconds, such as 33333 for frame 1 at 30 a second.
            // The results must carry exactly these.
            const std::uint64_t time = timestamps.emplace_back(std::llround(frame * 1e6 / rate));
            std::string text;
            EXPECT_EQ(optimizer.addMetadata(camera), SUCCESS);
            Image enlarged, stored;
            image.scale(enlarged, enlargement);
            if (startsDark && frame == 0) {
                // Fills the frame with grey values from 0 to 7, the same in each run because the
                // generator has a fixed seed.
                std::generate(enlarged.getBaseAddress(), enlarged.getEndAddress(),
                              [noise = std::mt19937(1)]() mutable { return noise() % 8; });
            }
            enlarged.moveOrigin(stored, origin);
            // Waiting makes the status predictable: the first frame has nothing to be registered
            // to and is pending, and each later one succeeds.
            EXPECT_EQ(optimizer.addImage(stored, time, text, true), frame == 0 ? PENDING : SUCCESS);
            if (!text.empty()) health.push_back(text);
            // Zero stands for no tie points, and testing it first also avoids a division by zero.
            if (framesBetweenTiePoints && frame % framesBetweenTiePoints == 0) {
                const Flight::Truth& truth = flight.truth()[frame];
                EXPECT_EQ(optimizer.addTiePoints(truth.ground, truth.pixels, time), SUCCESS);
            }
        });
        ASSERT_EQ(optimizer.flush(), SUCCESS);

        std::vector<test::Attitude> lowLagAttitudes, optimalAttitudes;
        for (const std::uint64_t expected : timestamps) {
            gis::CameraMetadata quick, best;
            bool isRegistered = false;
            ASSERT_EQ(optimizer.getLowLagMetadata(quick), SUCCESS);
            ASSERT_EQ(optimizer.getOptimalMetadata(best, isRegistered), SUCCESS);
            // Both queues must give the same frames in the same order, each with its own time and
            // a complete footprint.
            for (const gis::CameraMetadata& camera : {quick, best}) {
                std::uint64_t time = 0;
                ASSERT_TRUE(camera.getTimestamp(time));
                ASSERT_TRUE(camera.areFourCornersSet(true));
                ASSERT_EQ(time, expected);
            }
            lowLagAttitudes.push_back(test::attitudeOf(quick));
            optimalAttitudes.push_back(test::attitudeOf(best));
            registered.push_back(isRegistered);
        }
        gis::CameraMetadata none;
        bool unused = false;
        // Neither queue may hold more results than there were frames.
        EXPECT_EQ(optimizer.getLowLagMetadata(none), NO_METADATA);
        EXPECT_EQ(optimizer.getOptimalMetadata(none, unused), NO_METADATA);
        lowLag = flight.errorsOf(lowLagAttitudes);
        optimal = flight.errorsOf(optimalAttitudes);
    }

    // The frame at to is not counted, so that adjoining ranges do not overlap.
    double registeredShare(int from, int to) const {
        return std::count(registered.begin() + from, registered.begin() + to, true) /
               double(to - from);
    }

    /// Notes the figure for the test's report.
    static double quantile(const char* name, std::vector<double> values, double share) {
        std::ranges::sort(values);
        const double value = values.at(share * (values.size() - 1));
        RecordProperty(name, std::to_string(value));
        return value;
    }

    MetadataOptimizer optimizer;
    double enlargement = 1;
    bool startsDark = false;  ///< With a frame of nothing but noise.
    Image::OriginEnum origin = Image::TOP_LEFT;
    std::vector<std::uint64_t> timestamps;
    std::vector<bool> registered;
    std::vector<std::string> health;
    Flight::Errors lowLag, optimal;
};

TEST_F(FlightTest, SteadiesANoisyAttitude) {
    Flight flight("--seconds 40 --rate 30 --noise 0.5");
    ASSERT_NO_FATAL_FAILURE(fly(flight, 30));
    // At 30 frames a second, 40 seconds are 1200 frames, of which fewer than 12 may be
    // unregistered.
    EXPECT_GT(registeredShare(0, 1200), 0.99);
    EXPECT_LT(quantile("worst_step", optimal.frameToFrame, 1), 0.1);
    EXPECT_LT(quantile("low_lag_step", lowLag.frameToFrame, 0.95), 0.1);
    EXPECT_LT(quantile("median_error", optimal.absolute, 0.5), 0.5);
    EXPECT_THAT(health, Contains("Optimizing without tie-points"));
}

TEST_F(FlightTest, TiePointsRemoveABias) {
    Flight flight("--seconds 40 --rate 10 --noise 0.5 --bias 1");
    gis::CameraErrors errors;
    // Before any errors have been set, the query says so by returning false.
    EXPECT_FALSE(optimizer.getCameraErrors(errors));
    optimizer.setCameraErrors(errors, true);
    // A bias shared by all records does not show in the motion between frames. A tie point every
    // 30 frames, or 3 s, supplies what is needed to remove it.
    ASSERT_NO_FATAL_FAILURE(fly(flight, 10, 30));
    EXPECT_GT(registeredShare(0, 400), 0.99);
    EXPECT_LT(quantile("worst_error", optimal.absolute, 1), 0.2);
}

TEST_F(FlightTest, UsesEveryLineOfProgressiveFrames) {
    Flight flight("--seconds 40 --rate 10 --noise 0 --hill 0");
    enlargement = 1.5;  // to 540 lines, which interlaced video could have too
    // The first frame is noise, so that nothing about the video can be learned from it.
    startsDark = true;
    ASSERT_NO_FATAL_FAILURE(fly(flight, 10));
    EXPECT_LT(quantile("median_error", optimal.absolute, 0.5), 0.06);
}

TEST_F(FlightTest, TakesFramesThatAreStoredBottomUp) {
    Flight flight("--seconds 6 --rate 10");
    // Reading such rows as if they began at the top would turn the image motion upside down,
    // against the metadata.
    origin = Image::BOTTOM_LEFT;
    ASSERT_NO_FATAL_FAILURE(fly(flight, 10));
    EXPECT_EQ(registeredShare(0, 60), 1);
    EXPECT_LT(quantile("worst_step", optimal.frameToFrame, 1), 0.1);
}

TEST_F(FlightTest, SurvivesAHoverACutAndAGapInTheMetadata) {
    Flight flight("--seconds 45 --rate 10 --hover 3 18 --cut 23 --gap 30 35");
    optimizer.setWindowSize(10);
    optimizer.setOutputDelay(3);
    ASSERT_NO_FATAL_FAILURE(fly(flight, 10));
    // Frames are tenths of a second: the hover lies within the first 230, the cut is at 230, and
    // the gap runs from 300 to 350. Frames 300 to 370 have no limit of their own, which leaves 2 s
    // after the gap to recover.
    EXPECT_EQ(registeredShare(0, 230), 1);
    EXPECT_GT(registeredShare(230, 300), 0.8);
    EXPECT_GT(registeredShare(370, 450), 0.9);
    EXPECT_LT(quantile("median_step", optimal.frameToFrame, 0.5), 0.1);
    EXPECT_LT(quantile("last_error", {optimal.absolute.back()}, 1), 1.5);
}

TEST_F(FlightTest, DoesNotDependOnHowFarTheTrackerIsAhead) {
    Flight flight("--seconds 12 --rate 10 --noise 0.5 --cut 4");
    std::vector<test::Attitude> results[2];
    std::vector<std::string> news[2];
    // Plays the same flight twice, once without waiting for the tracker and once waiting for it at
    // each frame. How far the tracker has got must not change results or messages, only when they
    // arrive.
    for (const bool wait : {false, true}) {
        MetadataOptimizer each;
        each.setFrameRate(10);
        ASSERT_EQ(each.initialize(Flight::kFrameSize, flight.footprint()), SUCCESS);
        flight.play([&](int frame, const Image& image, const gis::CameraMetadata& camera) {
            std::string text;
            each.addMetadata(camera);
            if (each.addImage(image, 100000 * frame, text, wait) == SUCCESS) {
                news[wait].push_back(text);
            }
        });
        // Collects the messages that had not come out with a frame. Without these the two lists
        // could differ merely by timing.
        EXPECT_EQ(each.flush(&news[wait]), SUCCESS);
        gis::CameraMetadata camera;
        bool unused = false;
        while (each.getLowLagMetadata(camera) == SUCCESS) {
            results[wait].push_back(test::attitudeOf(camera));
        }
        while (each.getOptimalMetadata(camera, unused) == SUCCESS) {
            results[wait].push_back(test::attitudeOf(camera));
        }
    }
    EXPECT_EQ(news[0], news[1]);
    EXPECT_THAT(news[0], Contains("Optimizing without tie-points"));
    // The flight has 120 frames, and each gives a low-lag result and an optimal one.
    ASSERT_EQ(results[0].size(), 240);
    ASSERT_EQ(results[1].size(), 240);
    // In degrees. The solver's own threads add up in any order, so that it stops some 1e-6 apart.
    for (std::size_t i = 0; i < results[0].size(); ++i) {
        EXPECT_THAT(results[0][i], testing::Pointwise(testing::DoubleNear(1e-4), results[1][i]))
            << i;
    }
}

/// A camera that hovers over random grey squares.
struct MetadataOptimizerTest : testing::Test {
    MetadataOptimizerTest() {
        geodesy.initialize(gis::kGeoidFolder, &hills);
        footprint.initialize(&geodesy);
        image.setParameters(size, Image::GREYSCALE, Image::TOP_LEFT);
        for (unsigned int y = 0; y < size.getHeight(); ++y) {
            for (unsigned int x = 0; x < size.getWidth(); ++x) {
                // Gives each square of 9 by 9 pixels its own seed and so one grey. Pixel (20, 10)
                // lies in square 2 + 100 * 1 = 102; with 45 squares to a row, the factor 100 keeps
                // the numbers distinct.
                image.setGrey(x, y, std::minstd_rand((x / 9 + 100 * (y / 9)) * 2654435761u)() >> 9);
            }
        }
    }

    // Uses the index as the time in microseconds and returns the status of the last image only.
    MetadataOptimizer::StatusEnum addImages(int from, int to, bool wait = false) {
        auto status = SUCCESS;
        for (int i = from; i < to; ++i) status = optimizer.addImage(image, i, text, wait);
        return status;
    }

    // Empties the queue of optimal results, with one flag per frame that tells whether it was
    // registered.
    std::vector<bool> flushed() {
        optimizer.flush();
        std::vector<bool> flags;
        for (bool flag = false; optimizer.getOptimalMetadata(result, flag) == SUCCESS;) {
            flags.push_back(flag);
        }
        return flags;
    }

    const Size size{400, 240};
    gis::Hills hills;
    gis::Geodesy geodesy;
    gis::FourCorners footprint;
    Image image;
    std::string text;
    gis::CameraMetadata result;
    // Declared last and so destroyed first, while the footprint that initialize is given still
    // exists.
    MetadataOptimizer optimizer;
};

TEST_F(MetadataOptimizerTest, RefusesSettingsThatItCannotWorkWith) {
    gis::FourCorners flat;
    // Without a geodesy, a footprint is as useless for elevations as none at all.
    flat.initialize(nullptr);
    Mask small;
    small.setSize(10, 10);
    EXPECT_EQ(addImages(0, 1), FAILURE);
    EXPECT_EQ(optimizer.initialize(size, nullptr), MISSING_ELEVATION);
    EXPECT_EQ(optimizer.initialize(size, &flat), MISSING_ELEVATION);
    EXPECT_EQ(optimizer.initialize(size, &footprint, false, false, &small), INVALID_IMAGE);
    for (const Size& bad : {Size(0, 0), Size(400, 0), Size(359, 240)}) {
        EXPECT_EQ(optimizer.initialize(bad, &footprint), FAILURE);
    }
    const std::tuple<double, double, int> windows[] = {{-1, 10, INVALID_PARAMETERS},
                                                       {30, 2, INVALID_PARAMETERS},
                                                       {5, 2, FAILURE},
                                                       {10, 9, SUCCESS},
                                                       {10, 9, FAILURE}};
    for (const auto& [window, delay, status] : windows) {
        optimizer.setWindowSize(window);
        optimizer.setOutputDelay(delay);
        EXPECT_EQ(optimizer.initialize(size, &footprint), status) << window << ' ' << delay;
    }
    optimizer.reset();
    EXPECT_EQ(optimizer.getWindowSize(), 30);
    EXPECT_EQ(optimizer.initialize(size, &footprint), SUCCESS);
}

TEST_F(MetadataOptimizerTest, RefusesBadInputAndGoesOn) {
    ASSERT_EQ(optimizer.initialize(size, &footprint), SUCCESS);
    const std::vector<gis::GeoCoordinate> ground{{46.5, 7.5, 0}};
    EXPECT_EQ(addImages(0, 1), SUCCESS);
    // Frame 0 came before any metadata and was passed over, so that tie points find no frame of
    // that time.
    EXPECT_EQ(optimizer.addTiePoints(ground, {{1, 1}}, 0), MISSING_TIMESTAMP);
    EXPECT_EQ(optimizer.addMetadata({}), MISSING_TIMESTAMP);
    for (const Pose& bad : {Pose{.altitude = NAN}, Pose{.roll = NAN}, Pose{.verticalFOV = 0}}) {
        EXPECT_EQ(optimizer.addMetadata(bad.record()), INCOMPLETE_METADATA);
    }
    // Adds metadata and image in one call, and becomes the first frame with metadata, hence
    // pending.
    EXPECT_EQ(optimizer.optimize(result, 1, image, Pose{}.record()), PENDING);
    EXPECT_EQ(optimizer.addImage(Image(), 2, text, true), INVALID_IMAGE);
    // Frame 1 exists by now, so that these two fail for the points themselves: a pixel is missing,
    // or is not a number.
    EXPECT_EQ(optimizer.addTiePoints(ground, {}, 1), FAILURE);
    EXPECT_EQ(optimizer.addTiePoints(ground, {{NAN, 1}}, 1), FAILURE);
    EXPECT_EQ(addImages(2, 4, true), SUCCESS);
    // The frames 1, 2 and 3 have results. Frame 0 and the refused input leave no trace.
    EXPECT_EQ(flushed(), std::vector(3, true));
}

TEST_F(MetadataOptimizerTest, FlushWaitsForEveryFrame) {
    for (const int count : {0, 1, 2, 90}) {
        optimizer.reset();
        optimizer.setFrameRate(1);  // which lets only 20 frames wait
        ASSERT_EQ(optimizer.initialize(size, &footprint), SUCCESS);
        optimizer.addMetadata(Pose{}.record());
        // Does not wait, so that with 90 frames far more are handed over than may queue up, and
        // none may get lost.
        addImages(0, count);
        EXPECT_EQ(std::ssize(flushed()), count);
        // Images after a flush are accepted but give no results until the next reset.
        EXPECT_EQ(addImages(count, count + 30), SUCCESS);
        EXPECT_TRUE(flushed().empty());
    }
}

TEST_F(MetadataOptimizerTest, TracksNothingOutsideItsMask) {
    Mask mask, inUse;
    mask.setSize(size);
    mask.clear();
    EXPECT_FALSE(optimizer.getMask(inUse));
    ASSERT_EQ(optimizer.initialize(size, &footprint, false, false, &mask), SUCCESS);
    optimizer.addMetadata(Pose{}.record());
    addImages(0, 5);
    // With nothing to track no frame is registered, yet each still gives a result.
    EXPECT_EQ(flushed(), std::vector(5, false));
    EXPECT_TRUE(optimizer.getMask(inUse));
    EXPECT_EQ(inUse.getSize(), size);
}

TEST_F(MetadataOptimizerTest, MasksTheOverlayThatItFinds) {
    for (unsigned int y = 0; y < size.getHeight(); ++y) {
        for (unsigned int x = 0; x < size.getWidth(); ++x) {
            unsigned char grey = 0;
            image.getGrey(x, y, grey);
            // The left 20 columns become an even bright bar, and the rest is squeezed into 110 to
            // 173, so that it never reaches the 235 of the bar.
            image.setGrey(x, y, x < 20 ? 235 : 110 + grey / 4);
        }
    }
    ASSERT_EQ(optimizer.initialize(size, &footprint, true, true), SUCCESS);
    EXPECT_EQ(optimizer.addImage(Image(), 0, text, false), INVALID_IMAGE);
    Mask mask;
    addImages(0, 420);
    optimizer.addMetadata(Pose{}.record());
    addImages(420, 435);
    // The mask is not there yet, although 435 images have been given. Waiting on the next ones
    // lets the detection finish.
    EXPECT_FALSE(optimizer.getMask(mask));
    EXPECT_EQ(addImages(435, 440, true), SUCCESS);
    ASSERT_TRUE(optimizer.getMask(mask));
    EXPECT_FALSE(mask.getValue(10, 100));
    EXPECT_TRUE(mask.getValue(100, 100));
    // The frames from 420 on have metadata, and the 20 of them all come out, including those that
    // came in before the mask was found.
    EXPECT_EQ(flushed(), std::vector(20, true));
}

TEST_F(MetadataOptimizerTest, GoesOnWithoutAMaskWhenOverlayDetectionFails) {
    ASSERT_EQ(optimizer.initialize(size, &footprint, false, true), SUCCESS);
    {
        // Restricts memory within this block only, so that detection fails while the later
        // tracking has what it needs.
        const ScarceMemory scarce(size.getWidth() * size.getHeight());
        EXPECT_EQ(addImages(0, 1), OVERLAY_DETECTION_FAILURE);
        // The failure is told once. After that the optimizer goes on as if no detection had been
        // asked for.
        EXPECT_EQ(addImages(1, 2), SUCCESS);
    }
    addImages(2, 450);
    optimizer.addMetadata(Pose{}.record());
    EXPECT_EQ(addImages(450, 455, true), SUCCESS);
    EXPECT_EQ(flushed(), std::vector(5, true));
    Mask mask;
    EXPECT_FALSE(optimizer.getMask(mask));
}

TEST_F(MetadataOptimizerTest, AnAssertionEndsItsWorkAndLeavesTheHostsHandlerAlone) {
    struct Counter : IAssertHandler {
        void handle(const char*, const char*, std::int32_t) override { ++count; }
        int count = 0;
    } host;
    IAssertHandler* const before = SetAssertFailureHandler(&host);
    std::ostringstream log;
    Logger::setStream(&log);

    for (const bool atFlush : {false, true}) {
        optimizer.initialize(size, &footprint);
        optimizer.addMetadata(Pose{}.record());
        // A record in another vertical datum breaks a condition inside the optimizer, but only
        // once later work reaches it: adding it and the next four images still succeeds.
        gis::CameraMetadata otherDatum = Pose{.seconds = 3e-6}.record();
        otherDatum.setSensorVerticalDatum(gis::Geodesy::ELLIPSOID);
        optimizer.addMetadata(otherDatum);
        EXPECT_EQ(addImages(0, 4, true), SUCCESS);
        // The host's own assertions must reach the host's handler while the optimizer is at work.
        EXPECT_NO_THROW(ReportAssertFailure("the host's own", "host.cpp", 1));
        EXPECT_EQ(atFlush ? optimizer.flush() : addImages(4, 5, true), FAILURE);
        // After an assertion everything fails until the reset below.
        EXPECT_EQ(addImages(5, 9), FAILURE);
        optimizer.reset();
    }

    Logger::setStream(nullptr);
    // Puts the earlier handler back before host goes out of scope, and shows that the optimizer
    // had not replaced it.
    EXPECT_EQ(SetAssertFailureHandler(before), &host);
    // One call of the host's own in each of two rounds. The optimizer's assertions went to the log
    // and not to this handler.
    EXPECT_EQ(host.count, 2);
    EXPECT_THAT(log.str(),
                HasSubstr("Assert failure: md.getSensorVerticalDatum() == heightDatum_"));
}

}  // namespace
}  // namespace quarnel::vision
