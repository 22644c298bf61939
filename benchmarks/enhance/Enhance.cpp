// Colour enhancement, debanding and dehazing of a decoded 1920 x 1080 frame, each measuring the
// frame anew, against one frame period at 30 frames a second. One thread.

#include <algorithm>
#include <cstdlib>
#include <opencv2/core.hpp>

#include "benchmarks/support/Bench.h"
#include "quarnel/vision/ColorEnhancer.h"
#include "quarnel/vision/Debander.h"
#include "quarnel/vision/Dehazer.h"
#include "tests/support/photos/Photographs.h"

namespace {

using namespace quarnel;

// Unlike assert, this still checks when NDEBUG is defined, so a failed step can never pass for a
// fast one.
void require(bool done) {
    if (!done) std::abort();
}

// Takes the shortest of 30 runs, as the one least disturbed by other load. The starting value of
// 1e9 s is above any real run, so the first run always replaces it.
double bestMilliseconds(const std::function<bool()>& work) {
    double best = 1e9;
    for (int round = 0; round < 30; ++round) {
        best = std::min(best, bench::seconds([&] { require(work()); }));
    }
    return best * 1e3;
}

}  // namespace

int main() {
    cv::setNumThreads(1);
    tic_colour_image pixels = test::warped(test::colourPhotograph("aero1.jpg"),
                                           test::similarity(0, 3.1, {0, 0}), 1920, 1080);
    Image photograph, frame, output;
    // The conversion to YUV420 happens before any timing, so the three filters are charged only
    // for their own work.
    require(
        photograph.assignReference(pixels.data(), {1920, 1080}, Image::RGB24, Image::TOP_LEFT) &&
        photograph.convert(frame, Image::YUV420));

    vision::ColorEnhancer enhancer;
    vision::Debander debander;
    vision::Dehazer dehazer;
    require(enhancer.initialize() && debander.initialize() && dehazer.initialize());
    const double colour = bestMilliseconds(
        [&] { return enhancer.enhance(output, {}, frame, {}, 0.01, 0.99, 0.5, true); });
    const double deband = bestMilliseconds([&] { return debander.deband(output, frame, {}); });
    const double dehaze = bestMilliseconds([&] { return dehazer.dehaze(output, frame, true); });
    // The slowest filter alone sets the score; the times are not added up. If it takes 20 ms, the
    // score is 33.3 / 20, or about 1.67.
    bench::report("enhance", 1e3 / 30 / std::max({colour, deband, dehaze}),
                  "from YUV420: colour %.1f ms, debanding %.1f ms, dehazing %.1f ms", colour,
                  deband, dehaze);
}
