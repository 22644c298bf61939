#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>

#include "libs/matching/tracker/FeatureTracker.h"

namespace quarnel::vision {

/// Runs the feature tracker beside the one thread that feeds it. Frames are numbered from 0.
class TrackingThread {
public:
    /// Drops the frames that wait.
    ~TrackingThread() { stop(); }

    /// Borrows `tracks`. At most `capacity` frames will wait for the tracker.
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

    /// The tracker has thrown. Later frames come out without tracks.
    bool hasFailed() const { return _failed; }

private:
    struct Job {
        tic_grey_image image;
        std::optional<tic_grey_image> mask;
    };

    void run();
    void track(int frame, const Job& job);
    void stop();

    Tessel::FeatureTracker _tracker;
    std::size_t _capacity = 1;
    std::optional<tic_grey_image> _nextMask;
    int _pushed = 0, _taken = 0;
    std::atomic<bool> _failed = false;

    std::mutex _mutex;  ///< Guards the next three.
    std::deque<Job> _jobs;
    int _tracked = 0;
    bool _stopRequested = false;
    std::condition_variable _changed;
    std::thread _thread;
};

}  // namespace quarnel::vision
