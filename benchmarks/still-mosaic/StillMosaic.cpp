// A survey from its JPEG files to a mosaic at half their resolution, on all cores: mosaic_stills
// with an empty cache, against cv::Stitcher in scans mode. Only ours georegisters and writes its
// result.

#include <FreeImage.h>
#include <sys/resource.h>

#include <opencv2/stitching.hpp>

#include "benchmarks/support/Bench.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/survey/Survey.h"

using namespace quarnel;

namespace {

constexpr int kWidth = 2000;
constexpr int kHeight = 1500;

struct Views {
    Views(int columns, int rows)
        : paths(test::renderSurvey(folder.path(), {.columns = columns,
                                                   .rows = rows,
                                                   .width = kWidth,
                                                   .height = kHeight,
                                                   .gainRange = 1.15,
                                                   .magnification = 2})
                    .paths()) {}

    test::TemporaryDirectory folder;
    std::vector<std::string> paths;
};

void runOurs(const Views& views) {
    const test::TemporaryDirectory results;
    const std::string count = std::to_string(views.paths.size());
    const std::string output =
        test::run({test::buildPath("bin/mosaic_stills"), views.folder.path(), results.path()});
    if (output.find(count + " of " + count) == std::string::npos) throw std::runtime_error(output);
}

cv::Mat load(const std::string& path) {
    FIBITMAP* const bitmap = FreeImage_Load(FIF_JPEG, path.c_str());
    cv::Mat image;
    cv::flip(
        cv::Mat(kHeight, kWidth, CV_8UC3, FreeImage_GetBits(bitmap), FreeImage_GetPitch(bitmap)),
        image, 0);
    FreeImage_Unload(bitmap);
    return image;
}

/// Returns the number of images that it joined.
std::size_t runPeer(const Views& views) {
    std::vector<cv::Mat> images(views.paths.size());
    cv::parallel_for_({0, static_cast<int>(images.size())}, [&](const cv::Range& range) {
        for (int i = range.start; i < range.end; ++i) images[i] = load(views.paths[i]);
    });
    const cv::Ptr<cv::Stitcher> stitcher = cv::Stitcher::create(cv::Stitcher::SCANS);
    stitcher->setCompositingResol(kWidth * kHeight / 4e6);
    cv::Mat mosaic;
    return stitcher->stitch(images, mosaic) == cv::Stitcher::OK ? stitcher->component().size() : 0;
}

/// The most that any finished child process has held.
double getPeakMebibytes() {
    rusage usage{};
    getrusage(RUSAGE_CHILDREN, &usage);
    return static_cast<double>(usage.ru_maxrss) / 1024;
}

}  // namespace

int main() {
    const Views small(6, 5), large(12, 10);
    // Before the peer runs, since a child's peak starts from the size of its parent.
    const bench::Timing growth =
        bench::compare([&] { runOurs(small); }, [&] { runOurs(large); }, 2);
    const double peak = getPeakMebibytes();

    std::size_t joined = 0;
    const bench::Timing timing =
        bench::compare([&] { runOurs(small); }, [&] { joined = runPeer(small); }, 1);
    bench::report("still-mosaic", timing.ratio(),
                  "30 views in %.1f s; cv::Stitcher joins %zu in %.1f s; 120 views take %.1f times "
                  "as long, in %.0f MiB",
                  timing.ours, joined, timing.peer, growth.ratio(), peak);
}
