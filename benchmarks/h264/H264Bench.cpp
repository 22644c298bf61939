// Decodes 1080p H.264 into YUV420 images, against ffmpeg decoding the same file to nowhere.

#include <algorithm>
#include <stdexcept>

#include "benchmarks/support/Bench.h"
#include "quarnel/image/Image.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"

namespace {

using namespace quarnel;

constexpr int kSceneFrames = 600;
constexpr int kRepeats = 5;
constexpr int kFrames = kRepeats * kSceneFrames;
// Chunks are cut without regard to where pictures begin, so the decoder has to join the pieces
// itself.
constexpr std::size_t kChunkLength = 64 << 10;

// Reading the file is part of the measured time, as it is for ffmpeg.
void decodeFile(const std::string& path, bool multipleThreads) {
    const test::Bytes stream = test::readFile(path);
    thirdparty::mainconcept::h264::VideoDecoder decoder;
    decoder.initialize();
    decoder.setMultipleThreadsEnabled(multipleThreads);

    Image image(Image::YUV420, Image::TOP_LEFT);
    int frames = 0;
    for (std::size_t at = 0; at < stream.size(); at += kChunkLength) {
        // The last chunk is usually shorter. Each chunk may complete no picture or several, so the
        // decoder is drained before it gets more.
        decoder.read(&stream[at], std::min(kChunkLength, stream.size() - at));
        while (decoder.decode(image)) ++frames;
    }
    // Pictures are held back while B pictures are put in display order. Without the flush and the
    // second drain, the last ones would never come out and the count below would fail.
    decoder.flush();
    while (decoder.decode(image)) ++frames;
    // Guards the timing: a decoder that skipped pictures would otherwise look fast.
    if (frames != kFrames) throw std::runtime_error("frames were lost");
}

/// The scene is repeated until ffmpeg's start-up counts for little.
void makeStream(const std::string& path) {
    const test::Clip scene({.format = "h264",
                            .width = 1920,
                            .height = 1080,
                            .frames = kSceneFrames,
                            .keyInterval = 30,
                            .bFrames = 2,
                            .options = "-preset superfast -b:v 8M -threads 0"});
    test::Bytes stream;
    // Raw H.264 has no container, and each copy begins with its own parameter sets and key frame,
    // so copies can be joined byte to byte.
    for (int i = 0; i < kRepeats; ++i) {
        const test::Bytes bytes = scene.bytes();
        stream.insert(stream.end(), bytes.begin(), bytes.end());
    }
    test::writeFile(path, stream);
}

/// Both sides let libavcodec choose the number of threads, or both use one.
bench::Timing compareOn(const std::string& path, bool multipleThreads) {
    // The null format throws the decoded pictures away, so ffmpeg is not charged for writing them.
    const test::Arguments ffmpeg = {
        "ffmpeg", "-v", "error", "-threads", multipleThreads ? "0" : "1",
        "-i",     path, "-f",    "null",     "-"};
    return bench::compare([&] { decodeFile(path, multipleThreads); }, [&] { test::run(ffmpeg); },
                          3);
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    makeStream(folder / "scene.h264");
    const bench::Timing all = compareOn(folder / "scene.h264", true);
    const bench::Timing one = compareOn(folder / "scene.h264", false);
    // The score is the smaller ratio of the two thread settings. All 3000 frames in 5 s would
    // print as 600 frames a second.
    bench::report("h264", std::min(all.ratio(), one.ratio()),
                  "1080p frames a second: %.0f against %.0f on all cores, %.0f against %.0f on one",
                  kFrames / all.ours, kFrames / all.peer, kFrames / one.ours, kFrames / one.peer);
}
