/*
 * Runs play_stream in its two modes: saving the last frame as a PNG, and playing in a window on
 * the display that Screen provides. The saved picture is compared row by row with the last frame
 * that read_stream writes for the same stream. Playback is checked by how long it takes and by the
 * complaint when there is no display.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <iomanip>
#include <sstream>

#include "quarnel/image/Image.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"
#include "tests/support/screen/Screen.h"

namespace quarnel::test {
namespace {

const std::string kProgram = buildPath("bin/play_stream");

/// The numbers of the rows that differ.
std::vector<unsigned int> compare(const std::string& one, const std::string& other) {
    Image a, b;
    // The loop below reads both pictures with the size of the first, so the sizes have to agree.
    if (!a.readPNG(one) || !b.readPNG(other) || !(a.getSize() == b.getSize())) {
        throw std::runtime_error("The pictures cannot be compared.");
    }
    std::vector<unsigned int> rows;
    for (unsigned int y = 0; y < a.getHeight(); ++y) {
        // Compares the three bytes of each pixel but not the padding up to the stride, whose
        // content means nothing.
        if (std::memcmp(a.getBaseAddress() + y * a.getStride(),
                        b.getBaseAddress() + y * b.getStride(), 3 * a.getWidth()) != 0) {
            rows.push_back(y);
        }
    }
    return rows;
}

TEST(PlayStream, SavesTheLastFrameWithItsPosition) {
    const TemporaryDirectory folder;
    const std::string picture = folder / "last.png", flight = folder / "flight.ts";
    const auto compareWithLastFrameOf = [&](const std::string& stream) {
        const std::string frames =
            run({buildPath("bin/read_stream"), stream, "--png", folder / "frames"});
        run({kProgram, stream, "--png", picture});
        std::ostringstream last;
        // read_stream prints a line for each frame and numbers them from 0, so 12 lines lead to
        // frame_000011.png.
        last << "frames/frame_" << std::setfill('0') << std::setw(6)
             << std::count(frames.begin(), frames.end(), '\n') - 1 << ".png";
        return compare(picture, folder / last.str());
    };

    const Clip clip({.frames = 12, .bFrames = 2});
    EXPECT_THAT(compareWithLastFrameOf(clip.path()), testing::IsEmpty());

    run({buildPath("bin/make_flight"), flight});
    Image last;
    const auto rows = compareWithLastFrameOf(flight);
    ASSERT_TRUE(last.readPNG(picture));
    EXPECT_GT(rows.size(), last.getHeight() / 40);
    // The rows are in ascending order, so the first one shows that the differences keep to the
    // lowest twentieth of the picture.
    EXPECT_GE(rows.front(), last.getHeight() - last.getHeight() / 20);

    const Bytes before = readFile(picture);
    const Clip silent({.format = "mpegts", .video = "", .audio = "mp2"});
    EXPECT_EQ(Process({kProgram, silent.path(), "--png", picture}).wait().status, 1);
    // A run that fails must leave the older picture as it was.
    EXPECT_EQ(readFile(picture), before);
}

TEST(PlayStream, PlaysInAWindow) {
    const Clip clip({.video = "mpeg2video", .frames = 12});
    {
        const Screen screen;
        run({kProgram, clip.path()});
    }
    {
        // Times 37.5, the 40 ms between frames become 1.5 s, and the three intervals of four
        // frames take 4.5 s.
        const Clip slow({.video = "mpeg2video", .frames = 4, .options = "-bsf:v setts=ts=TS*75/2"});
        const Screen screen;
        const auto start = std::chrono::steady_clock::now();
        run({kProgram, slow.path()});
        EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(4500));
    }
    // Takes DISPLAY away explicitly, so that the result is the same on a machine with a desktop.
    const ProcessResult blind = Process({"env", "-u", "DISPLAY", kProgram, clip.path()}).wait();
    EXPECT_EQ(blind.status, 1);
    EXPECT_THAT(blind.errors, testing::HasSubstr("no X server"));
}

}  // namespace
}  // namespace quarnel::test
