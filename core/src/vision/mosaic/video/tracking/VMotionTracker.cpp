/*
 * Follows a movie from its start time and links its key frames by homographies. The calling thread
 * reads frames through a cursor that passes over doubtful timestamps, and hands their grey images
 * to a feed. The feed prepares each frame and matches it to the one before, on other threads where
 * it can, then gives the frames to the chain in reading order. When reading ends, the feed must be
 * emptied before the chain is finished, and only then are the links stored. The log then names
 * uncertain stretches, segments and the gaps around them.
 */
#include <deque>
#include <future>
#include <map>
#include <ranges>
#include <span>

#include "core/src/vision/mosaic/video/layout/GraphUtils.h"
#include "core/src/vision/mosaic/video/tracking/KeyFrameChain.h"
#include "core/src/vision/mosaic/video/tracking/VMatchingAlgo.h"
#include "libs/numerics/timing/Timer.h"
#include "libs/parallel/ForEach.h"

namespace Tarrow {
namespace {

/// Longer gaps are named, in seconds.
constexpr double kNotableGap = 0.5;

/// Reads the frames that can be told apart by their timestamps, in order.
class FrameCursor {
public:
    explicit FrameCursor(IMovieSource& source)
        : _source(source), _leastLeap(kLeapInSeconds * source.getTimestampTicksPerSecond()) {}

    bool startAt(double seconds) {
        Ticks timestamp = 0;
        return _source.getImageAtTime(seconds, _image, timestamp) && (take(timestamp) || next());
    }

    /// Passes over frames that have no time, or none later than the last, or a doubtful one.
    bool next() {
        for (Ticks timestamp = 0; _source.getNextImage(_image, timestamp);) {
            if (take(timestamp)) return true;
            _outOfOrder += timestamp != 0;
        }
        return false;
    }

    // Before `startAt` has succeeded there may be no image to refer to. Frames passed over replace
    // the image but not the timestamp, so the two belong together only while the last call of
    // `startAt` or `next` gave true.
    const IImageWrapper& image() const { return *_image; }
    Ticks timestamp() const { return _timestamp; }
    /// How many frames `next` has passed over although they had a time.
    int outOfOrder() const { return _outOfOrder; }

private:
    /// A leap ahead counts only when the next frame confirms it. A single damaged timestamp would
    /// otherwise put all that follows into the past.
    bool take(Ticks timestamp) {
        // As `_timestamp` starts at 0, this also passes over frames that have no time.
        if (timestamp <= _timestamp) return false;
        const double step = _timestamp ? timestamp - _timestamp : kUnknownStep;
        // With 1000 ticks a second and a last step of 200, the limit is the larger of 1000 and
        // 800. A frame 5000 ahead is doubted and dropped; the next later one is taken whatever its
        // step, because `_doubting` is then set. The first two frames taken are never doubted, as
        // the limit is still infinite for them.
        _doubting = !_doubting && step > std::max(_leastLeap, kLeapInSteps * _lastStep);
        if (_doubting) return false;
        _timestamp = timestamp;
        _lastStep = step;
        return true;
    }

    static constexpr double kUnknownStep = std::numeric_limits<double>::infinity();
    static constexpr double kLeapInSeconds = 1;
    static constexpr double kLeapInSteps = 4;

    IMovieSource& _source;
    IImageWrapper* _image = nullptr;
    Ticks _timestamp = 0;
    double _leastLeap;
    double _lastStep = kUnknownStep;
    bool _doubting = false;
    int _outOfOrder = 0;
};

/// Prepares frames on other threads, each with its step from the one before, while the caller reads
/// the next ones. They join the chain in order.
class FrameFeed {
public:
    FrameFeed(const MatchingBase& matching, KeyFrameChain& chain)
        : _matching(matching), _chain(chain) {}

    void add(Ticks timestamp, const tic_grey_image& grey) {
        // With room for 8, the ninth frame waits until the oldest has joined the chain, which
        // bounds the frames held at once.
        if (_coming.size() == _most) addFirst();
        // Where no thread can be had, `get` does the work.
        const std::shared_future<PreparedFrame> prepared =
            std::async([=, this, last = std::exchange(_lastGrey, grey)] {
                return _matching.PrepareFrame(timestamp, grey, last);
            });
        // The task of this frame and that of the next both read `prepared`, hence the shared
        // future. A step waits for two preparations but not for another step, so successive steps
        // can run side by side.
        _coming.push_back(std::async([=, this, last = std::exchange(_last, prepared)] {
            PreparedFrame frame = prepared.get();
            if (last.valid()) {
                frame.step = _matching.MatchStep(last.get(), frame);
                frame.stepStart = last.get().timestamp;
            }
            return frame;
        }));
    }
    void finish() {
        while (!_coming.empty()) addFirst();
    }

private:
    void addFirst() {
        // Waits for the frame, and rethrows here what its task threw. The chain is touched only on
        // the caller's thread.
        _chain.add(_coming.front().get());
        _coming.pop_front();
    }

    const MatchingBase& _matching;
    KeyFrameChain& _chain;
    const std::size_t _most = quarnel::parallel::availableThreads();
    tic_grey_image _lastGrey;
    std::shared_future<PreparedFrame> _last;
    // Futures of `std::async` wait for their running tasks when destroyed. After an abort this
    // holds `track` back until those tasks no longer use the matcher.
    std::deque<std::future<PreparedFrame>> _coming;
};

class VMotionTracker final : public VMatchingAlgo<IMotionTracker> {
public:
    VMotionTracker() : VMatchingAlgo("MotionTracker: ") {}

    void setTimeRange(double start, double end) override {
        _startTime = start;
        _endTime = end;
    }
    void setOverlapFraction(double fraction) override { _overlapFrac = fraction; }
    void setFrameStep(unsigned int step) override { _frameStep = step; }
    const ITrackingData* getTrackingData() const override { return &_trackingData; }

private:
    EResult execute() override {
        if (const char* complaint = findMissingInput()) return fail(complaint);
        _movieSource->setFrameStep(_frameStep);
        const double end = endOfRange();
        logSettings(end);
        clearDebugDirectory();
        progress(0);

        const Timer timer(true);
        if (const EResult result = track(end)) return result;
        progress(1);
        if (takeAbort()) return EAborted;
        logSegments(timer.elapsed_s());
        return ESuccess;
    }

    /// Infinite when neither the movie nor the caller tells it. It only serves to show progress: a
    /// duration comes from the last timestamp, which may be damaged or of a joined recording.
    double endOfRange() const {
        // Zero stands for no limit. A duration of 60 with an end time of 0 gives 60, and with one
        // of 45 gives 45.
        const auto limit = [](double seconds) {
            return seconds != 0 ? seconds : std::numeric_limits<double>::infinity();
        };
        return std::min(limit(_movieSource->getDurationSeconds()), limit(_endTime));
    }

    double ticksPerSecond() const { return _movieSource->getTimestampTicksPerSecond(); }
    // The first frame taken counts as the start time. With a start of 10, 1000 ticks a second and
    // a first timestamp of 52000, the timestamp 54500 gives 12.5 s.
    double timeOf(Ticks timestamp) const {
        return ticksBetween(_firstTimestamp, timestamp) / ticksPerSecond() + _startTime;
    }

    EResult track(double end) {
        if (takeAbort()) return EAborted;
        FrameCursor frames(*_movieSource);
        if (!frames.startAt(_startTime)) return ESuccess;
        if (!_matching.Start(sizeOf(frames.image()))) return fail(kMaskTooSmall);
        if (_matching.ScaledActiveArea().is_empty()) {
            return fail("ERROR: The active area lies outside the frames");
        }
        _firstTimestamp = frames.timestamp();

        KeyFrameChain chain(_matching, ticksPerSecond(), _overlapFrac);
        FrameFeed feed(_matching, chain);
        int passedOver = 0;
        _timestamps.clear();
        do {
            const double time = timeOf(frames.timestamp());
            if (_endTime != 0 && time > _endTime) break;
            // Noted before the size is checked, so that frames left out for their size still count
            // in the gaps.
            _timestamps.push_back(frames.timestamp());
            if (sizeOf(frames.image()) == _matching.FrameSize()) {
                feed.add(frames.timestamp(), _matching.TakeGrey(frames.image()));
            } else {
                ++passedOver;
            }
            // The two tests together make the divisor positive. With an infinite end the quotient
            // is 0.
            if (time > _startTime && time < end) progress((time - _startTime) / (end - _startTime));
            if (takeAbort()) return EAborted;
        } while (frames.next());
        feed.finish();
        chain.finish();

        if (passedOver > 0) log() << "Left out " << passedOver << " frames of another size\n";
        if (frames.outOfOrder() > 0) {
            log() << "Left out " << frames.outOfOrder() << " frames with timestamps out of order\n";
        }
        for (const auto& [from, to, H, error] : chain.links()) _trackingData.add(from, to, H);
        logDoubts(chain.links());
        _still = chain.still();
        return ESuccess;
    }

    /// Names the stretches of key frames whose place, each on the one before, is uncertain.
    void logDoubts(std::span<const KeyFrameChain::Link> links) {
        const auto isDoubtful = [](const auto& link) {
            return link.error > KeyFrameChain::kNotableError;
        };
        for (auto from = links.begin(); from != links.end();) {
            from = std::find_if(from, links.end(), isDoubtful);
            if (from == links.end()) return;
            // Doubtful links from A to B and from B to C make one stretch. One from D to E begins
            // another, as it does not start where the last ended. The error named is the largest
            // of a single link, not the sum.
            auto to = std::next(from);
            while (to != links.end() && isDoubtful(*to) && to->from == std::prev(to)->to) ++to;
            const double error =
                std::ranges::max(std::ranges::subrange(from, to), {}, &KeyFrameChain::Link::error)
                    .error;
            log() << "Uncertain from " << timeOf(from->from) << "s to " << timeOf(std::prev(to)->to)
                  << "s, where key frames show too little detail, and may lie "
                  << std::lround(error) << " pixels off\n";
            from = to;
        }
    }

    void logSettings(double end) {
        log() << "Tracking range " << _startTime << "s to " << end << "s, overlay mask : ";
        logMaskAndArea();
        log() << "Parameters: featureCount " << _matching.featureCount << ", minPyrLevel "
              << _matching.minPyrLevel << ", matchFrac " << _matching.matchFrac << ", inlierFrac "
              << _matching.inlierFrac << ", overlapFrac " << _overlapFrac << ", frameSkip "
              << _frameStep << '\n';
    }

    void logSegments(float seconds) {
        log() << "Tracked " << BuildMatchGraph(_trackingData).GetVertexCount() << " key frames in "
              << seconds << "s\n";
        std::map<Ticks, Ticks> stretches;
        for (const MatchGraph& segment : SplitIntoSegments(_trackingData)) {
            const auto [first, last] = std::ranges::minmax(segment.GetTimestamps());
            log() << "Segment " << timeOf(first) << "s - " << timeOf(last) << " ("
                  << segment.GetVertexCount() << " key frames)\n";
            stretches[first] = last;
        }
        logGaps(stretches);
    }

    /// Names the frames between the segments, and before and after them, unless they are few.
    void logGaps(std::map<Ticks, Ticks> stretches) {
        // Adds an entry later than the frames, with 0 as its end, so that the loop also looks
        // behind the last segment, or at the whole run when there is none. The map is a copy for
        // this reason.
        stretches[std::numeric_limits<Ticks>::max()];
        Ticks end = _firstTimestamp;
        for (const auto& [first, last] : stretches) {
            const auto from = std::ranges::upper_bound(_timestamps, end);
            const auto to = std::ranges::lower_bound(_timestamps, first);
            // Take 1000 ticks a second, a frame every 200, and segments that end at 1000 and begin
            // at 2000. The frames from 1200 to 1800 lie between, 4 of them over 0.8 s, so the gap
            // is named. The first test also keeps `std::prev` within the list.
            if (from < to && timeOf(*std::prev(to)) - timeOf(end) > kNotableGap) {
                const auto still =
                    std::ranges::lower_bound(_still, first) - std::ranges::upper_bound(_still, end);
                // More than half must stand still: 3 of 4 are enough, 2 of 4 are not.
                log() << "Left out " << to - from << " frames after " << timeOf(end)
                      << (2 * still > to - from ? "s, in which dull ground stands still\n"
                                                : "s, which match no others\n");
            }
            // A segment may end before an earlier one does, and must not move the end back.
            end = std::max(end, last);
        }
    }

    double _startTime = 0;
    double _endTime = 0;
    unsigned int _frameStep = 5;
    double _overlapFrac = 0.8;
    Ticks _firstTimestamp = 0;
    // Of frames in the last run. They rise.
    std::vector<Ticks> _timestamps;
    // `logGaps` finds its place here by binary search, so these must rise too.
    std::vector<Ticks> _still;
    VTrackingData _trackingData;
};

}  // namespace

IMotionTracker* createMotionTracker() {
    return newOrNull<VMotionTracker>();
}

}  // namespace Tarrow
