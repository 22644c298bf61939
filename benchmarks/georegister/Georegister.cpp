// The georegister example on 40 s of flight, against the flight's own duration; and whether memory
// or the cost of a frame grows when an optimizer goes on for ten minutes.

#include <malloc.h>

#include <ctime>
#include <deque>
#include <stdexcept>

#include "benchmarks/support/Bench.h"
#include "quarnel/vision/MetadataOptimizer.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/flight/Flight.h"

using namespace quarnel;
using vision::MetadataOptimizer;

namespace {

constexpr int kFrameRate = 30;
constexpr double kSeconds = 40;
/// There and back.
constexpr int kFramesOfRound = 2 * kSeconds * kFrameRate - 2;
// A round lasts about 80 s of flight, so eight make the 640 s named in the report.
constexpr int kRounds = 8;

/// Flies to and fro, so that the tracks never break.
class Shuttle {
public:
    struct Cost {
        double milliseconds;  ///< Of processor time, for a frame.
        double megabytes;     ///< Allocated since the start.
    };

    // Keeps the whole flight in memory as greyscale, so that flyRound pays nothing for producing
    // frames. The memory baseline is taken after that and before the optimizer is set up, so the
    // stored images do not count but the optimizer's own buffers do.
    explicit Shuttle(test::Flight& flight) {
        flight.play([&](int, const Image& image, const gis::CameraMetadata& camera) {
            image.toGreyscale(_images.emplace_back());
            _cameras.push_back(camera);
        });
        _allocatedBefore = allocated();
        _optimizer.setFrameRate(kFrameRate);
        _optimizer.initialize(test::Flight::kFrameSize, flight.footprint());
    }

    Cost flyRound() {
        // std::clock counts processor time over all threads of the process, not time on the wall.
        const std::clock_t start = std::clock();
        // The index climbs from 0 to 1199 and falls back to 1, and the next round starts at 0. No
        // frame is thus shown twice running, and the scene never jumps. The flight must have given
        // at least 1200 frames.
        for (int i = 0; i < kFramesOfRound; ++i) addFrame(std::min(i, kFramesOfRound - i));
        return {1e3 * (std::clock() - start) / CLOCKS_PER_SEC / kFramesOfRound,
                (allocated() - _allocatedBefore) / 1e6};
    }

    // Call it after flying: with nothing delivered it is not a number.
    double registeredShare() const { return double(_registered) / _delivered; }

private:
    // Large blocks are mapped separately by malloc and are missing from the first figure, so both
    // are added.
    static double allocated() { return mallinfo2().uordblks + mallinfo2().hblkhd; }

    void addFrame(int index) {
        // Microseconds, 33,333 a frame. The clock runs on through all rounds and replaces the
        // recorded timestamps, which would otherwise repeat and run backwards.
        _time += 1'000'000 / kFrameRate;
        gis::CameraMetadata camera = _cameras[index];
        camera.setTimestamp(_time);
        _optimizer.addMetadata(camera);
        std::string text;
        if (_optimizer.addImage(_images[index], _time, text, true) == MetadataOptimizer::FAILURE) {
            throw std::runtime_error("the optimizer has failed");
        }
        // The result is not looked at; the call is here so that its cost is part of the frame's.
        _optimizer.getLowLagMetadata(camera);
        // A frame for which no optimal metadata comes out counts neither as delivered nor against
        // the registered share.
        if (bool registered = false;
            _optimizer.getOptimalMetadata(camera, registered) == MetadataOptimizer::SUCCESS) {
            ++_delivered;
            _registered += registered;
        }
    }

    std::deque<Image> _images;
    std::vector<gis::CameraMetadata> _cameras;
    double _allocatedBefore = 0;
    MetadataOptimizer _optimizer;
    std::uint64_t _time = 0;
    int _delivered = 0, _registered = 0;
};

}  // namespace

int main() {
    test::Flight flight("--seconds 40 --rate 30");
    // Covers the whole process, start-up included; 10 s would score 4.
    const double run = bench::seconds([&] {
        test::run({test::buildPath("bin/georegister"), flight.video(), "--dted", flight.terrain()});
    });

    Shuttle shuttle(flight);
    std::vector<Shuttle::Cost> costs;
    for (int round = 0; round < kRounds; ++round) costs.push_back(shuttle.flyRound());
    // The second round ends at 160 s and the last at 640 s. No cost is added after this, so the
    // references stay valid.
    const Shuttle::Cost &early = costs[1], &late = costs.back();
    bench::report(
        "georegister", kSeconds / run,
        "%.1f s for 40 s of 640 x 360; after 160 s %.2f ms a frame and %.1f MB, after 640 s "
        "%.2f ms and %.1f MB; %.1f%% registered",
        run, early.milliseconds, early.megabytes, late.milliseconds, late.megabytes,
        100 * shuttle.registeredShare());
}
