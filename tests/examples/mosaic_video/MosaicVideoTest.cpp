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

    double count = 0, share = 0;
    std::istringstream(
        runPython("tests/examples/mosaic_video/find_tracks.py", {folder / "out/mosaic_0.png"})) >>
        count >> share;
    EXPECT_GT(count, 4000);
    EXPECT_GT(share, 0.8);

    run({"ffmpeg", "-v", "error", "-i", flight, "-map", "0:v", "-c", "copy", "-t", "1", bare});
    EXPECT_THAT(run({program, bare, folder / "out"}), testing::Not(HasSubstr("georegistered")));
    EXPECT_FALSE(std::filesystem::exists(folder / "out/mosaic_0.pgw"));
}

/// Drops the KLV from all but the first `length` bytes of a transport stream.
std::string withKlvEndingAt(const std::string& stream, std::size_t length) {
    constexpr std::size_t kPacket = 188;
    const auto pidAt = [&](std::size_t at) {
        return (stream[at + 1] & 0x1F) << 8 | (stream[at + 2] & 0xFF);
    };
    const int klv = pidAt(stream.find("\x06\x0E\x2B\x34") / kPacket * kPacket);
    std::string result;
    for (std::size_t at = 0; at < stream.size(); at += kPacket) {
        if (at < length || pidAt(at) != klv) result.append(stream, at, kPacket);
    }
    return result;
}

TEST(MosaicVideo, ShowsWhatTheMetadataDoesNotPlace) {
    const TemporaryDirectory folder;
    const std::string flight = folder / "flight.ts";
    run({buildPath("bin/make_flight"), flight});
    const std::string whole = readText(flight);
    writeText(flight, withKlvEndingAt(whole, whole.size() / 2));

    const ProcessResult result =
        Process({buildPath("bin/mosaic_video"), flight, folder.path()}).wait();
    EXPECT_EQ(result.status, 0);
    EXPECT_THAT(result.errors, HasSubstr("does not place all"));
    EXPECT_TRUE(std::filesystem::exists(folder / "mosaic_0.pgw"));
    EXPECT_TRUE(std::filesystem::exists(folder / "mosaic_1.png"));
    EXPECT_FALSE(std::filesystem::exists(folder / "mosaic_1.pgw"));
}

TEST(MosaicVideo, SaysWhyThereIsNoMosaic) {
    const TemporaryDirectory folder;
    const Clip foreign(randomBytes(100'000, 1));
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
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

}  // namespace
}  // namespace quarnel::test
