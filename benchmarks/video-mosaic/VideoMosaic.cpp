// mosaic_video on a minute of 720p H.264 that pans twice round a wall of photographs, against the
// time that the clip takes to play.

#include <filesystem>
#include <stdexcept>
#include <string>

#include "benchmarks/support/Bench.h"
#include "benchmarks/support/Usage.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/photos/Photographs.h"

using namespace quarnel;

namespace {

// The period of the pan as well as the length of the file, so that the end of a lap meets its
// beginning and laps can be joined without a jump.
constexpr int kLapSeconds = 30;

void append(test::Arguments& command, const std::string& text) {
    for (const std::string& word : test::words(text)) command.push_back(word);
}

void makeLap(const std::string& path) {
    test::Arguments command = test::words("ffmpeg -nostdin -v error");
    for (const char* name : {"aero1.jpg", "graf1.png", "aero3.jpg", "starry_night.jpg", "board.jpg",
                             "leuvenA.jpg", "building.jpg", "baboon.jpg", "aloeL.jpg"}) {
        // Added as an argument of its own, not through words, so that the path stays whole.
        command.insert(command.end(), {"-i", test::photographPath(name)});
    }
    std::string scaled, wall;
    // For i = 0 this adds "[0]scale=1280:720,format=yuv420p[p0];" to `scaled` and "[p0]" to
    // `wall`, which then lists the inputs of xstack.
    for (int i = 0; i < 9; ++i) {
        const std::string label = "[p" + std::to_string(i) + ']';
        scaled += '[' + std::to_string(i) + "]scale=1280:720,format=yuv420p" + label + ';';
        wall += label;
    }
    const std::string angle = "2*PI*t/" + std::to_string(kLapSeconds);
    // The wall is 3840 x 2160. The window's corner runs from 80 to 2480 across and from 60 to 1380
    // down, inside the limits of 2560 and 1440. The stacked picture is a single frame, so loop
    // repeats it, and settb with setpts gives it a time that moves the window. Without exact=1,
    // positions would be rounded to the subsampled chroma.
    append(command,
           "-filter_complex " + scaled + wall +
               "xstack=grid=3x3,loop=-1:1,settb=1/30,setpts=N,crop=1280:720:1280+1200*cos(" +
               angle + "):720+660*sin(" + angle + "):exact=1");
    // The loop has no end, so -t is what stops ffmpeg, after 30 * 30 = 900 frames.
    append(command, "-r 30 -c:v libx264 -preset veryfast -g 60 -t " + std::to_string(kLapSeconds));
    command.push_back(path);
    test::run(command);
}

bench::Usage mosaic(const std::string& lap, int laps) {
    const test::TemporaryDirectory folder;
    const std::string clip = folder / "clip.ts";
    // -stream_loop counts the repeats after the first playing, so 2 laps need 1. Copying the
    // stream keeps the video the same in every lap.
    test::run({"ffmpeg", "-nostdin", "-v", "error", "-stream_loop", std::to_string(laps - 1), "-i",
               lap, "-c", "copy", clip});
    const bench::Usage usage =
        bench::measure({test::buildPath("bin/mosaic_video"), clip, folder.path()});
    // A second picture means that the pan was not followed to the end, and then the time says
    // nothing.
    if (std::filesystem::exists(folder / "mosaic_1.png")) {
        throw std::runtime_error("track was lost");
    }
    return usage;
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    const std::string lap = folder / "lap.ts";
    makeLap(lap);
    // 2 laps last 60 s and 6 last 180 s. The longer clip serves only to show whether memory grows
    // with length.
    const bench::Usage minute = mosaic(lap, 2), longer = mosaic(lap, 6);
    bench::report("video-mosaic", 2 * kLapSeconds / minute.seconds,
                  "60 s of 720p in %.1f s, %.1f s of processor time; peak memory %.0f MB, and %.0f "
                  "MB on a clip three times as long",
                  minute.seconds, minute.processorSeconds, minute.peakMegabytes,
                  longer.peakMegabytes);
}
