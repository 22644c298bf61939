// 1080p MPEG-2 at 15 Mbit/s with B pictures into YUV420, against ffmpeg on one thread. The scene
// pans and is noisy, so that vectors and coefficients are those of a camera. An argument names
// another elementary stream to decode.

#include "benchmarks/support/Bench.h"
#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"
#include "quarnel/image/Image.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

using namespace quarnel;

namespace {

constexpr std::size_t kChunk = 16384;
constexpr int kRepeats = 30;

/// Three seconds, repeated until ffmpeg's start-up counts for little.
void makeStream(const std::string& path) {
    const std::string scene = test::run(test::words(
        "ffmpeg -v error -f lavfi -i testsrc2=s=1920x1080:r=30:d=3,scroll=h=0.0013:v=0.0007,"
        "noise=alls=6:allf=t -c:v mpeg2video -b:v 15M -maxrate 15M -bufsize 8M -g 15 -bf 2 "
        "-f mpeg2video -"));
    std::string stream;
    for (int i = 0; i < kRepeats; ++i) stream += scene;
    test::writeText(path, stream + std::string("\0\0\1\xB7", 4));
}

int decode(const std::string& path) {
    const test::Bytes stream = test::readFile(path);
    codecs::mpeg2::VideoDecoder decoder;
    decoder.initialize();
    Image image(Image::YUV420, Image::TOP_LEFT);
    int frames = 0;
    for (std::size_t at = 0; at < stream.size(); at += kChunk) {
        decoder.read(&stream[at], std::min(kChunk, stream.size() - at));
        while (decoder.decode(image)) ++frames;
    }
    return frames;
}

}  // namespace

int main(int count, char** arguments) {
    const test::TemporaryDirectory folder;
    const std::string path = count > 1 ? arguments[1] : folder / "scene.m2v";
    if (count <= 1) makeStream(path);

    int frames = 0;
    const auto peer = test::words("ffmpeg -v error -threads 1 -i " + path + " -f null -");
    const auto timing = bench::compare([&] { frames = decode(path); }, [&] { test::run(peer); });
    bench::report("mpeg2", timing.ratio(), "%.0f frames a second, ffmpeg %.0f",
                  frames / timing.ours, frames / timing.peer);
}
