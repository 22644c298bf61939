// Imports a capture and reads its frames in order, against ffmpeg decoding the same video to BGR.

#include <stdexcept>

#include "benchmarks/support/Bench.h"
#include "capture/data/DataManager.h"
#include "capture/import/DataManagerImport.h"
#include "tests/support/Process.h"
#include "tests/support/capture/CaptureFile.h"

namespace {

using namespace quarnel;

constexpr int kFrames = 1'800;

// Starts from a new database each time, so no run profits from an earlier import. The manager and
// the importer share that database, which is how the manager can give out frames imported after it
// was made.
void importAndRead(const std::string& capture) {
    const auto database = std::make_shared<Fenra::VDatabase>();
    const Fenra::VDataManager manager(database);
    Fenra::DataManagerImport importer(database, manager.GetAppData());
    bool usedBurnIn = false;
    bool noLockPins = false;
    TVeskPropertyMap recorded;
    if (!importer.ImportVeskFiles({capture}, {}, usedBurnIn, noLockPins, recorded)) {
        throw std::runtime_error("the import failed");
    }
    const Fenra::SensorId sensor = manager.SensorIdFromIndex(0);
    for (int index = 0; index < kFrames; ++index) {
        // An empty image means that the frame could not be had; throwing keeps a run that skips
        // frames from being timed as a fast one.
        if (manager.GetImage(importer.GetFrameIdAtIndex(index), sensor).empty()) {
            throw std::runtime_error("a frame is missing");
        }
    }
}

// The null output discards the frames, so the time covers decoding, conversion to BGR and the
// start of the process, but no writing.
void decodeWithFfmpeg(const std::string& video) {
    test::run({"ffmpeg", "-v", "error", "-i", video, "-pix_fmt", "bgr24", "-f", "null", "-"});
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    const std::string capture = folder / "take.vesk";
    // The count goes into the capture's description, so that the loop over `kFrames` asks for as
    // many frames as were made.
    test::makeCaptureFiles(
        {{capture, R"("group_size": 30, "frames": )" + std::to_string(kFrames)}});

    const auto timing = bench::compare([&] { importAndRead(capture); },
                                       [&] { decodeWithFfmpeg(test::videoOf(capture)); });
    bench::report("capture-read", timing.ratio(), "1280x720: %.0f frames/s, ffmpeg %.0f frames/s",
                  kFrames / timing.ours, kFrames / timing.peer);
}
