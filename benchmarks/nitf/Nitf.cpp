// Reading and decoding an uncompressed 8192 x 8192 colour image, against GDAL. Each side runs in a
// process of its own and times itself, so that the peak memory is the reader's alone.

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <limits>
#include <stdexcept>

#include "benchmarks/support/Bench.h"
#include "quarnel/nitf/NITF.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace {

using namespace quarnel;

constexpr unsigned int kSide = 8192;
// Three bytes a pixel: 3 * 8192 * 8192 / 1024 makes 196608 kilobytes, the unit that
// peakKilobytes() reports in, so that measure() can divide one by the other.
constexpr double kImageKilobytes = 3.0 * kSide * kSide / 1024;
constexpr int kRounds = 3;

/// Not from `getrusage`, whose figure a child inherits from its parent.
double peakKilobytes() {
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    for (std::string word; status >> word;) {
        // The label is a word of its own, so the next read takes the number behind it. Without
        // such a line the result stays 0.
        if (word == "VmHWM:") status >> kilobytes;
    }
    return kilobytes;
}

// The child's half of measure(): it prints the seconds and then the kilobytes, and measure() picks
// them out by that position. The image is still alive when the peak is read.
int timeOneRead(const std::string& path) {
    nitf::NITF file;
    nitf::ImageSubheader subheader;
    Image image;
    bool decoded = false;
    const double seconds =
        bench::seconds([&] { decoded = file.read(path) && file.get(subheader, image, 0); });
    std::printf("%f %f\n", seconds, peakKilobytes());
    return decoded ? 0 : 1;
}

// The image is made by reference to `pixels`, so that buffer has to stay in place until the file
// is written.
void writeNoise(const std::string& path) {
    test::Bytes pixels = test::randomBytes(std::size_t{3} * kSide * kSide, 1);
    Image image;
    nitf::NITF file;
    if (!image.assignReference(pixels.data(), Size(kSide, kSide), Image::RGB24, Image::TOP_LEFT) ||
        !file.insert(image, nitf::ImageSubheader()) || !file.write(path)) {
        throw std::runtime_error("cannot write " + path);
    }
}

struct Result {
    // Both start at the largest double, so that the first round's times replace them through
    // std::min.
    bench::Timing timing{std::numeric_limits<double>::max(), std::numeric_limits<double>::max()};
    double memory = 0;  ///< In images.
};

Result measure(const std::string& path) {
    Result result;
    for (int round = 0; round < kRounds; ++round) {
        // A single argument sends main() into timeOneRead(), so each round reads the file in a
        // fresh process.
        const test::Arguments ours = test::words(test::run({test::buildPath("bench/nitf"), path}));
        const double peer = std::stod(test::runPython("benchmarks/nitf/gdal_read.py", {path}));
        result.timing = {std::min(result.timing.ours, std::stod(ours[0])),
                         std::min(result.timing.peer, peer)};
        // Time keeps the best round but memory the worst. A peak of 393216 kilobytes would count
        // as 2 images.
        result.memory = std::max(result.memory, std::stod(ours[1]) / kImageKilobytes);
    }
    return result;
}

}  // namespace

int main(int count, char** arguments) {
    if (count == 2) return timeOneRead(arguments[1]);

    const test::TemporaryDirectory folder;
    writeNoise(folder / "pixels.ntf");
    // The block size equals kSide, so the second file holds the whole image in one block.
    test::run({"gdal_translate", "-q", "-of", "NITF", "-co", "BLOCKSIZE=8192",
               folder / "pixels.ntf", folder / "bands.ntf"});
    const Result pixels = measure(folder / "pixels.ntf");
    const Result bands = measure(folder / "bands.ntf");
    // The worse of the two layouts decides the ratio, and the larger of the two peaks is shown.
    bench::report("nitf", std::min(pixels.timing.ratio(), bands.timing.ratio()),
                  "interleaved by pixel %.0f ms, GDAL %.0f ms; by block %.0f ms, GDAL %.0f ms; "
                  "peak memory %.2f times the image",
                  1e3 * pixels.timing.ours, 1e3 * pixels.timing.peer, 1e3 * bands.timing.ours,
                  1e3 * bands.timing.peer, std::max(pixels.memory, bands.memory));
}
