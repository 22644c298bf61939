/*
 * Runs the georegister program on a synthetic flight and checks its report against the truth the
 * flight carries. A Python script turns the output into columns, read frame by frame into
 * positions, which are compared with the true centres, and attitudes, which are judged by their
 * change between frames. Exit statuses and complaints are checked apart from that.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/flight/Flight.h"

namespace quarnel::test {
namespace {

ProcessResult georegister(Arguments arguments) {
    arguments.insert(arguments.begin(), buildPath("bin/georegister"));
    return Process(arguments).wait();
}

TEST(GeoregisterTest, PrintsEachFrameWithItsCorrection) {
    // The gap lasts 0.5 s at 10 frames a second, so frames 0 to 4 go without metadata. Change this
    // together with the flight's options.
    constexpr int kFirstWithMetadata = 5;
    constexpr double kTolerance =
        60;  // metres: the middle of a footprint is not what its centre shows
    const Flight flight("--seconds 12 --rate 10 --gap 0 0.5 --unknown-height");
    for (const Arguments& arguments :
         {Arguments{flight.video(), "--dted", flight.terrain()}, Arguments{flight.video()}}) {
        const ProcessResult result = georegister(arguments);
        ASSERT_EQ(result.status, 0) << result.errors;
        std::istringstream columns(
            runPython("tests/examples/georegister/columns.py", {}, result.output));
        std::vector<Attitude> attitudes;
        for (int frame = 0, registered = 0; columns >> frame >> registered;) {
            ASSERT_EQ(frame, std::ssize(attitudes));
            EXPECT_EQ(registered, frame >= kFirstWithMetadata);
            // emplace_back returns the new attitude by reference, so the angles are read in place;
            // the size check above has to come before it.
            for (double& angle : attitudes.emplace_back()) columns >> angle;
            double longitude = 0, latitude = 0;
            columns >> longitude >> latitude;
            const gis::GeoCoordinate& centre = flight.truth().at(frame).ground.at(4);
            // Taking the true altitude for both points leaves only the horizontal error in the
            // distance.
            const gis::GeoCoordinate found(latitude, longitude, centre.getAltitude());
            if (registered) {
                EXPECT_LT(gis::Geodesy::getEllipsoidDistance(found, centre), kTolerance) << frame;
            }
        }
        const std::vector<double> steps = flight.errorsOf(attitudes).frameToFrame;
        // Drops the first 5 + 1 values, so the limit applies only once metadata has set in.
        EXPECT_THAT(std::vector(steps.begin() + kFirstWithMetadata + 1, steps.end()),
                    testing::Each(testing::Lt(0.2)));
    }
}

TEST(GeoregisterTest, SaysWhatIsWrong) {
    // The gap of 1 s outlasts the 0.5 s of flight, which leaves the last case without a pose.
    const Flight flight("--seconds 0.5 --rate 10 --gap 0 1");
    const TemporaryDirectory empty;
    const std::tuple<Arguments, int, const char*> cases[] = {
        {{}, 2, "usage"},
        {{empty / "absent.ts"}, 1, "absent.ts"},
        {{flight.video(), "--dted", empty.path()}, 1, "no DTED"},
        {{flight.video(), "--geoid", empty.path()}, 1, "no EGM2008"},
        {{flight.video()}, 1, "no frame has a camera pose"},
    };
    for (const auto& [arguments, status, complaint] : cases) {
        const ProcessResult result = georegister(arguments);
        EXPECT_EQ(result.status, status) << complaint;
        EXPECT_THAT(result.errors, testing::HasSubstr(complaint));
    }
}

}  // namespace
}  // namespace quarnel::test
