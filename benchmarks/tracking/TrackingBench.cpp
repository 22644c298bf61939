// The time to track a frame must not grow with the length of the take.

#include <stdexcept>

#include "benchmarks/support/Bench.h"
#include "capture/tracking/OnlineTracker.h"
#include "tests/support/tracking/MarkerFace.h"

using namespace quarnel;

namespace {

/// Both passes over a frame of a take whose markers have been detected.
double secondsPerFrame(const test::MarkerFace& face, int frames) {
    const auto project = face.makeProject(1 + frames);
    face.solve(*project, 0);
    for (int frame = 1; frame <= frames; ++frame) face.detect(*project, frame, /*noise=*/0.1f);

    Fenra::VOnlineTracker tracker(project, /*i_ForROMInitialisation=*/false);
    const double seconds = bench::seconds([&] { tracker.Track({}, 1, frames); });
    const auto links = project->GetTrackedPointIdsForImage(face.frameId(frames), face.sensorId(0));
    if (std::ssize(links) != face.markers) throw std::runtime_error("markers were lost");
    return seconds / frames;
}

}  // namespace

int main() {
    const test::MarkerFace face(test::MarkerFace::kPeriod);
    const double shortTake = secondsPerFrame(face, 60);
    const double longTake = secondsPerFrame(face, 600);
    bench::report("tracking", shortTake / longTake, "%.1f frames/s over 60 frames, %.1f over 600",
                  1 / shortTake, 1 / longTake);
}
