/*
 * Runs read_stream on generated clips and compares the JSON line it prints for each frame with
 * FFmpeg's results or with known metadata. column() evaluates a Python expression on those lines
 * and gives numbers, so most checks compare two vectors, and a missing frame shows as a difference
 * in length. add_klv.py adds metadata to a clip whose times are derived from the frame times, so
 * correct pairing leaves a constant difference. The remaining tests cover joined, cut and damaged
 * streams, output to pipes and files, and error messages.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <numbers>
#include <sstream>

#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::test {
namespace {

using Numbers = std::vector<double>;

ProcessResult readStream(Arguments arguments) {
    arguments.insert(arguments.begin(), buildPath("bin/read_stream"));
    return Process(arguments).wait();
}

/// The value of a Python expression in `frame` for each line, parsed as strict JSON.
Numbers column(const std::string& json, const std::string& expression) {
    // Python's json module accepts NaN and Infinity and hands them to parse_constant; sys.exit
    // there makes the script fail instead.
    std::istringstream values(run({python(), "-c",
                                   "import json, sys\n"
                                   "for line in sys.stdin:\n"
                                   "    frame = json.loads(line, parse_constant=sys.exit)\n"
                                   "    print(" +
                                       expression + ")"},
                                  json));
    // Reading stops at the first thing that is not a number, and no output at all gives an empty
    // vector.
    return {std::istream_iterator<double>(values), {}};
}

Numbers timesOfFFprobe(const std::string& path) {
    Numbers times;
    for (const auto& frame : probe(path, "frame", "v:0")) {
        // at() throws for a frame without a time, so such a frame cannot be skipped unnoticed.
        times.push_back(std::stod(frame.at("pts")));
    }
    return times;
}

// With two B pictures in a row the frames are stored in another order than they are shown, so the
// reader has to reorder them. The small size keeps the many runs short.
ClipRecipe withBPictures(const std::string& video, int frames, const std::string& options = {}) {
    return {.video = video,
            .audio = "mp2",
            .width = 64,
            .height = 48,
            .frames = frames,
            .bFrames = 2,
            .options = options};
}

// The script works on the clip's file in place, so read the path or the bytes of the clip only
// after this call.
void addKlv(const Clip& clip, const std::string& style, int lead, int sensor = 0) {
    runPython("tests/examples/read_stream/add_klv.py",
              {clip.path(), style, std::to_string(lead), std::to_string(sensor)});
}

/// add_klv.py stamps each set with the PTS of its frame.
void expectPaired(const std::string& path, std::size_t frames) {
    const Numbers errors = column(readStream({path}).output, "frame['time_us'] - frame['pts']");
    // Comparing whole vectors checks the number of frames too.
    EXPECT_EQ(errors, Numbers(frames, 0.0));
}

TEST(ReadStream, GivesTheFramesAndTimesOfFFmpeg) {
    for (const char* video : {"mpeg2video", "libx264"}) {
        SCOPED_TRACE(video);
        const Clip clip(withBPictures(video, 40));
        const TemporaryDirectory out;
        // The folders a and a/b do not exist yet; the program has to create them.
        const auto result = readStream({clip.path(), "--raw", out / "raw", "--png", out / "a/b"});
        ASSERT_EQ(result.status, 0);
        EXPECT_EQ(result.errors, "");
        EXPECT_EQ(column(result.output, "frame['pts']"), timesOfFFprobe(clip.path()));
        // Without metadata a line holds two members only.
        EXPECT_EQ(column(result.output, "len(frame)"), Numbers(40, 2.0));
        // Frames count from 0, so the last of 40 is number 39.
        EXPECT_EQ(probe(out / "a/b/frame_000039.png", "stream").at(0).at("width"), "64");

        // H.264 is defined to the bit; the inverse transforms of MPEG-2 decoders differ a little.
        const int tolerance = video == std::string("libx264") ? 0 : 4;
        EXPECT_TRUE(std::ranges::equal(readFile(out / "raw"), decodeVideo(clip.path()),
                                       [&](int a, int b) { return std::abs(a - b) <= tolerance; }));
    }
}

TEST(ReadStream, StartsAtTheFirstWholeGroupOfAFileThatWasCut) {
    for (const char* video : {"mpeg2video", "libx264"}) {
        const Bytes whole =
            Clip(withBPictures(video, 60, "-g 12 -x264-params open-gop=1:b-adapt=0")).bytes();
        // A stream consists of packets of 188 bytes, so its half is a multiple of 94, and one byte
        // more never falls on the start of a packet: the reader has to find the packets again.
        // With open groups, the first pictures after the cut may also refer to a group that is
        // gone.
        const Clip cut(Bytes(whole.begin() + whole.size() / 2 + 1, whole.end()));
        EXPECT_EQ(column(readStream({cut.path()}).output, "frame['pts']"),
                  timesOfFFprobe(cut.path()))
            << video;
    }
}

TEST(ReadStream, PairsFramesWithTheirSetsHoweverThoseAreMultiplexed) {
    // At 25 frames a second this is 6 s of video, longer than the largest lead of 100 frames, or 4
    // s.
    constexpr int kFrames = 150;
    const Bytes mpeg2 = Clip(withBPictures("mpeg2video", kFrames)).bytes();
    const Bytes h264 = Clip(withBPictures("libx264", kFrames)).bytes();
    const struct {
        const Bytes& video;
        const char* style;
        int lead;  // in frames, at 25 a second
    } cases[] = {
        {mpeg2, "cells", 100},   {h264, "bare", 100},         {mpeg2, "bare", -100},
        {h264, "fragments", -3}, {mpeg2, "after-a-stump", 7}, {mpeg2, "untimed", 0},
        {h264, "untimed", 0},    {mpeg2, "other-clock", 0},
    };
    for (const auto& [video, style, lead] : cases) {
        SCOPED_TRACE(std::string(style) + ", lead " + std::to_string(lead));
        // A fresh copy for each case, since addKlv changes the file and the bytes are used by
        // several cases.
        const Clip clip(video);
        addKlv(clip, style, lead);
        expectPaired(clip.path(), kFrames);
    }
}

TEST(ReadStream, PairsTheFramesOfSlowVideoWithoutDecodingTimes) {
    ClipRecipe recipe = withBPictures("mpeg2video", 60);
    recipe.frameRate = 1;
    // The inner clip is only encoded to get its bytes; the outer one holds them without decoding
    // times, so the order of display has to come from elsewhere.
    const Clip clip(withoutDecodingTimes(Clip(recipe).bytes()));
    addKlv(clip, "cells", 5);
    expectPaired(clip.path(), 60);
}

TEST(ReadStream, KeepsPairingWhereTheClockWrapsOrStartsAnew) {
    // The 33-bit clock of 90 kHz wraps after 2^33 / 90000 = 95443.7 s. 75 frames take 3 s, so a
    // start at 95441 s puts the wrap inside the clip.
    const Clip wrapping(withBPictures("mpeg2video", 75, "-output_ts_offset 95441"));
    addKlv(wrapping, "cells", 30);
    expectPaired(wrapping.path(), 75);

    Bytes joined;
    // The second recording starts at an earlier time than the first, so the clock jumps back at
    // the joint.
    for (const char* start : {"-output_ts_offset 0.5", "-output_ts_offset 0.01"}) {
        const Clip recording(withBPictures("mpeg2video", 50, start));
        addKlv(recording, "cells", 10);
        std::ranges::copy(recording.bytes(), std::back_inserter(joined));
    }
    expectPaired(Clip(joined).path(), 100);
}

TEST(ReadStream, GoesOnOnAnotherPIDAndStopsWhereTheCodecChanges) {
    const Clip first(withBPictures("mpeg2video", 40));
    const auto readJoinedWith = [&](const Clip& second) {
        Bytes joined = first.bytes();
        std::ranges::copy(second.bytes(), std::back_inserter(joined));
        return readStream({Clip(joined).path()});
    };
    const Clip moved(withBPictures("mpeg2video", 40, "-mpegts_start_pid 0x200"));
    Numbers times = timesOfFFprobe(first.path());
    // The frames before the change of codec still have to come out, and only those.
    const ProcessResult stopped = readJoinedWith(Clip(withBPictures("libx264", 40)));
    EXPECT_EQ(column(stopped.output, "frame['pts']"), times);
    EXPECT_THAT(stopped.errors, testing::HasSubstr("goes on with video of another codec"));

    // Here the video moves to another PID but keeps its codec, so the frames of both recordings
    // are expected, without any complaint.
    std::ranges::copy(timesOfFFprobe(moved.path()), std::back_inserter(times));
    const ProcessResult whole = readJoinedWith(moved);
    EXPECT_EQ(column(whole.output, "frame['pts']"), times);
    EXPECT_EQ(whole.errors, "");
}

TEST(ReadStream, GoesByOneOfSeveralSensors) {
    Bytes joined;
    for (const int first : {3, 1}) {  // the second recording has its metadata on other PIDs
        const Clip recording(
            withBPictures("mpeg2video", 50, first == 1 ? "-output_ts_offset 300" : ""));
        // The sensor number is added to the time of each set, so the difference between time and
        // PTS tells which sensor a frame was paired with: 3 in the first recording and 1 in the
        // second.
        addKlv(recording, "cells", 2, first);
        addKlv(recording, "bare", 0, first + 1);
        std::ranges::copy(recording.bytes(), std::back_inserter(joined));
    }
    const Clip clip(joined);
    const ProcessResult result = readStream({clip.path()});
    Numbers sensors(50, 3.0);
    sensors.resize(100, 1.0);
    EXPECT_EQ(column(result.output, "frame['time_us'] - frame['pts']"), sensors);
    // The sensors passed over are 4 and 2, one in each recording.
    EXPECT_THAT(result.errors, testing::HasSubstr("other sensors, on PID 498 500"));

    // Half the bytes are roughly the first recording, and frame 20 of its 50 lies well inside.
    // 0x1F4 is PID 500, which carries sensor 4 there, hence the 4 that is taken off.
    const Clip single(Bytes(joined.begin(), joined.begin() + joined.size() / 2));
    const std::string chosen = readStream({single.path(), "--klv", "0x1F4"}).output;
    EXPECT_EQ(column(chosen, "frame['time_us'] - frame['pts'] - 4").at(20), 0);
}

TEST(ReadStream, FindsTheSyntheticFlightWhereItsCameraLooks) {
    const TemporaryDirectory folder;
    const std::string flight = folder / "flight.ts";
    run({buildPath("bin/make_flight"), flight});
    EXPECT_EQ(probe(flight, "stream", "d:0").at(0).at("codec_name"), "klv");

    const std::string json = readStream({flight}).output;
    EXPECT_EQ(column(json, "frame['pts']"), timesOfFFprobe(flight));
    // At 30 frames a second, frame 45 has to be 1500000 microseconds after the start, which itself
    // falls on a multiple of ten seconds.
    EXPECT_EQ(column(json, "frame['time_us'] % 10**7 - round(frame['frame'] * 1e6 / 30)"),
              Numbers(90, 0.0));

    // At first the aircraft flies east, so the top edge spans 30 degrees from north to south.
    constexpr double kMetresInDegree = 111'277;
    // Half of the 30 degrees is 15, or pi / 12, so at a distance of 1500 m the corner lies about
    // 402 m from the centre.
    const double halfWidth = 1500 * std::tan(std::numbers::pi / 12);
    EXPECT_NEAR(
        column(json, "frame['footprint'][0][1] - frame['latitude']").at(0) * kMetresInDegree,
        halfWidth, 0.5);
}

TEST(ReadStream, WritesToPipesAndFilesWithoutChangingWhatTheyAre) {
    namespace fs = std::filesystem;
    const Clip clip({.frames = 12});
    const TemporaryDirectory folder;
    const std::string pipe = folder / "pipe", file = folder / "file";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    fs::create_symlink(pipe, folder / "link");  // as that to a shell's pipe
    // The reader has to be running first, because opening a pipe for writing waits until someone
    // opens it for reading.
    Process reader({"cp", pipe, folder / "piped"});
    EXPECT_EQ(readStream({clip.path(), "--raw", folder / "link"}).status, 0);
    // symlink_status does not follow links, so this sees the pipe itself, and a program that
    // replaced it with a file would be caught.
    EXPECT_TRUE(fs::is_fifo(fs::symlink_status(pipe)));
    EXPECT_TRUE(fs::is_symlink(folder / "link"));
    EXPECT_EQ(reader.wait().status, 0);

    writeText(file, "old");
    fs::permissions(file, fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_EQ(readStream({clip.path(), "--raw", file}).status, 0);
    // The bytes that went through the pipe are the expected content, so the old text must be gone.
    // A plain == keeps a failure from printing the whole video.
    EXPECT_TRUE(readText(file) == readText(folder / "piped"));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST(ReadStream, RefusesWhatItCannotReadInOneLine) {
    const Clip empty(Bytes{});
    const Clip foreign(randomBytes(100'000, 1));
    const Clip sound({.video = "", .audio = "mp2"});
    const Clip valid({.video = "mpeg2video"});
    // /dev/full fails on writing and /proc takes no new files, so these two cases reach the errors
    // of output after valid input. Naming the input as the output has to be refused before
    // anything is written.
    const std::pair<Arguments, const char*> cases[] = {
        {{}, "usage"},
        {{"/no/such/file"}, "no such file"},
        {{empty.path()}, "empty"},
        {{foreign.path()}, "not an MPEG transport stream"},
        {{sound.path()}, "not an MPEG transport stream with program tables and MPEG-2"},
        {{valid.path(), "--raw", valid.path()}, "would overwrite the input"},
        {{valid.path(), "--raw", "/dev/full"}, "cannot be written"},
        {{valid.path(), "--png", "/proc"}, "frame_000000.png: cannot be written"},
    };
    for (const auto& [arguments, complaint] : cases) {
        const ProcessResult result = readStream(arguments);
        EXPECT_NE(result.status, 0) << complaint;
        EXPECT_THAT(result.errors, testing::HasSubstr(complaint));
        // Exactly one line break means one line of complaint, without a trail of further messages.
        EXPECT_EQ(std::ranges::count(result.errors, '\n'), 1) << result.errors;
    }
}

TEST(ReadStream, GivesWhatADamagedFileStillHolds) {
    for (const char* video : {"mpeg2video", "libx264"}) {
        SCOPED_TRACE(video);
        const Clip clip(withBPictures(video, 40));
        addKlv(clip, "cells", 5);

        Mutator mutator(5);
        std::string json;
        for (int round = 0; round < 12; ++round) {
            const auto result = readStream({Clip(mutator.mutate(clip.bytes())).path()});
            // Damage may make a run fail, but then with the program's own message, which a crash
            // would not give.
            EXPECT_TRUE(result.status == 0 || result.errors.starts_with("read_stream: "))
                << result.errors;
            // The outputs are parsed together, so even a run that failed may print only complete
            // JSON lines.
            json += result.output;
        }
        // More than 240 of the 480 frames have to survive over the twelve rounds together; a
        // single round may give few or none.
        EXPECT_GT(column(json, "frame['frame']").size(), 12 * 40 / 2);
    }
}

}  // namespace
}  // namespace quarnel::test
