/*
 * Runs the stabilize binary on generated clips and checks the file it writes by decoding or
 * probing it. The helper waits for the process to end, so the output can be inspected as soon as
 * it returns. The tests cover how steady the picture gets, whether timestamps keep their pace, and
 * what is left on disk after a failure. Times are in ticks of the 90 kHz clock of transport
 * streams.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"
#include "tests/support/shaky/ShakyVideo.h"

namespace quarnel::test {
namespace {

using testing::HasSubstr;
using testing::Not;

ProcessResult stabilize(const std::string& input, const std::string& output) {
    return Process({buildPath("bin/stabilize"), input, output}).wait();
}

TEST(StabilizeExample, SteadiesAShakyStream) {
    const ShakyVideo video("aero1.jpg", 24, 2);
    const TemporaryDirectory folder;
    const ProcessResult result = stabilize(video.encode(), folder / "out.ts");
    ASSERT_EQ(result.status, 0) << result.errors;
    EXPECT_EQ(result.output, "24 frames, 0 of them left as they were\n");

    const Bytes steadied = decodeVideo(folder / "out.ts");
    // The exact size shows that all 24 frames came through, so the two jitters below are measured
    // over equally many frames.
    ASSERT_EQ(steadied.size(), 24 * ShakyVideo::kFrameBytes);
    EXPECT_LT(ShakyVideo::jitterOf(steadied), 0.3 * ShakyVideo::jitterOf(video.frames()));
}

TEST(StabilizeExample, KeepsThePaceAndShapeOfJoinedRecordings) {
    // Two separately encoded clips are joined byte by byte, so both the picture size and the
    // course of the timestamps change after 12 frames. The output must keep the size and shape of
    // the first.
    Bytes joined = Clip({.frames = 12, .frameRate = 10, .options = "-aspect 16:9"}).bytes();
    const Bytes larger = Clip({.width = 320, .height = 240, .frames = 12, .frameRate = 10}).bytes();
    joined.insert(joined.end(), larger.begin(), larger.end());
    const TemporaryDirectory folder;
    const ProcessResult result = stabilize(Clip(joined).path(), folder / "out.ts");
    ASSERT_EQ(result.status, 0) << result.errors;

    const auto streams = probe(folder / "out.ts", "stream");
    ASSERT_EQ(streams.size(), 1U);
    EXPECT_EQ(streams[0].at("codec_name"), "mpeg2video");
    EXPECT_EQ(streams[0].at("display_aspect_ratio"), "16:9");
    const auto frames = probe(folder / "out.ts", "frame", "v:0");
    ASSERT_EQ(frames.size(), 24U);
    for (std::size_t i = 1; i < frames.size(); ++i) {
        const long step = std::stol(frames[i].at("pts")) - std::stol(frames[i - 1].at("pts"));
        // At 10 frames per second a step is 90000 / 10 = 9000 ticks. Frame 12 is the first of the
        // second recording; there the step may be shorter, but time must not stand still or run
        // back.
        EXPECT_TRUE(i == 12 ? step > 0 && step <= 9000 : step == 9000) << i << ": " << step;
        EXPECT_EQ(frames[i].at("width"), "176");
    }
}

TEST(StabilizeExample, SaysWhatItLeavesOut) {
    const TemporaryDirectory folder;
    const auto complaint = [&](const Clip& clip) {
        const ProcessResult result = stabilize(clip.path(), folder / "out.ts");
        EXPECT_EQ(result.status, 0);
        return result.errors;
    };
    EXPECT_THAT(complaint(Clip({.audio = "mp2", .frames = 12})), HasSubstr("sound"));
    EXPECT_THAT(complaint(Clip({.frames = 12})), Not(HasSubstr("sound")));
}

TEST(StabilizeExample, KeepsThePaceOfSlowVideo) {
    for (const int seconds : {5, 20, 100}) {
        const std::string factor = std::to_string(seconds);
        // The filter stretches both timestamps by the same factor, so B-frames keep their decoding
        // order. At one frame per second a factor of 5 puts frames 5 seconds apart, and the 7
        // steps between 8 frames must span 7 * 5 * 90000 = 3150000 ticks.
        const Clip clip({.frames = 8,
                         .frameRate = 1,
                         .bFrames = 2,
                         .options = "-bsf:v setts=pts=PTS*" + factor + ":dts=DTS*" + factor});
        const TemporaryDirectory folder;
        const ProcessResult result = stabilize(clip.path(), folder / "out.ts");
        ASSERT_EQ(result.status, 0) << result.errors;
        const auto frames = probe(folder / "out.ts", "frame", "v:0");
        ASSERT_EQ(frames.size(), 8U);
        EXPECT_EQ(std::stol(frames[7].at("pts")) - std::stol(frames[0].at("pts")),
                  7 * seconds * 90000);
    }
}

TEST(StabilizeExample, KeepsTheLengthOfVideoThatLacksPackets) {
    // The key interval exceeds the 100 frames, so pictures after the gap cannot count on a new key
    // frame to recover from. The cut is placed by bytes, a fifth of the file from one third on,
    // without regard to where pictures begin.
    Bytes video = Clip({.frames = 100, .keyInterval = 250, .bFrames = 2}).bytes();
    const auto third = video.begin() + video.size() / 3;
    video.erase(third, third + video.size() / 5);
    const Clip damaged(video);
    const TemporaryDirectory folder;
    const ProcessResult result = stabilize(damaged.path(), folder / "out.ts");
    ASSERT_EQ(result.status, 0) << result.errors;
    const auto lengthOf = [](const std::string& path) {
        const auto frames = probe(path, "frame", "v:0");
        return std::stol(frames.back().at("pts")) - std::stol(frames.front().at("pts"));
    };
    // The yardstick is the damaged clip as a decoder sees it, not the intact one. The lengths may
    // differ by 9000 ticks, a tenth of a second.
    EXPECT_NEAR(lengthOf(folder / "out.ts"), lengthOf(damaged.path()), 9000);
}

TEST(StabilizeExample, FailsWithoutLosingAnything) {
    const Clip clip({.frames = 3});
    const Bytes before = clip.bytes();
    EXPECT_EQ(stabilize(clip.path(), clip.path()).status, 1);
    EXPECT_EQ(clip.bytes(), before);
    // Writes to this device fail as if the disk were full.
    EXPECT_EQ(stabilize(clip.path(), "/dev/full").status, 1);

    const TemporaryDirectory folder;
    // Random bytes hold no video, and the failure must not leave even an empty output file.
    EXPECT_EQ(stabilize(Clip(randomBytes(5000, 1)).path(), folder / "out.ts").status, 1);
    EXPECT_FALSE(std::filesystem::exists(folder / "out.ts"));

    // A disk that fills up on the way.
    const Clip longer({.frames = 60});
    // Bash counts the file size limit in units of 1024 bytes, so writing fails past 20 KiB. An
    // ignored signal stays ignored across exec; without the trap, XFSZ would kill the process
    // before it could handle the failed write. The binary's path arrives as $0, hence the way the
    // command is put together.
    const std::string fill = "trap '' XFSZ; ulimit -f 20; exec \"$0\" \"$@\"";
    std::filesystem::copy(clip.path(), folder / "out.ts");
    EXPECT_EQ(Process({"/bin/bash", "-c", fill, buildPath("bin/stabilize"), longer.path(),
                       folder / "out.ts"})
                  .wait()
                  .status,
              1);
    EXPECT_EQ(readFile(folder / "out.ts"), before);
    // One entry means that the earlier output is still there and that no partial file was left
    // beside it.
    const std::filesystem::directory_iterator files(folder.path());
    EXPECT_EQ(std::distance(begin(files), end(files)), 1);
}

}  // namespace
}  // namespace quarnel::test
