// Reading a take frame by frame through the data manager, against ffmpeg decoding the same video
// to BGR. Each side opens its file anew and chooses its own number of threads.

#include <stdexcept>

#include "benchmarks/support/Bench.h"
#include "capture/data/DataManager.h"
#include "tests/support/Process.h"
#include "tests/support/capture/CaptureFile.h"

using namespace Fenra;
using namespace quarnel;

namespace {

constexpr int kFrames = 300;

void readTake(const std::string& path) {
    const auto database = std::make_shared<VDatabase>();
    const SensorId sensor = database->GetSensors().add_next({"camera", 1, 1280, 720});
    database->GetImageFileSpecs().add(sensor, {path, false, 0});
    std::vector<FrameId> frames(kFrames);
    for (FrameId& frame : frames) frame = database->GetFrames().add();
    database->GetSequences().add_next(frames);

    const VDataManager manager(database);
    for (const FrameId frame : frames) {
        if (manager.GetImage(frame, sensor).empty()) throw std::runtime_error("a frame is missing");
    }
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    const std::string path = folder / "take.vesk";
    test::makeCaptureFiles({{path, R"("lead_in": 0, "frames": )" + std::to_string(kFrames)}});

    const test::Arguments ffmpeg{"ffmpeg",   "-v",    "error", "-i",   test::videoOf(path),
                                 "-pix_fmt", "bgr24", "-f",    "null", "-"};
    const bench::Timing timing =
        bench::compare([&] { readTake(path); }, [&] { test::run(ffmpeg); }, 3);
    bench::report("capture-read", timing.ratio(), "1280x720: %.0f frames/s, ffmpeg %.0f",
                  kFrames / timing.ours, kFrames / timing.peer);
}
