// The capture example's session on a minute of 30 pictures a second, from import to C3D, against a
// recorder that makes 60. A frame of a long take may cost no more than one of a short one.

#include <cstdlib>
#include <string>

#include "benchmarks/support/Bench.h"
#include "benchmarks/support/Usage.h"
#include "tests/support/Files.h"

using namespace quarnel;

namespace {

constexpr int kRecorderRate = 60;
constexpr int kShortTake = 150;
constexpr int kLongTake = 1800;
constexpr char kScript[] = "benchmarks/take/take.py";

bench::Usage process(const std::string& folder, int frames) {
    return bench::measure(
        {test::python(), test::sourcePath(kScript), "process", folder, std::to_string(frames)});
}

}  // namespace

int main() {
    setenv("PYTHONPATH", test::buildPath("python").c_str(), /*overwrite=*/1);
    const test::TemporaryDirectory folder;
    test::runPython(
        kScript, {"record", folder.path(), std::to_string(kShortTake), std::to_string(kLongTake)});
    const bench::Usage inShort = process(folder.path(), kShortTake);
    const bench::Usage inLong = process(folder.path(), kLongTake);
    const double rate = kLongTake / inLong.seconds;
    const double cost = inLong.processorSeconds / kLongTake;
    bench::report(
        "take", rate / kRecorderRate,
        "%.1f frames/s over %d frames, in %.0f MB; %.0f ms of processor time a frame, %.2f "
        "times as much as over %d",
        rate, kLongTake, inLong.peakMegabytes, 1000 * cost,
        cost / (inShort.processorSeconds / kShortTake), kShortTake);
}
