/*
 * Runs feature tracking on a thread of its own and hands the results to the caller's track set
 * frame by frame. Pushed images wait in a bounded queue; the worker tracks them in order and
 * queues the points that each one added. The caller's thread moves these points into its own set
 * when it takes a frame, so the worker never touches that set. One mutex and one condition
 * variable serve both directions. The tracker must be initialized before the first push, which
 * starts the thread.
 */
#include "core/src/vision/georegistration/optimizer/TrackingThread.h"

#include <algorithm>
#include <utility>

#include "core/src/vision/georegistration/optimizer/ExceptionAssertHandler.h"

namespace quarnel::vision {
namespace {

/// In seconds. No setting of the tracker reaches back further.
constexpr double kTracksRemembered = 10;

}  // namespace

bool TrackingThread::initialize(const Tessel::TrackerParams& params, Tessel::TrackSet* tracks,
                                std::size_t capacity) {
    _capacity = capacity;
    _tracks = tracks;
    return _tracker.initialize(params, &_trackerTracks);
}

void TrackingThread::push(tic_grey_image image) {
    if (!_thread.joinable()) _thread = std::thread([this] { run(); });
    std::unique_lock lock(_mutex);
    _changed.wait(lock, [this] { return _jobs.size() < _capacity; });
    // The exchange empties `_nextMask`, so a mask travels with one job. Jobs without a mask leave
    // the tracker's mask as it is.
    _jobs.push_back({std::move(image), std::exchange(_nextMask, std::nullopt)});
    ++_pushed;
    _changed.notify_all();
}

std::optional<int> TrackingThread::take(bool wait) {
    std::unique_lock lock(_mutex);
    const auto isReady = [this] { return _taken < _tracked && (_tracked > 1 || _stopRequested); };
    if (wait) _changed.wait(lock, isReady);
    if (!isReady()) return std::nullopt;
    // The first take shows frames 0 and 1, the second nothing new, and from then on taking frame n
    // shows frame n. After a failure the queue just runs dry.
    for (; _shown <= std::max(_taken, 1) && !_additions.empty(); ++_shown) {
        if (!runGuarded([&] { show(_additions.front()); })) _failed = true;
        _additions.pop_front();
    }
    return _taken++;
}

// Tracks are numbered in the order in which they are first pushed, so both sets give them the same
// ids.
void TrackingThread::show(Additions& additions) {
    for (auto& [frame, points] : additions) {
        for (Tessel::TrackPoint& point : points) {
            // An id equal to the count marks a track not shown before, so new ids must arrive in
            // ascending order without gaps.
            if (point.id != _shownTrackCount) continue;
            point.id = _tracks->newHandle();
            ++_shownTrackCount;
        }
        _tracks->push(frame, std::move(points));
    }
}

void TrackingThread::finish() {
    {
        std::unique_lock lock(_mutex);
        // Stopping drops the jobs that still wait, so they must be worked off first.
        _changed.wait(lock, [this] { return _tracked == _pushed; });
    }
    stop();
}

void TrackingThread::stop() {
    {
        const std::scoped_lock lock(_mutex);
        _stopRequested = true;
        _changed.notify_all();
    }
    if (_thread.joinable()) _thread.join();
}

void TrackingThread::run() {
    std::unique_lock lock(_mutex);
    while (true) {
        _changed.wait(lock, [this] { return _stopRequested || !_jobs.empty(); });
        if (_stopRequested) return;
        const Job job = std::move(_jobs.front());
        _jobs.pop_front();
        _changed.notify_all();

        const int frame = _tracked;
        lock.unlock();
        if (!_failed && !runGuarded([&] { track(frame, job); })) _failed = true;
        lock.lock();
        // Counted after the additions are queued, or `take` could miss them, and also after a
        // failure, or `finish` would wait forever.
        ++_tracked;
        _changed.notify_all();
    }
}

void TrackingThread::track(int frame, const Job& job) {
    if (job.mask) _tracker.setMask(*job.mask);
    _tracker.processFrame(frame, job.image);

    std::vector<int> frames;
    _trackerTracks.getFrames(frames);
    // Ids below this were handed over by earlier calls.
    const std::uint32_t before = _trackCount;
    Additions additions;
    for (auto at = std::ranges::lower_bound(frames, _lastFrame); at != frames.end(); ++at) {
        std::vector<Tessel::TrackPoint>& points = additions.emplace_back(*at).points;
        _trackerTracks.getPoints(*at, 1, points);
        // To a frame that had tracks already, the tracker adds only new ones.
        if (*at == _lastFrame) std::erase_if(points, [&](auto& p) { return p.id < before; });
        if (!points.empty()) _trackCount = std::max(_trackCount, points.back().id + 1);
    }
    if (!frames.empty()) _lastFrame = frames.back();
    _trackerTracks.purgeBefore(frame - _tracker.params().framesFor(kTracksRemembered));

    const std::scoped_lock lock(_mutex);
    _additions.push_back(std::move(additions));
}

}  // namespace quarnel::vision
