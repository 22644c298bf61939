/*
 * Runs the demo program on a file of random bytes and on a folder, and checks the report of the
 * first and the complaint about the second.
 */
#include <gmock/gmock.h>

#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace quarnel::test {
namespace {

using testing::HasSubstr;

TEST(MediaServerDemo, ReturnsTheBytesOfAFile) {
    const TemporaryDirectory folder;
    writeFile(folder / "flight.ts", randomBytes(1'000'000, 3));
    // The expected lines follow from the size: half of 1000000 bytes puts the annotation at byte
    // 500000.
    const std::string report = run({buildPath("bin/media_server_demo"), folder / "flight.ts"});
    EXPECT_THAT(report, HasSubstr("flight.ts, 1000000 bytes"));
    EXPECT_THAT(report, HasSubstr("annotation at byte 500000: half-way"));
    EXPECT_THAT(report, HasSubstr("played back 1000000 bytes over TCP: the same"));
}

TEST(MediaServerDemo, ExplainsAFailure) {
    const TemporaryDirectory folder;
    // A folder in place of a file makes the import fail.
    const ProcessResult result =
        Process({buildPath("bin/media_server_demo"), folder.path()}).wait();
    EXPECT_EQ(result.status, 1);
    EXPECT_THAT(result.errors, HasSubstr("cannot import"));
}

}  // namespace
}  // namespace quarnel::test
