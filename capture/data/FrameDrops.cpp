#include <iostream>

#include "capture/data/DataManagerUtils.h"
#include "capture/vesk/BurnIn.h"
#include "capture/vesk/video/GopCacheQuarnel.h"
#include "libs/diagnostics/Log.h"
#include "libs/multiview/progress/tmv_progress.h"

namespace Fenra {
namespace {

using VDecodedFrame = VVeskGopCacheQuarnel::VDecodedFrame;

/// Hours of video. A counter that claims more has jumped, and listing its gap would take gigabytes.
constexpr std::int64_t kMaximumDrops = 1'000'000;

/// Locked to timecode, the burnt-in counter runs at ten times its frequency.
int CounterIncrement(const VVeskFrameHeader& header) {
    if (header.m_TickFrequencyOrLtcFrequencyCode >= 0) return 1;
    return static_cast<int>(header.GetSubFramesPerFrame());
}

/// Nothing unless every digit is clear.
std::optional<int> ReadCounter(const std::shared_ptr<VDecodedFrame>& frame, int x, int y) {
    constexpr int kUnclearDistance = 500;
    int distance = 0;
    const int number = ReadBurnInCounter(VDecodedFrame::GetGreyView(frame), x, y, distance);
    if (number == -1 || distance >= kUnclearDistance) return std::nullopt;
    return number;
}

}  // namespace

bool DataManagerUtils::CheckFrameDrops(VVeskGopCacheQuarnel& cache, int burnInX, int burnInY,
                                       int frameCount, int firstFrame, std::set<int>& dropped,
                                       tmv_progress_base& progress) {
    dropped.clear();
    std::shared_ptr<VDecodedFrame> frame = cache.GotoFrameWithOffset(0);
    if (!frame) return false;
    const int increment = CounterIncrement(frame->m_Header);
    std::cerr << "Increment = " << increment << std::endl;

    std::int64_t timeline = firstFrame;
    std::optional<int> previous;
    for (int done = 0; done < frameCount; ++done, ++timeline) {
        progress.update(1.0 / frameCount * done, "Checking for frame drops");
        frame = cache.GotoFrameWithOffset(firstFrame + done);
        if (!frame) return false;

        const std::optional<int> number = ReadCounter(frame, burnInX, burnInY);
        if (number && previous && *number - *previous != increment) {
            const double duration = static_cast<double>(*number - *previous) / increment;
            std::cout << "POTENTIAL DROP!  Frame " << firstFrame + done << ", Duration " << duration
                      << std::endl;
            const auto missing = static_cast<int>(duration - 1);
            if (std::ssize(dropped) + missing > kMaximumDrops) {
                VANTRACE_ERROR("Fenra", "The burnt-in frame number jumps from %d to %d.", *previous,
                               *number);
                return false;
            }
            for (int i = 0; i < missing; ++i) dropped.insert(static_cast<int>(timeline + i));
            timeline += missing;
        }
        previous = number;
    }
    return true;
}

}  // namespace Fenra
