// The stabilize example at 1280 x 720, against ffmpeg's deshake filter with the same encoder. Both
// are held to one processor.

#include <sched.h>

#include <stdexcept>
#include <string>

#include "benchmarks/support/Bench.h"
#include "tests/support/media/Probe.h"
#include "tests/support/shaky/ShakyVideo.h"

using namespace quarnel;

namespace {

constexpr int kFrames = 240;

/// Child processes inherit this.
void stayOnOneProcessor() {
    // The set holds just the processor that this thread is running on at the moment, and the 0
    // below means the calling thread.
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    if (sched_setaffinity(0, sizeof one, &one) != 0) throw std::runtime_error("no affinity");
}

void deshake(const std::string& input, const std::string& output) {
    // ffmpeg applies an option to the file named after it: this `-threads 1` holds the decoder to
    // one thread, and the one further down the encoder.
    test::Arguments command = test::words("ffmpeg -nostdin -v error -y -threads 1 -i");
    command.push_back(input);
    for (const std::string& word :
         test::words("-vf deshake -threads 1 -c:v mpeg2video -g 15 -bf 2 -b:v 8294400 "
                     "-maxrate 8294400 -bufsize 9781248")) {
        command.push_back(word);
    }
    command.push_back(output);
    test::run(command);
}

}  // namespace

int main() {
    const test::ShakyVideo video("aero1.jpg", kFrames, 3);
    const test::TemporaryDirectory folder;
    // The input is encoded before the process is tied down, so this step may still use every
    // processor.
    const std::string input = video.encode(), ours = folder / "ours.ts", peer = folder / "peer.ts";

    // Has to come before the comparison, since both sides run as child processes and would
    // otherwise spread out.
    stayOnOneProcessor();
    const bench::Timing timing = bench::compare(
        [&] {
            test::run({test::buildPath("bin/stabilize"), input, ours});
        },
        [&] { deshake(input, peer); }, 3);

    // Decodes a finished video and measures what shaking is left in it. It is used on the input
    // and on both results, after the timing, so its cost falls on neither side.
    const auto jitter = [](const std::string& path) {
        return test::ShakyVideo::jitterOf(test::decodeVideo(path));
    };
    // Each round handles the whole video, so kFrames over the best time gives the frames a second.
    bench::report("stabilize", timing.ratio(),
                  "%.0f frames a second, ffmpeg %.0f; of %.1f pixels of jitter %.2f remain, and "
                  "%.2f after ffmpeg",
                  kFrames / timing.ours, kFrames / timing.peer, jitter(input), jitter(ours),
                  jitter(peer));
}
