#include <map>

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

/// Of where a key frame's corners lie on the one before, in pixels. Sharp pictures mostly have less
/// than 1.
constexpr double kNotableUncertainty = 1.5;
/// Four of five key frames err by less than so many times their uncertainty.
constexpr double kErrorPerUncertainty = 3.5;

/// Reads the frames that can be told apart by their timestamps, in order.
class FrameCursor {
public:
    explicit FrameCursor(IMovieSource& source)
        : m_source(source), m_leastLeap(kLongestGap * source.getTimestampTicksPerSecond()) {}

    bool startAt(double seconds) {
        Ticks timestamp = 0;
        return m_source.getImageAtTime(seconds, m_image, timestamp) && (take(timestamp) || next());
    }

    /// Passes over frames that have no time, or none later than the last, or a doubtful one.
    bool next() {
        for (Ticks timestamp = 0; m_source.getNextImage(m_image, timestamp);) {
            if (take(timestamp)) return true;
            m_outOfOrder += timestamp != 0;
        }
        return false;
    }

    const IImageWrapper& image() const { return *m_image; }
    Ticks timestamp() const { return m_timestamp; }
    /// How many frames `next` has passed over although they had a time.
    int outOfOrder() const { return m_outOfOrder; }

private:
    /// A leap ahead counts only when the next frame confirms it. A single damaged timestamp would
    /// otherwise put all that follows into the past.
    bool take(Ticks timestamp) {
        if (timestamp <= m_timestamp) return false;
        const double step = m_timestamp ? timestamp - m_timestamp : kUnknownStep;
        m_doubting = !m_doubting && step > std::max(m_leastLeap, kLeapInSteps * m_lastStep);
        if (m_doubting) return false;
        m_timestamp = timestamp;
        m_lastStep = step;
        return true;
    }

    static constexpr double kUnknownStep = std::numeric_limits<double>::infinity();
    static constexpr double kLeapInSteps = 4;

    IMovieSource& m_source;
    IImageWrapper* m_image = nullptr;
    Ticks m_timestamp = 0;
    double m_leastLeap;
    double m_lastStep = kUnknownStep;
    bool m_doubting = false;
    int m_outOfOrder = 0;
};

/// Follows the motion from frame to frame, and records it from key frame to key frame.
class KeyFrameChain {
public:
    KeyFrameChain(const MatchingBase& matching, double ticksPerSecond, double leastOverlap,
                  VTrackingData& output)
        : m_matching(matching),
          m_ticksPerSecond(ticksPerSecond),
          m_leastOverlap(leastOverlap),
          m_output(output) {}

    void add(const PreparedFrame& frame) {
        if (m_state == EState::NoFrame) {
            beginSegment(frame);
        } else if (const auto step = m_matching.MatchFrames(
                       m_previous, frame, m_matching.EstimateShift(m_previous, frame))) {
            advance(frame, step->H);
        } else if (m_state == EState::FirstFrame) {
            beginSegment(frame);
        } else {
            closeInterval();
            m_lost.push_back(frame);
            const bool isTooLong = secondsBetween(m_previous, frame) > kLongestGap;
            if (isTooLong || m_state == EState::NoFrame) beginAnew();
        }
    }

    /// Makes the last good frame a key frame. The chain of steps has drifted, so it only serves as
    /// the guess for a direct match; the segment ends if that fails.
    void closeInterval() {
        if (m_state != EState::Tracking || m_keyFrame.timestamp == m_previous.timestamp) return;
        const auto match = m_matching.MatchFrames(m_keyFrame, m_previous, m_accumulated);
        if (!match) {
            m_state = EState::NoFrame;
            return;
        }
        const double uncertainty = match->uncertainty * m_matching.Scale();
        if (uncertainty > kNotableUncertainty) {
            m_doubts.emplace(uncertainty, m_previous.timestamp);
        }
        m_output.add(m_keyFrame.timestamp, m_previous.timestamp,
                     normalised(rescaled(match->H, m_matching.Scale())));
        m_keyFrame = m_previous;
        m_accumulated.setIdentity();
    }

    /// The key frames whose place on the one before is uncertain, by that uncertainty in pixels.
    const std::multimap<double, Ticks>& doubts() const { return m_doubts; }

private:
    enum class EState { NoFrame, FirstFrame, Tracking };

    double secondsBetween(const PreparedFrame& from, const PreparedFrame& to) const {
        return ticksBetween(from.timestamp, to.timestamp) / m_ticksPerSecond;
    }

    /// Right after the last good frame.
    void beginAnew() {
        m_state = EState::NoFrame;
        for (const PreparedFrame& frame : std::exchange(m_lost, {})) add(frame);
    }

    void beginSegment(const PreparedFrame& frame) {
        m_state = EState::FirstFrame;
        m_keyFrame = m_previous = frame;
        m_accumulated.setIdentity();
    }

    void advance(const PreparedFrame& frame, const Homography& step) {
        m_state = EState::Tracking;
        m_previous = frame;
        m_lost.clear();
        m_accumulated = normalised(step * m_accumulated);
        if (secondsBetween(m_keyFrame, frame) > kLongestInterval ||
            likeness(m_accumulated) < m_leastOverlap) {
            closeInterval();
        }
    }

    /// The overlap with the key frame, less what a change of scale takes: a zoom loses no ground,
    /// but makes frames just as hard to match.
    double likeness(const Homography& H) const {
        const FrameRect area = m_matching.ScaledActiveArea();
        const double growth = MappedArea(H, area) / areaOf(area);
        return FrameOverlap(H, area) * std::min(growth, 1 / growth);
    }

    const MatchingBase& m_matching;
    double m_ticksPerSecond;
    double m_leastOverlap;
    VTrackingData& m_output;
    std::multimap<double, Ticks> m_doubts;

    EState m_state = EState::NoFrame;
    PreparedFrame m_keyFrame;
    PreparedFrame m_previous;           ///< The last good frame.
    std::vector<PreparedFrame> m_lost;  ///< Those since.
    Homography m_accumulated;           ///< From the key frame to that one.
};

class VMotionTracker final : public VMatchingAlgo<IMotionTracker> {
public:
    VMotionTracker() : VMatchingAlgo("MotionTracker: ") {}

    void setTimeRange(double start, double end) override {
        m_startTime = start;
        m_endTime = end;
    }
    void setOverlapFraction(double fraction) override { m_overlapFrac = fraction; }
    void setFrameStep(unsigned int step) override { m_frameStep = step; }
    const ITrackingData* getTrackingData() const override { return &m_trackingData; }

private:
    EResult execute() override {
        if (const char* complaint = findMissingInput()) return fail(complaint);
        m_movieSource->setFrameStep(m_frameStep);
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
        return std::min(limit(m_movieSource->getDurationSeconds()), limit(m_endTime));
    }

    double ticksPerSecond() const { return m_movieSource->getTimestampTicksPerSecond(); }
    double timeOf(Ticks timestamp) const {
        return ticksBetween(m_firstTimestamp, timestamp) / ticksPerSecond() + m_startTime;
    }

    EResult track(double end) {
        if (takeAbort()) return EAborted;
        FrameCursor frames(*m_movieSource);
        if (!frames.startAt(m_startTime)) return ESuccess;
        if (!m_matching.Start(sizeOf(frames.image()))) return fail(kMaskTooSmall);
        m_firstTimestamp = frames.timestamp();

        KeyFrameChain chain(m_matching, ticksPerSecond(), m_overlapFrac, m_trackingData);
        int passedOver = 0;
        m_timestamps.clear();
        do {
            const double time = timeOf(frames.timestamp());
            if (m_endTime != 0 && time > m_endTime) break;
            m_timestamps.push_back(frames.timestamp());
            if (sizeOf(frames.image()) == m_matching.FrameSize()) {
                PreparedFrame frame;
                m_matching.PrepareFrame(frames.timestamp(), frames.image(), frame);
                chain.add(frame);
            } else {
                ++passedOver;
            }
            if (time > m_startTime && time < end)
                progress((time - m_startTime) / (end - m_startTime));
            if (takeAbort()) return EAborted;
        } while (frames.next());
        chain.closeInterval();

        if (passedOver > 0) log() << "Left out " << passedOver << " frames of another size\n";
        if (frames.outOfOrder() > 0) {
            log() << "Left out " << frames.outOfOrder() << " frames with timestamps out of order\n";
        }
        if (!chain.doubts().empty()) {
            const auto& [uncertainty, keyFrame] = *chain.doubts().rbegin();
            log() << "Uncertain: key frames that show too little detail (" << chain.doubts().size()
                  << "). The one at " << timeOf(keyFrame) << "s may lie "
                  << std::lround(kErrorPerUncertainty * uncertainty) << " pixels off\n";
        }
        return ESuccess;
    }

    void logSettings(double end) {
        log() << "Tracking range " << m_startTime << "s to " << end << "s, overlay mask : ";
        logMaskAndArea();
        log() << "Parameters: featureCount " << m_matching.featureCount << ", minPyrLevel "
              << m_matching.minPyrLevel << ", matchFrac " << m_matching.matchFrac << ", inlierFrac "
              << m_matching.inlierFrac << ", overlapFrac " << m_overlapFrac << ", frameSkip "
              << m_frameStep << '\n';
    }

    void logSegments(float seconds) {
        log() << "Tracked " << BuildMatchGraph(m_trackingData).GetVertexCount() << " key frames in "
              << seconds << "s\n";
        std::map<Ticks, Ticks> stretches;
        for (const MatchGraph& segment : SplitIntoSegments(m_trackingData)) {
            const auto [first, last] = std::ranges::minmax(segment.GetTimestamps());
            log() << "Segment " << timeOf(first) << "s - " << timeOf(last) << " ("
                  << segment.GetVertexCount() << " key frames)\n";
            stretches[first] = last;
        }
        logGaps(stretches);
    }

    /// Names the frames between the segments, and before and after them, unless they are few.
    void logGaps(std::map<Ticks, Ticks> stretches) {
        if (stretches.empty()) return;
        stretches[std::numeric_limits<Ticks>::max()];
        Ticks end = m_firstTimestamp;
        for (const auto& [first, last] : stretches) {
            const auto from = std::ranges::upper_bound(m_timestamps, end);
            const auto to = std::ranges::lower_bound(m_timestamps, first);
            if (from < to && timeOf(*std::prev(to)) - timeOf(end) > kNotableGap) {
                log() << "Left out " << to - from << " frames after " << timeOf(end)
                      << "s, which match no others\n";
            }
            end = std::max(end, last);
        }
    }

    double m_startTime = 0;
    double m_endTime = 0;
    unsigned int m_frameStep = 5;
    double m_overlapFrac = 0.8;
    Ticks m_firstTimestamp = 0;
    std::vector<Ticks> m_timestamps;  ///< Of the frames in the last run, which rise.
    VTrackingData m_trackingData;
};

}  // namespace

IMotionTracker* createMotionTracker() {
    return newOrNull<VMotionTracker>();
}

}  // namespace Tarrow
