#include "core/src/vision/georegistration/optimizer/TrackingThread.h"

#include <utility>

#include "core/src/vision/georegistration/optimizer/ExceptionAssertHandler.h"

namespace quarnel::vision {

bool TrackingThread::initialize(const Tessel::TrackerParams& params, Tessel::TrackSet* tracks,
                                std::size_t capacity) {
    _capacity = capacity;
    return _tracker.initialize(params, tracks);
}

void TrackingThread::push(tic_grey_image image) {
    if (!_thread.joinable()) _thread = std::thread([this] { run(); });
    std::unique_lock lock(_mutex);
    _changed.wait(lock, [this] { return _jobs.size() < _capacity; });
    _jobs.push_back({std::move(image), std::exchange(_nextMask, std::nullopt)});
    ++_pushed;
    _changed.notify_all();
}

std::optional<int> TrackingThread::take(bool wait) {
    std::unique_lock lock(_mutex);
    const auto isReady = [this] { return _taken < _tracked && (_tracked > 1 || _stopRequested); };
    if (wait) _changed.wait(lock, isReady);
    return isReady() ? std::optional(_taken++) : std::nullopt;
}

void TrackingThread::finish() {
    {
        std::unique_lock lock(_mutex);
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
        if (!_failed) _failed = !runGuarded([&] { track(frame, job); });
        lock.lock();
        ++_tracked;
        _changed.notify_all();
    }
}

void TrackingThread::track(int frame, const Job& job) {
    if (job.mask) _tracker.setMask(*job.mask);
    _tracker.processFrame(frame, job.image);
}

}  // namespace quarnel::vision
