#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "libs/matching/tracker/FeatureTracker.h"

namespace quarnel::vision {

/// Runs the feature tracker beside the one thread that feeds it. Frames are numbered from 0.
///
/// However far ahead the tracker is, that thread sees only the tracks that were known when the
/// frame it took had been tracked. So what it makes of them does not depend on the threads' timing.
class TrackingThread {
public:
    /// Drops the frames that wait.
    ~TrackingThread() { stop(); }

    /// Borrows `tracks`, which `take` alone adds to. At most `capacity` frames will wait for the
    /// tracker.
    bool initialize(const Tessel::TrackerParams& params, Tessel::TrackSet* tracks,
                    std::size_t capacity);

    /// Holds from the next frame that is pushed.
    void setMask(tic_grey_image mask) { _nextMask = std::move(mask); }
    /// Blocks while the queue is full.
    void push(tic_grey_image image);
    /// The next frame whose tracks are in the set. Frame 0 comes with frame 1, since it has no
    /// tracks before; so wait only when two frames have been pushed, and one is yet to be taken.
    std::optional<int> take(bool wait);
    /// Waits until all frames can be taken, and ends the thread for good.
    void finish();

    /// The tracker has thrown, or there was no memory for its tracks. Later frames come out without
    /// tracks.
    bool hasFailed() const { return _failed; }

private:
    struct Job {
        tic_grey_image image;
        std::optional<tic_grey_image> mask;
    };

    /// The points that were added to one frame.
    struct Addition {
        int frame;
        std::vector<Tessel::TrackPoint> points;
    };
    using Additions = std::vector<Addition>;

    void run();
    void track(int frame, const Job& job);
    void stop();
    void show(Additions& additions);

    // The tracker's, once its thread runs.
    Tessel::TrackSet _trackerTracks;
    Tessel::FeatureTracker _tracker;
    int _lastFrame = 0;  ///< The last that has tracks.
    std::uint32_t _trackCount = 0;

    // The caller's.
    Tessel::TrackSet* _tracks = nullptr;
    std::uint32_t _shownTrackCount = 0;
    int _shown = 0;  ///< The number of frames whose additions are in `_tracks`.
    std::size_t _capacity = 1;
    std::optional<tic_grey_image> _nextMask;
    int _pushed = 0, _taken = 0;
    std::atomic<bool> _failed = false;

    std::mutex _mutex;  ///< Guards the next four.
    std::deque<Job> _jobs;
    std::deque<Additions> _additions;  ///< Of the frames from `_shown` on.
    int _tracked = 0;
    bool _stopRequested = false;
    std::condition_variable _changed;
    std::thread _thread;
};

}  // namespace quarnel::vision
