// A survey from its JPEG files to a mosaic at half their resolution, on all cores: mosaic_stills
// with an empty cache, against cv::Stitcher in scans mode. Only ours georegisters and writes its
// result.

#include <FreeImage.h>
#include <sys/resource.h>

#include <iostream>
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
constexpr int kColumns = 6;
/// The peer is stopped after this long, and the ratio is then a lower bound.
constexpr const char* kPeerSeconds = "60";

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

/// What the GPS tells ours. Left to try all pairs, the peer joins look-alikes and fails.
cv::UMat markNeighbours(int count) {
    const auto placeOf = [](int view) {
        const int row = view / kColumns, along = view % kColumns;
        return cv::Point(row % 2 == 0 ? along : kColumns - 1 - along, row);
    };
    cv::Mat1b mask(count, count);
    for (int a = 0; a < count; ++a) {
        for (int b = 0; b < count; ++b) mask(a, b) = cv::norm(placeOf(a) - placeOf(b)) < 1.5;
    }
    return mask.getUMat(cv::ACCESS_READ).clone();
}

/// Returns the number of images that it joined.
std::size_t stitch(const std::vector<std::string>& paths) {
    std::vector<cv::Mat> images(paths.size());
    cv::parallel_for_({0, static_cast<int>(images.size())}, [&](const cv::Range& range) {
        for (int i = range.start; i < range.end; ++i) images[i] = load(paths[i]);
    });
    const cv::Ptr<cv::Stitcher> stitcher = cv::Stitcher::create(cv::Stitcher::SCANS);
    stitcher->setCompositingResol(kWidth * kHeight / 4e6);
    stitcher->setMatchingMask(markNeighbours(static_cast<int>(images.size())));
    // Its affine adjustment of these tilted views takes a minute, and the run then aborts.
    stitcher->setBundleAdjuster(cv::makePtr<cv::detail::NoBundleAdjuster>());
    cv::Mat mosaic;
    return stitcher->stitch(images, mosaic) == cv::Stitcher::OK ? stitcher->component().size() : 0;
}

/// Says how it ended. OpenBLAS's threads would only spin on the peer's small matrices.
std::string runPeer(const Views& views) {
    test::Arguments command{"env", "OPENBLAS_NUM_THREADS=1", "timeout", kPeerSeconds,
                            test::buildPath("bench/still-mosaic")};
    command.insert(command.end(), views.paths.begin(), views.paths.end());
    const test::ProcessResult result = test::Process(command).wait();
    constexpr int kTimedOut = 124;
    if (result.status != 0 && result.status != kTimedOut) throw std::runtime_error(result.errors);
    return result.status == kTimedOut ? "is stopped" : "joins " + result.output;
}

/// Of the child processes that have ended.
rusage getUsage() {
    rusage usage{};
    getrusage(RUSAGE_CHILDREN, &usage);
    return usage;
}

/// Unlike the clock's, they hold on a busy machine.
double countProcessorSeconds(const std::function<void()>& runChild) {
    const auto total = [] {
        const rusage usage = getUsage();
        const auto [user, system] = std::pair(usage.ru_utime, usage.ru_stime);
        return 1.0 * (user.tv_sec + system.tv_sec) + 1e-6 * (user.tv_usec + system.tv_usec);
    };
    const double before = total();
    runChild();
    return total() - before;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc > 1) {
        std::cout << stitch({argv + 1, argv + argc});
        return 0;
    }
    const Views small(kColumns, 5), large(2 * kColumns, 10);
    double smallWork = 0, largeWork = 0;
    const bench::Timing growth =
        bench::compare([&] { smallWork = countProcessorSeconds([&] { runOurs(small); }); },
                       [&] { largeWork = countProcessorSeconds([&] { runOurs(large); }); }, 1);
    const double peak = static_cast<double>(getUsage().ru_maxrss) / 1024;

    std::string ending;
    const double peer = bench::seconds([&] { ending = runPeer(small); });
    bench::report("still-mosaic", peer / growth.ours,
                  "30 views in %.1f s; cv::Stitcher %s after %.1f s; 120 views take %.1f times as "
                  "long, in %.0f MiB; %.1f and %.1f s of processor time",
                  growth.ours, ending.c_str(), peer, growth.ratio(), peak, smallWork, largeWork);
}
