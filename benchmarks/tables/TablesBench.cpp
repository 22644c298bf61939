// Whether the cost of a row stays level as a project grows tenfold.

#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>

#include "benchmarks/support/Bench.h"
#include "capture/project/Database.h"

using namespace Fenra;
namespace bench = quarnel::bench;

namespace {

constexpr int kSensors = 4;
constexpr int kDetectionsPerImage = 125;
constexpr int kSmall = 100'000;
constexpr int kLarge = 1'000'000;

/// Adds the detections, recorded for undo, and removes them through their frames.
void addAndRemove(int detectionCount) {
    VDatabase db;
    auto& detections = db.GetDetections();
    while (std::ssize(detections) < detectionCount) {
        const FrameId frame = db.GetFrames().add();
        for (int sensor = 0; sensor < kSensors; ++sensor) {
            for (int index = 0; index < kDetectionsPerImage; ++index) {
                detections.add({{frame, SensorId(sensor)}, Point2DIndex(index)}, {});
            }
        }
    }
    for (const FrameId frame : db.GetFrames().keys()) db.GetFrames().remove(frame);
    if (!detections.empty()) std::abort();
}

/// In one process, the small run would inherit the large one's fragmented heap and look slow.
void runInFreshProcess(int detectionCount) {
    const pid_t child = fork();
    if (child == 0) {
        addAndRemove(detectionCount);
        std::_Exit(0);
    }
    int status = 0;
    if (child < 0 || waitpid(child, &status, 0) != child || status != 0) std::abort();
}

}  // namespace

int main() {
    const bench::Timing timing =
        bench::compare([] { runInFreshProcess(kLarge); }, [] { runInFreshProcess(kSmall); });
    const double large = timing.ours / kLarge * 1e9;
    const double small = timing.peer / kSmall * 1e9;
    bench::report("tables", small / large, "%.0f ns a row at 100,000 rows, %.0f ns at 1,000,000",
                  small, large);
}
