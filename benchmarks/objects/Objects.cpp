// Follows five walkers before a standing camera. A tracker holds one while it does not report a
// loss and the middle of its box lies on the walker.

#include <ctime>
#include <deque>
#include <sstream>
#include <stdexcept>

#include "benchmarks/support/Bench.h"
#include "quarnel/vision/ObjectTracker.h"
#include "quarnel/vision/Rigid2DObjectTracker.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace {

using namespace quarnel;

constexpr char kVideo[] = "/usr/share/doc/opencv-doc/examples/data/vtest.avi";
const Size kSize(768, 576);
// The brightness samples of one frame, 442368. With the two quarter-size colour planes a frame
// takes 3 / 2 of that, 663552 bytes.
constexpr int kPixels = 768 * 576;

struct Frame {
    Image picture;
    Rectangle walker;
    bool isFirst;  ///< Of this walker.
};

/// Over all frames but the first ones.
struct Result {
    int frames = 0;
    int held = 0;
    double seconds = 0;

    // `isHeld` counts as 0 or 1. A frame that was not held still adds its time.
    void add(bool isHeld, double time) {
        ++frames;
        held += isHeld;
        seconds += time;
    }
    // Both averages divide by `frames`, so they need at least one added frame to give a number.
    double share() const { return 100.0 * held / frames; }
    double milliseconds() const { return 1e3 * seconds / frames; }
};

// Runs one tracker and one object through the frames of all walkers in order. `track` has to start
// them afresh wherever `isFirst` is set, and `isSeen` tells whether the tracker itself still
// claims the object.
template <class Tracker, class Object>
Result follow(const std::deque<Frame>& frames, auto track, auto isSeen) {
    Result result;
    Tracker tracker;
    Object object;
    for (const Frame& frame : frames) {
        // This is processor time of the whole process, not time on the clock, so work spread over
        // several threads adds up.
        const std::clock_t start = std::clock();
        if (!track(tracker, object, frame)) throw std::runtime_error("a tracker failed");
        const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
        // Skipped only after `track` has run, because the first frame sets the tracker up for
        // those that follow.
        if (frame.isFirst) continue;
        result.add(isSeen(object) && frame.walker.contains(object.getPosition()), seconds);
    }
    return result;
}

void report(const char* name, const Result& ours, const Result& peer) {
    // Total seconds can stand in for time per frame, since both sides count the same frames: all
    // but the first of each walker.
    bench::report(name, peer.seconds / ours.seconds,
                  "%.1f ms a frame, %.0f%% held; CSRT %.1f ms, %.0f%%", ours.milliseconds(),
                  ours.share(), peer.milliseconds(), peer.share());
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    std::istringstream lines(
        test::runPython("benchmarks/objects/follow.py", {kVideo, folder / "pictures"}));
    // The frames below refer to this buffer by pointer, so it has to outlive both calls of
    // follow().
    test::Bytes pictures = test::readFile(folder / "pictures");
    std::uint8_t* picture = pictures.data();

    std::deque<Frame> frames;
    Result peer;
    // Starting at -1 makes the first line open a new walker, as long as the script numbers none of
    // them -1.
    int walker = -1, number, x, y, width, height;
    double peerX, peerY, seconds;
    // Each line describes one picture, in the order in which the pictures lie in the file. The
    // loop ends at the first line that does not parse, or at the end of the text.
    while (lines >> number >> x >> y >> width >> height >> peerX >> peerY >> seconds) {
        Frame& frame = frames.emplace_back();
        frame.isFirst = number != walker;
        walker = number;
        frame.walker = Rectangle(x, y, Size(width, height));
        // The planes lie one behind the other: brightness at 0, the first colour plane at 442368
        // and the second at 442368 * 5 / 4 = 552960. The next picture starts at 663552.
        std::uint8_t* planes[] = {picture, picture + kPixels, picture + kPixels * 5 / 4};
        frame.picture.assignReference(planes, kSize, Image::YUV420, Image::TOP_LEFT, 3);
        picture += kPixels * 3 / 2;
        // Leaves out the first frames just as follow() does, or the two shares would be taken over
        // different frames.
        if (!frame.isFirst) peer.add(frame.walker.contains(Point(peerX, peerY)), seconds);
    }

    const auto rigid = follow<vision::Rigid2DObjectTracker, vision::Rigid2DObject>(
        frames,
        [](auto& tracker, auto& object, const Frame& frame) {
            // The first frame only initializes the tracker and the object; tracking begins with
            // the second.
            return frame.isFirst
                       ? tracker.initialize(frame.picture) && object.initialize(frame.walker, 1)
                       : tracker.track(object, frame.picture, 1);
        },
        [](const auto& object) { return object.getSearchingCount() == 0; });
    const auto textured = follow<vision::ObjectTracker, vision::TexturedObject>(
        frames,
        [](auto& tracker, auto& object, const Frame& frame) {
            // Here the first frame is initialized and then tracked as well. On later frames the
            // left side is true at once, and only track() runs.
            return (!frame.isFirst || (tracker.initialize(frame.picture, false, false) &&
                                       object.initialize(frame.walker, 1))) &&
                   tracker.track(object, frame.picture, 0);
        },
        [](const auto& object) { return object.isTracked(); });
    report("objects", rigid, peer);
    report("objects-textured", textured, peer);
}
