// Neither the time nor the memory that a frame takes may grow with the length of the take, even
// with markers that stay hidden for thousands of frames.

#include <malloc.h>

#include <ctime>
#include <stdexcept>

#include "benchmarks/support/Bench.h"
#include "capture/tracking/OnlineTracker.h"
#include "tests/support/tracking/MarkerFace.h"

using namespace quarnel;

namespace {

constexpr int kShortTake = 300;
constexpr int kLongTake = 3000;
constexpr test::MarkerGrid kGrid{15, 8};  // with the brim, as many markers as a real face has

struct PerFrame {
    double seconds;
    double processorSeconds;  ///< Tells of growth even on a busy machine.
    double megabytes;
};

double megabytesInUse() {
    const struct mallinfo2 heap = mallinfo2();
    return static_cast<double>(heap.uordblks + heap.hblkhd) / 1e6;
}

/// Both passes over a take whose markers have been detected, and the project that comes of it.
PerFrame track(const test::MarkerFace& opening, const test::MarkerFace& take, int frames) {
    const double before = megabytesInUse();
    const auto project = take.makeProject(1 + frames);
    for (int camera = 0; camera < take.cameras; ++camera) {
        project->SetImage({take.frameId(0), take.sensorId(camera)}, opening.view(camera, 0).image);
    }
    opening.solve(*project, 0);
    for (int frame = 1; frame <= frames; ++frame) take.detect(*project, frame, /*noise=*/0.1f);

    Fenra::VOnlineTracker tracker(project, {.TrackingDistance = 15, .TPSPredictionDistance = 10});
    const std::clock_t start = std::clock();
    const double seconds = bench::seconds([&] { tracker.Track({}, 1, frames); });
    const double processorSeconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    const auto links = project->GetTrackedPointIdsForImage(take.frameId(frames), take.sensorId(0));
    if (std::ssize(links) != take.markers - std::ssize(take.occlusion.markers)) {
        throw std::runtime_error("markers were lost");
    }
    return {seconds / frames, processorSeconds / frames, (megabytesInUse() - before) / frames};
}

}  // namespace

int main() {
    const test::MarkerFace opening(1, {}, kGrid);
    const test::MarkerFace take(test::MarkerFace::kPeriod,
                                {.markers = {20, 50, 80, 110}, .first = 0, .last = kLongTake},
                                kGrid);
    const PerFrame inShort = track(opening, take, kShortTake);
    const PerFrame inLong = track(opening, take, kLongTake);
    bench::report("tracking", inShort.processorSeconds / inLong.processorSeconds,
                  "%.1f frames/s over %d frames, %.1f over %d; %.2f MB a frame",
                  1 / inShort.seconds, kShortTake, 1 / inLong.seconds, kLongTake, inLong.megabytes);
}
