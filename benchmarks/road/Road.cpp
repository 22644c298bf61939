// read_stream on 1080p MPEG-2 with a KLV set for each frame, against `ffmpeg -threads 1 -f null`.

#include <stdexcept>
#include <string>

#include "benchmarks/support/Bench.h"
#include "benchmarks/support/Usage.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/media/Probe.h"

using namespace quarnel;

namespace {

constexpr int kRepeats = 10;

// The options are split into words, but the two paths are passed whole, so that a space in a path
// does not break it up.
void ffmpeg(const std::string& inputOptions, const std::string& input,
            const std::string& outputOptions, const std::string& output) {
    test::Arguments command = test::words("ffmpeg -nostdin -v error " + inputOptions + " -i");
    command.push_back(input);
    for (const std::string& word : test::words(outputOptions)) command.push_back(word);
    command.push_back(output);
    test::run(command);
}

void repeat(const std::string& input, int times, const std::string& output) {
    // ffmpeg counts the extra passes, so 10 times in all is a loop of 9. The streams are copied
    // without encoding them again.
    ffmpeg("-stream_loop " + std::to_string(times - 1), input, "-map 0 -c copy", output);
}

int occurrences(const std::string& text, const std::string& word) {
    int count = 0;
    // Moves on by one character only, so overlapping matches count too: "aa" occurs twice in
    // "aaa".
    for (auto at = text.find(word); at != text.npos; at = text.find(word, at + 1)) ++count;
    return count;
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    const std::string flight = folder / "flight.ts", large = folder / "large.ts";
    const std::string timed = folder / "timed.ts", longer = folder / "longer.ts";
    test::run({test::buildPath("bin/make_flight"), flight});
    // The data stream is copied as it is, while the video is scaled up, given noise and encoded
    // anew.
    ffmpeg("", flight,
           "-map 0 -c:d copy -vf scale=1920:1080,noise=alls=4:allf=t -c:v mpeg2video -g 15 -bf 2 "
           "-b:v 15M",
           large);
    repeat(large, kRepeats, timed);
    // 40 passes against 10. Memory that grew with the length of the file would show between the
    // two peaks below.
    repeat(large, 4 * kRepeats, longer);

    const std::string program = test::buildPath("bin/read_stream");
    std::string json;
    const bench::Timing timing = bench::compare(
        [&] {
            // Keeps the output of the last round, for the check below.
            json = test::run({program, timed});
        },
        [&] { ffmpeg("-threads 1", timed, "-f null", "-"); }, 3);

    const int frames = test::probePackets(timed).size();
    // The output has to name a footprint for each video packet, or the speed would be that of a
    // run that skipped work.
    if (occurrences(json, "footprint") != frames) throw std::runtime_error("frames are missing");
    // The two peaks come from further runs of their own, after the timed ones.
    bench::report("road", timing.ratio(),
                  "%.0f frames a second, ffmpeg %.0f; peak memory %.1f MB, and %.1f MB on a file "
                  "four times as long",
                  frames / timing.ours, frames / timing.peer,
                  bench::measure({program, timed}).peakMegabytes,
                  bench::measure({program, longer}).peakMegabytes);
}
