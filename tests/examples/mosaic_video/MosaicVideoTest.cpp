/*
 * Runs mosaic_video on synthetic flights, on altered copies of them and on input that gives no
 * mosaic. Where the metadata places a mosaic, a .pgw file stands next to the picture, so its
 * presence or absence tells whether the mosaic is georegistered. Several tests run the program
 * again on the same folder to see that old results are replaced and foreign files are kept.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <sstream>

#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"

namespace quarnel::test {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

TEST(MosaicVideo, PutsTheSyntheticFlightWhereItsFieldsAre) {
    const TemporaryDirectory folder;
    const std::string flight = folder / "flight.ts", bare = folder / "bare.ts";
    const std::string program = buildPath("bin/mosaic_video");
    run({buildPath("bin/make_flight"), flight});
    EXPECT_THAT(run({program, flight, folder / "out"}), EndsWith(", georegistered\n"));

    // Both stay 0 if the script prints nothing that can be read, and the checks below then fail.
    double count = 0, share = 0;
    std::istringstream(
        runPython("tests/examples/mosaic_video/find_tracks.py", {folder / "out/mosaic_0.png"})) >>
        count >> share;
    EXPECT_GT(count, 4000);
    EXPECT_GT(share, 0.8);

    // Mapping only the video drops the metadata. The output folder is the same as before, so the
    // .pgw of the first run has to disappear.
    run({"ffmpeg", "-v", "error", "-i", flight, "-map", "0:v", "-c", "copy", "-t", "1", bare});
    EXPECT_THAT(run({program, bare, folder / "out"}), testing::Not(HasSubstr("georegistered")));
    EXPECT_FALSE(std::filesystem::exists(folder / "out/mosaic_0.pgw"));
}

TEST(MosaicVideo, ShowsWhatTheMetadataDoesNotPlace) {
    const TemporaryDirectory folder;
    const std::string flight = folder / "flight.ts", slow = folder / "slow.ts";
    run({buildPath("bin/make_flight"), flight});
    // The video goes on for twelve seconds after the KLV. Mirrored, the ground passes for another.
    run({"ffmpeg", "-v", "error", "-i", flight, "-map", "0:v", "-map", "0:d", "-c:d", "copy", "-vf",
         "setpts=5*PTS,hflip=enable=gt(t\\,4)", "-q:v", "2", slow});

    const ProcessResult result =
        Process({buildPath("bin/mosaic_video"), slow, folder.path()}).wait();
    EXPECT_EQ(result.status, 0);
    EXPECT_THAT(result.errors, HasSubstr("does not place all"));
    EXPECT_TRUE(std::filesystem::exists(folder / "mosaic_0.pgw"));
    EXPECT_TRUE(std::filesystem::exists(folder / "mosaic_1.png"));
    EXPECT_FALSE(std::filesystem::exists(folder / "mosaic_1.pgw"));

    // The next run takes the place of this one, and of nothing else.
    writeText(folder / "mosaic_2.png", "mine");
    run({buildPath("bin/mosaic_video"), flight, folder.path()});
    EXPECT_FALSE(std::filesystem::exists(folder / "mosaic_1.png"));
    EXPECT_EQ(readText(folder / "mosaic_2.png"), "mine");

    // A full disk leaves no damaged pictures.
    const std::string command = "trap '' XFSZ; ulimit -f 8; exec " + buildPath("bin/mosaic_video");
    EXPECT_NE(Process({"sh", "-c", command + ' ' + flight + ' ' + folder.path()}).wait().status, 0);
    // The good picture of the run before must not remain either, as it would pass for the result
    // of this one.
    EXPECT_FALSE(std::filesystem::exists(folder / "mosaic_0.png"));
}

TEST(MosaicVideo, PlacesEachOfSeveralJoinedRecordings) {
    const TemporaryDirectory folder;
    const std::string flight = folder / "flight.ts", joined = folder / "joined.ts";
    run({buildPath("bin/make_flight"), flight});
    // The second copy repeats the times of the first, so the clock jumps back at the joint.
    writeText(joined, readText(flight) + readText(flight));
    const ProcessResult result =
        Process({buildPath("bin/mosaic_video"), joined, folder.path()}).wait();
    EXPECT_THAT(result.errors, testing::Not(HasSubstr("does not place all")));
    EXPECT_TRUE(std::filesystem::exists(folder / "mosaic_0.pgw"));
}

TEST(MosaicVideo, SaysWhyThereIsNoMosaic) {
    const TemporaryDirectory folder;
    const Clip foreign(randomBytes(100'000, 1));
    // A uniform grey offers no detail by which to register frames.
    const Clip blank({.options = "-vf geq=128:128:128"});
    const std::pair<std::string, const char*> cases[] = {
        {"--help", "usage"},
        {"/no/such/file", "no such file"},
        {foreign.path(), "not an MPEG transport stream"},
        {blank.path(), "no two frames could be registered"},
    };
    for (const auto& [input, reason] : cases) {
        const ProcessResult result =
            Process({buildPath("bin/mosaic_video"), input, folder.path()}).wait();
        EXPECT_NE(result.status, 0);
        EXPECT_THAT(result.errors, HasSubstr(reason));
    }
    // Checked once after the loop: none of the failed runs may leave a file behind.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

}  // namespace
}  // namespace quarnel::test
