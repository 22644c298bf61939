#include <Eigen/LU>
#include <map>
#include <ranges>

#include "core/src/vision/mosaic/video/layout/GraphUtils.h"
#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"
#include "core/src/vision/mosaic/video/tracking/VMatchingAlgo.h"
#include "libs/numerics/timing/Timer.h"

namespace Tarrow {
namespace {

// In seconds.
constexpr double kLongestGap = 1.0;
constexpr double kLongestInterval = 5.0;
constexpr double kNotableGap = 0.5;

/// So many of the last good frames, over `kNotableGap` at most, may become the next key frame.
constexpr std::size_t kMostChoices = 8;

// Of where a key frame's corners lie on the one before, in pixels. Sharp pictures have up to 1.
constexpr double kGoodError = 1.5;
constexpr double kNotableError = 3;
/// Beyond this, few are near the truth over dull ground.
constexpr double kMostError = 4.5;

/// Where the ground could move by so many pixels unseen, its standing still says nothing.
constexpr double kMostHidden = 2;
/// It stands still if it has moved by less than this share of them.
constexpr double kStillShare = 0.75;

/// Reads the frames that can be told apart by their timestamps, in order.
class FrameCursor {
public:
    explicit FrameCursor(IMovieSource& source)
        : _source(source), _leastLeap(kLongestGap * source.getTimestampTicksPerSecond()) {}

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

    const IImageWrapper& image() const { return *_image; }
    Ticks timestamp() const { return _timestamp; }
    /// How many frames `next` has passed over although they had a time.
    int outOfOrder() const { return _outOfOrder; }

private:
    /// A leap ahead counts only when the next frame confirms it. A single damaged timestamp would
    /// otherwise put all that follows into the past.
    bool take(Ticks timestamp) {
        if (timestamp <= _timestamp) return false;
        const double step = _timestamp ? timestamp - _timestamp : kUnknownStep;
        _doubting = !_doubting && step > std::max(_leastLeap, kLeapInSteps * _lastStep);
        if (_doubting) return false;
        _timestamp = timestamp;
        _lastStep = step;
        return true;
    }

    static constexpr double kUnknownStep = std::numeric_limits<double>::infinity();
    static constexpr double kLeapInSteps = 4;

    IMovieSource& _source;
    IImageWrapper* _image = nullptr;
    Ticks _timestamp = 0;
    double _leastLeap;
    double _lastStep = kUnknownStep;
    bool _doubting = false;
    int _outOfOrder = 0;
};

/// Follows the motion from frame to frame, and records it from key frame to key frame.
class KeyFrameChain {
public:
    KeyFrameChain(const MatchingBase& matching, double ticksPerSecond, double leastOverlap,
                  VTrackingData& output)
        : _matching(matching),
          _ticksPerSecond(ticksPerSecond),
          _leastOverlap(leastOverlap),
          _output(output) {}

    void add(const PreparedFrame& frame) {
        if (_state == EState::NoFrame) {
            beginSegment(frame);
        } else if (const auto step = _matching.MatchFrames(
                       _previous, frame, _matching.EstimateShift(_previous, frame))) {
            _lastMatch = frame.timestamp;
            _lost.clear();
            if (mayBeFrozen(frame, step->H)) {
                _still.push_back(frame.timestamp);
            } else {
                advance(frame, step->H);
            }
        } else if (_state == EState::FirstFrame) {
            beginSegment(frame);
        } else {
            closeLastInterval();
            _lost.push_back(frame);
            const bool isTooLong = secondsBetween(_lastMatch, frame.timestamp) > kLongestGap;
            if (isTooLong || _state == EState::NoFrame) beginAnew();
        }
    }

    /// Where frames end or match no longer, they are often coded worst. A short rest in doubt is
    /// left out.
    void closeLastInterval() {
        const bool isShort = secondsBetween(_keyFrame.timestamp, _previous.timestamp) < kNotableGap;
        closeInterval(isShort ? kNotableError : kNoLimit);
    }

    /// Key frames in a row whose place, each on the one before, is uncertain.
    struct Doubt {
        Ticks from, to;
        double error;  ///< The greatest that is likely for one of them, in pixels.
    };
    const std::vector<Doubt>& doubts() const { return _doubts; }

    /// The frames left out because the ground may be frozen in them, in order.
    const std::vector<Ticks>& still() const { return _still; }

private:
    static constexpr double kNoLimit = std::numeric_limits<double>::infinity();

    enum class EState { NoFrame, FirstFrame, Tracking };

    struct Sighting {
        PreparedFrame frame;
        Homography fromKeyFrame;
    };

    /// Makes a key frame. The chain of steps has drifted, so it only serves as the guess for a
    /// direct match; the segment ends if that fails, or is likely to err by more than `mostError`.
    void closeInterval(double mostError = kNoLimit) {
        const std::vector<Sighting> choices = std::exchange(_choices, {});
        if (choices.empty()) return;
        Registration match;
        const Sighting* chosen = chooseKeyFrame(choices, mostError, match);
        if (!chosen) {
            _state = EState::NoFrame;
            return;
        }
        if (const double error = likelyError(match); error > kNotableError) {
            doubt(chosen->frame.timestamp, error);
        }
        const Registration refined = _matching.Refine(_keyFrame, chosen->frame, match);
        _output.add(_keyFrame.timestamp, chosen->frame.timestamp,
                    normalised(rescaled(refined.H, _matching.Scale())));
        _keyFrame = chosen->frame;
        _accumulated = normalised(_accumulated * chosen->fromKeyFrame.inverse());
    }

    void doubt(Ticks next, double error) {
        if (_doubts.empty() || _doubts.back().to != _keyFrame.timestamp) {
            _doubts.push_back({_keyFrame.timestamp, next, 0});
        }
        Doubt& last = _doubts.back();
        last = {last.from, next, std::max(last.error, error)};
    }

    /// The last good frame, or one shortly before it that shows the ground more truly: coders mix
    /// pictures from their neighbours, and spare bits at the end. Null if none matches.
    const Sighting* chooseKeyFrame(const std::vector<Sighting>& choices, double mostError,
                                   Registration& match) const {
        const Sighting* chosen = nullptr;
        double leastError = mostError;
        for (const Sighting& choice : std::views::reverse(choices)) {
            const auto found = _matching.MatchFrames(_keyFrame, choice.frame, choice.fromKeyFrame);
            if (!found || !(likelyError(*found) < leastError)) continue;
            if (isDull(choice.frame) && likelyError(*found) > kMostError) continue;
            chosen = &choice;
            match = *found;
            leastError = likelyError(match);
            if (leastError <= kGoodError) break;
        }
        return chosen;
    }

    bool isDull(const PreparedFrame& frame) const {
        return frame.hiddenShift * _matching.Scale() > kMostHidden;
    }

    /// Whether the frame shows the ground about where the last good one did, and a coder might have
    /// left it there although the camera moved.
    bool mayBeFrozen(const PreparedFrame& frame, const Homography& step) const {
        if (!isDull(frame)) return false;
        const FrameRect area = _matching.ScaledActiveArea();
        const auto before = MappedFrame(Homography::Identity(), area).corners();
        const auto after = MappedFrame(step, area).corners();
        return std::ranges::equal(before, after, [&](const auto& a, const auto& b) {
            return (a - b).norm() < kStillShare * frame.hiddenShift;
        });
    }

    /// In pixels. Four of five key frames err by less. Not for a refined match: at dusk, the detail
    /// is noise.
    double likelyError(const Registration& match) const {
        constexpr double kPerUncertainty = 5, kPerResidue = 1.8;
        return _matching.Scale() *
               std::max(kPerUncertainty * match.uncertainty, kPerResidue * match.residue);
    }

    double secondsBetween(Ticks from, Ticks to) const {
        return ticksBetween(from, to) / _ticksPerSecond;
    }

    /// Right after the last good frame.
    void beginAnew() {
        _state = EState::NoFrame;
        for (const PreparedFrame& frame : std::exchange(_lost, {})) add(frame);
    }

    void beginSegment(const PreparedFrame& frame) {
        _state = EState::FirstFrame;
        _keyFrame = _previous = frame;
        _lastMatch = frame.timestamp;
        _accumulated.setIdentity();
        _choices.clear();
    }

    void advance(const PreparedFrame& frame, const Homography& step) {
        _state = EState::Tracking;
        _previous = frame;
        _accumulated = normalised(step * _accumulated);
        std::erase_if(_choices, [&](const Sighting& choice) {
            return secondsBetween(choice.frame.timestamp, frame.timestamp) > kNotableGap;
        });
        if (_choices.size() == kMostChoices) _choices.erase(_choices.begin());
        _choices.push_back({frame, _accumulated});
        if (secondsBetween(_keyFrame.timestamp, frame.timestamp) > kLongestInterval ||
            likeness(_accumulated) < _leastOverlap) {
            closeInterval();
        }
    }

    /// The overlap with the key frame, less what a change of scale takes: a zoom loses no ground,
    /// but makes frames just as hard to match.
    double likeness(const Homography& H) const {
        const FrameRect area = _matching.ScaledActiveArea();
        const double growth = MappedArea(H, area) / areaOf(area);
        return FrameOverlap(H, area) * std::min(growth, 1 / growth);
    }

    const MatchingBase& _matching;
    double _ticksPerSecond;
    double _leastOverlap;
    VTrackingData& _output;
    std::vector<Doubt> _doubts;
    std::vector<Ticks> _still;

    EState _state = EState::NoFrame;
    PreparedFrame _keyFrame;
    PreparedFrame _previous;           ///< The last good frame.
    Ticks _lastMatch = 0;              ///< When that was last seen, be it in still frames.
    std::vector<PreparedFrame> _lost;  ///< Those since.
    Homography _accumulated;           ///< From the key frame to that one.
    std::vector<Sighting> _choices;    ///< What may become the next key frame, in order.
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
        const auto limit = [](double seconds) {
            return seconds != 0 ? seconds : std::numeric_limits<double>::infinity();
        };
        return std::min(limit(_movieSource->getDurationSeconds()), limit(_endTime));
    }

    double ticksPerSecond() const { return _movieSource->getTimestampTicksPerSecond(); }
    double timeOf(Ticks timestamp) const {
        return ticksBetween(_firstTimestamp, timestamp) / ticksPerSecond() + _startTime;
    }

    EResult track(double end) {
        if (takeAbort()) return EAborted;
        FrameCursor frames(*_movieSource);
        if (!frames.startAt(_startTime)) return ESuccess;
        if (!_matching.Start(sizeOf(frames.image()))) return fail(kMaskTooSmall);
        _firstTimestamp = frames.timestamp();

        KeyFrameChain chain(_matching, ticksPerSecond(), _overlapFrac, _trackingData);
        int passedOver = 0;
        _timestamps.clear();
        do {
            const double time = timeOf(frames.timestamp());
            if (_endTime != 0 && time > _endTime) break;
            _timestamps.push_back(frames.timestamp());
            if (sizeOf(frames.image()) == _matching.FrameSize()) {
                PreparedFrame frame;
                _matching.PrepareFrame(frames.timestamp(), frames.image(), frame);
                chain.add(frame);
            } else {
                ++passedOver;
            }
            if (time > _startTime && time < end) progress((time - _startTime) / (end - _startTime));
            if (takeAbort()) return EAborted;
        } while (frames.next());
        chain.closeLastInterval();

        if (passedOver > 0) log() << "Left out " << passedOver << " frames of another size\n";
        if (frames.outOfOrder() > 0) {
            log() << "Left out " << frames.outOfOrder() << " frames with timestamps out of order\n";
        }
        for (const auto& [from, to, error] : chain.doubts()) {
            log() << "Uncertain from " << timeOf(from) << "s to " << timeOf(to)
                  << "s, where key frames show too little detail, and may lie "
                  << std::lround(error) << " pixels off\n";
        }
        _still = chain.still();
        return ESuccess;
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
        stretches[std::numeric_limits<Ticks>::max()];
        Ticks end = _firstTimestamp;
        for (const auto& [first, last] : stretches) {
            const auto from = std::ranges::upper_bound(_timestamps, end);
            const auto to = std::ranges::lower_bound(_timestamps, first);
            if (from < to && timeOf(*std::prev(to)) - timeOf(end) > kNotableGap) {
                const auto still =
                    std::ranges::lower_bound(_still, first) - std::ranges::upper_bound(_still, end);
                log() << "Left out " << to - from << " frames after " << timeOf(end)
                      << (2 * still > to - from ? "s, in which dull ground stands still\n"
                                                : "s, which match no others\n");
            }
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
    std::vector<Ticks> _still;
    VTrackingData _trackingData;
};

}  // namespace

IMotionTracker* createMotionTracker() {
    return newOrNull<VMotionTracker>();
}

}  // namespace Tarrow
