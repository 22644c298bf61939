// `Tessel::FeatureTracker` against a tracker put together from OpenCV, on 1280 x 720 frames.

#include "libs/matching/tracker/FeatureTracker.h"

#include <numbers>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#include <opencv2/video.hpp>

#include "benchmarks/support/Bench.h"
#include "tests/support/photos/Photographs.h"

namespace {

using namespace quarnel;

constexpr int kWidth = 1280, kHeight = 720;
constexpr int kLoop = 100;

/// A photograph under a swaying camera, with sensor noise. The last frame leads into the first.
std::vector<cv::Mat1b> filmLoop() {
    const tic_grey_image photograph = test::greyPhotograph("aero1.jpg");
    std::vector<cv::Mat1b> frames;
    cv::Mat1s noise(kHeight, kWidth);
    for (int i = 0; i < kLoop; ++i) {
        // The phase stops one step short of a full turn, so going from frame 99 back to frame 0 is
        // a step like any other.
        const double phase = 2 * std::numbers::pi * i / kLoop;
        // The vertical sway has twice the frequency of the horizontal one, which draws a figure of
        // eight. At frame 25 the phase is a quarter turn and the shift is (420, 120).
        const tnl_vector_2 shift(320 + 100 * std::sin(phase), 120 + 60 * std::sin(2 * phase));
        tic_grey_image frame =
            test::warped(photograph, test::similarity(3 * std::cos(phase), 2.4, {320, 240}, shift),
                         kWidth, kHeight);
        // The noise has mean 0 and deviation 2, so about half of it is negative; hence the signed
        // 16-bit matrix.
        cv::randn(noise, 0, 2);
        // The sum saturates to 0..255 instead of wrapping. The first operand is only a header over
        // the warped frame's pixels, while the result gets a new matrix, so it outlives that
        // frame.
        cv::add(cv::Mat(kHeight, kWidth, CV_8U, frame.data()), noise, frames.emplace_back(),
                cv::noArray(), CV_8U);
    }
    return frames;
}

class Ours {
public:
    // The tracker is handed the address of the track set, which is therefore declared first and
    // destroyed last.
    Ours() { _tracker.initialize({.width = kWidth, .height = kHeight}, &_tracks); }

    /// The number of points followed into the frame.
    int track(cv::Mat1b frame) {
        // The index keeps rising from one play to the next, so the repeated loop looks like one
        // long film.
        _tracker.processFrame(_index++, tic_grey_image(kWidth, kHeight, frame.data, frame.step));
        return _tracker.primary().statistics().active;
    }

private:
    Tessel::TrackSet _tracks;
    Tessel::FeatureTracker _tracker;
    int _index = 0;
};

/// Does the same work with the same settings: it too tracks at half size, and seeks corners only
/// every second or when a fifth is lost. It has no coarse shift, long baseline or track set.
class Peer {
public:
    // Follows the old points, tops them up if needed, then makes this pyramid the previous one. On
    // the first frame there is nothing to follow, and 0 <= 0.8 * 0 seeks corners at once.
    int track(cv::Mat1b frame) {
        cv::pyrDown(frame, _half);
        cv::buildOpticalFlowPyramid(_half, _current, kWindow, kTopLevel);
        if (!_points.empty()) follow();
        const int followed = _points.size();
        // With 300 points at the last top-up, the next comes when 240 or fewer are left, or on the
        // 31st frame.
        if (++_gap > 30 || followed <= 0.8 * _pointsAtKeyFrame) topUp();
        std::swap(_previous, _current);
        return followed;
    }

private:
    using Points = std::vector<cv::Point2f>;

    static inline const cv::Size kWindow{11, 11};
    // In half-size pixels: 608 x 328 inside 640 x 360. The margin of 16 also keeps the squares
    // that topUp blanks around the points inside the mask.
    static inline const cv::Rect kRegion{16, 16, kWidth / 2 - 32, kHeight / 2 - 32};
    static constexpr int kTopLevel = 2;
    static constexpr int kPoints = 300;

    void follow() {
        const cv::TermCriteria stop(cv::TermCriteria::COUNT | cv::TermCriteria::EPS, 50, 1e-4);
        // The backward search starts from the old positions, so `back` must be filled before the
        // second call, which reads it as its first guess.
        Points ends, back = _points, from, to;
        std::vector<uchar> there, home, inliers;
        std::vector<float> errors;
        cv::calcOpticalFlowPyrLK(_previous, _current, _points, ends, there, errors, kWindow,
                                 kTopLevel, stop);
        cv::calcOpticalFlowPyrLK(_current, _previous, ends, back, home, errors, kWindow, kTopLevel,
                                 stop, cv::OPTFLOW_USE_INITIAL_FLOW);
        for (std::size_t i = 0; i < ends.size(); ++i) {
            // A point survives only if it was found both ways, ended inside the region and came
            // back to within a quarter of a pixel of where it began.
            if (there[i] && home[i] && kRegion.contains(ends[i]) &&
                cv::norm(back[i] - _points[i]) <= 0.25) {
                from.push_back(_points[i]);
                to.push_back(ends[i]);
            }
        }
        // The homography itself is dropped. What counts is `inliers`, with one entry for each pair
        // in the order of `from` and `to`.
        cv::findHomography(from, to, cv::RANSAC, 3, inliers, 250);
        _points.clear();
        for (std::size_t i = 0; i < inliers.size(); ++i) {
            if (inliers[i]) _points.push_back(to[i]);
        }
    }

    void topUp() {
        cv::Mat1b mask(_half.size(), 0);
        mask(kRegion) = 255;
        for (const cv::Point at : _points) mask({at.x - 8, at.y - 8, 17, 17}) = 0;
        // At 300 points or more nothing is added. The test is needed because goodFeaturesToTrack
        // takes a maximum of zero or less as no limit.
        if (const int missing = kPoints - _points.size(); missing > 0) {
            Points corners;
            cv::goodFeaturesToTrack(_half, corners, missing, 0.01, 3, mask, 5, 5);
            _points.insert(_points.end(), corners.begin(), corners.end());
        }
        // Counts what is really there, which may be below 300, so that a scene with few corners
        // does not set off a search on every frame.
        _pointsAtKeyFrame = _points.size();
        _gap = 0;
    }

    cv::Mat1b _half;
    std::vector<cv::Mat> _previous;
    std::vector<cv::Mat> _current;
    Points _points;
    int _pointsAtKeyFrame = 0;
    int _gap = 0;
};

/// The mean number of points for each frame.
int play(auto& tracker, const std::vector<cv::Mat1b>& frames) {
    int points = 0;
    for (const cv::Mat1b& frame : frames) points += tracker.track(frame);
    // The division drops the fraction.
    return points / kLoop;
}

double millisecondsPerFrame(double seconds) {
    return 1000 * seconds / kLoop;
}

}  // namespace

int main() {
    cv::setNumThreads(1);
    const std::vector<cv::Mat1b> frames = filmLoop();

    Ours ours;
    Peer peer;
    int ourPoints = 0, peerPoints = 0;
    // Both trackers live outside the measured calls, so a repeated run goes on from the state the
    // last one left. The point counts are those of the last run.
    const bench::Timing speed = bench::compare([&] { ourPoints = play(ours, frames); },
                                               [&] { peerPoints = play(peer, frames); });
    bench::report(
        "feature-tracker", speed.ratio(), "%.2f ms a frame for %d points; OpenCV %.2f ms for %d",
        millisecondsPerFrame(speed.ours), ourPoints, millisecondsPerFrame(speed.peer), peerPoints);

    Ours old, young;
    // This makes 100 loops, against one for `young`. Both then age alike while they are compared,
    // so the lead of 9,900 frames stays if they are played equally often.
    for (int frame = 0; frame < 10000; frame += kLoop) play(old, frames);
    play(young, frames);
    const bench::Timing ageing =
        bench::compare([&] { play(old, frames); }, [&] { play(young, frames); });
    bench::report("feature-tracker-long", ageing.ratio(),
                  "%.2f ms a frame after 10,000 frames; %.2f ms after 100",
                  millisecondsPerFrame(ageing.ours), millisecondsPerFrame(ageing.peer));
}
