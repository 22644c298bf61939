/*
 * Converts between drop-frame labels and true frame counts in integer arithmetic, and turns a
 * frame count into whole seconds.
 */
#include "capture/timecode/FrameCounts.h"

#include "capture/timecode/TimecodeStandard.h"

namespace {

constexpr std::int64_t kLabelsPerMinute = 1800;
constexpr std::int64_t kFramesPerShortMinute = kLabelsPerMinute - kDroppedLabels;
constexpr std::int64_t kFramesPerTenMinutes = kLabelsPerMinute + 9 * kFramesPerShortMinute;

}  // namespace

std::int64_t DropFrameTimecodeToFrameCount(std::int64_t labelNumber) {
    const std::int64_t minutes = labelNumber / kLabelsPerMinute;
    // Nine minutes in ten lose labels: label 1802, which is 00:01:00;02, gives 1802 - 2 * (1 - 0)
    // = frame 1800.
    return labelNumber - kDroppedLabels * (minutes - minutes / 10);
}

std::int64_t FrameCountToDropFrameTimecode(std::int64_t frameCount) {
    // The first minute of each ten has two frames more than the others, hence the subtraction:
    // frame 1799 yields 0 short minutes, frame 1800 yields 1 and so label 1802. For frames 0 and 1
    // the negative quotient truncates to 0.
    const std::int64_t shortMinutes =
        9 * (frameCount / kFramesPerTenMinutes) +
        (frameCount % kFramesPerTenMinutes - kDroppedLabels) / kFramesPerShortMinute;
    return frameCount + kDroppedLabels * shortMinutes;
}

bool FrameCountToSecondsForStandard(std::uint32_t standard, std::uint32_t frameCount,
                                    std::int32_t& nominalRate, std::uint64_t& seconds) {
    const auto code = static_cast<std::int32_t>(standard);
    const std::uint64_t period = TimecodeStandardFramePeriod(code);
    if (period == 0) return false;
    nominalRate = TimecodeStandardNominalRate(code);
    seconds = frameCount * period / kTicksPerSecond;
    return true;
}
