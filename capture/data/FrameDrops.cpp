/*
 * Finds the frames that a capture lost, from the number burnt into its pictures: where it grows by
 * more than one step per frame, frames are missing. CheckFrameDrops reads frame by frame, while
 * FindFrameDrops halves the stretches that lost frames and skips those that lost none. Both list
 * positions on the timeline as it would be without losses, so each gap shifts the later ones.
 * ReadCounterFrom and FindCounter locate a readable number and the frame where a given number is
 * reached.
 */
#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <numeric>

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

/// Nothing without a picture, or unless every digit is clear.
std::optional<int> ReadCounter(const std::shared_ptr<VDecodedFrame>& frame, int x, int y) {
    const int number = ReadBurnInCounter(VDecodedFrame::GetGreyView(frame), x, y);
    return number >= 0 ? std::optional(number) : std::nullopt;
}

/// Finds gaps in a capture's counter by halving the way to each.
class VGapSearch {
public:
    struct VReading {
        int m_Frame;
        int m_Number;
    };

    /// The counter grows by `step` from frame to frame.
    VGapSearch(VVeskGopCacheQuarnel& cache, int x, int y, int step)
        : m_Cache(cache), m_X(x), m_Y(y), m_Step(step) {}

    /// The nearest reading from `frame` towards `end`, which is excluded. The steps widen, to pass
    /// over a damaged group of pictures.
    std::optional<VReading> ReadNear(int frame, int end) {
        const int direction = frame < end ? 1 : -1;
        const int reach = std::abs(end - frame);
        int unread = 0;  // Of the distances, up to this one.
        // If nothing can be read, the distances tried are 0, 1, 2, 3, 4, 6, 8, 11 and so on, short
        // of `end`.
        for (int distance = 0, tries = 0; unread < reach && tries < kMostTries; ++tries) {
            auto found = Read(frame + direction * distance);
            // A widened step may have passed readable frames, so this goes back one by one, as far
            // as the distances not yet ruled out. A hit at 6 still tries 5.
            while (found && distance > unread) {
                const auto nearer = Read(frame + direction * --distance);
                if (!nearer) break;
                found = nearer;
            }
            if (found) return found;
            unread = distance + 1;
            distance = std::min(unread + distance / 4, reach - 1);
        }
        return std::nullopt;
    }

    std::int64_t CountLost(const VReading& from, const VReading& to) const {
        // With a step of 2, going from number 100 at frame 10 to 110 at frame 13 makes 5 steps
        // over 3 frames, so 2 were lost.
        return (std::int64_t{to.m_Number} - from.m_Number) / m_Step - (to.m_Frame - from.m_Frame);
    }

    void Search(const VReading& from, const VReading& to) {
        const std::int64_t lost = CountLost(from, to);
        if (lost <= 0) return;
        if (const auto between = ReadBetween(from, to)) {
            Search(from, *between);
            Search(*between, to);
            return;
        }
        // Nothing between can be read, so the gap is put right before `to`. Earlier stretches are
        // searched first, which makes the size of `m_Dropped` the shift so far: 2 lost before
        // frame 13 become 13 and 14, and 1 lost before frame 20 then becomes 22.
        const int next = to.m_Frame + static_cast<int>(std::ssize(m_Dropped));
        for (int i = 0; i < lost; ++i) m_Dropped.insert(next + i);
    }

    std::set<int> m_Dropped;

private:
    static constexpr int kMostTries = 24;

    std::optional<VReading> Read(int frame) {
        const auto number = ReadCounter(m_Cache.GotoFrameWithOffset(frame), m_X, m_Y);
        return number ? std::optional(VReading{frame, *number}) : std::nullopt;
    }

    /// A misread number would not fit between the other two.
    std::optional<VReading> ReadBetween(const VReading& from, const VReading& to) {
        // The midpoint rounds towards `from`, so neighbouring frames leave nothing to read, which
        // ends the recursion.
        const int middle = std::midpoint(from.m_Frame, to.m_Frame);
        for (const int end : {to.m_Frame, from.m_Frame}) {
            const auto found = middle != from.m_Frame ? ReadNear(middle, end) : std::nullopt;
            // Between 100 at frame 10 and 105 at frame 13, with a step of 1, a 900 read at frame
            // 11 gives -797 lost after it and is turned down.
            if (found && CountLost(from, *found) >= 0 && CountLost(*found, to) >= 0) return found;
        }
        return std::nullopt;
    }

    VVeskGopCacheQuarnel& m_Cache;
    const int m_X;
    const int m_Y;
    const int m_Step;
};

}  // namespace

std::optional<int> DataManagerUtils::ReadCounterFrom(VVeskGopCacheQuarnel& cache, int burnInX,
                                                     int burnInY, int& frame) {
    constexpr int kDelay = VVeskGopCacheQuarnel::kPictureDelay;
    constexpr int kMostTries = 64;
    auto position = cache.FindPicture(frame + kDelay);
    if (!position) return std::nullopt;
    for (int tries = 0; position && tries < kMostTries; ++tries) {
        if (const auto number = ReadCounter(cache.GotoFrame(*position), burnInX, burnInY)) {
            frame = static_cast<int>(*position) - kDelay;
            return number;
        }
        position = cache.FindPicture(*position + 1);
    }
    // There were pictures, but none of those tried gave a number. An empty result means instead
    // that there was no picture to try. Either way `frame` is unchanged.
    return -1;
}

int DataManagerUtils::FindCounter(VVeskGopCacheQuarnel& cache, int burnInX, int burnInY, int number,
                                  int guess, int reach) {
    // An unreadable frame must stop the walk that meets it: the fallback `number` fails the
    // forward test, and `number - 1` the backward one.
    const auto readOr = [&](int fallback, int frame) {
        return ReadCounter(cache.GotoFrameWithOffset(frame), burnInX, burnInY).value_or(fallback);
    };
    // If frame 10 reads 103 and the numbers rise by 1, a search for 105 from there stops at frame
    // 12, and the backward walk stays, as frame 11 reads 104.
    int frame = guess;
    while (frame < guess + reach && readOr(number, frame) < number) ++frame;
    while (frame > guess - reach && readOr(number - 1, frame - 1) >= number) --frame;
    return frame;
}

std::optional<std::set<int>> DataManagerUtils::FindFrameDrops(VVeskGopCacheQuarnel& cache,
                                                              int burnInX, int burnInY,
                                                              int firstFrame, int firstNumber,
                                                              int step, int& lastFrame) {
    VGapSearch search(cache, burnInX, burnInY, step);
    const auto last = search.ReadNear(lastFrame, firstFrame - 1);
    if (!last) return std::nullopt;
    lastFrame = last->m_Frame;
    // An assumed reading one frame ahead of the first, so that a loss right before `firstFrame` is
    // counted too.
    const VGapSearch::VReading before{firstFrame - 1, firstNumber - step};
    // Tested ahead of the search, which inserts the lost frames one by one.
    if (search.CountLost(before, *last) > kMaximumDrops) {
        VANTRACE_ERROR("Fenra", "The burnt-in frame number jumps from %d to %d.", firstNumber,
                       last->m_Number);
        return std::nullopt;
    }
    search.Search(before, *last);
    return search.m_Dropped;
}

bool DataManagerUtils::CheckFrameDrops(VVeskGopCacheQuarnel& cache, int burnInX, int burnInY,
                                       int frameCount, int firstFrame, std::set<int>& dropped,
                                       tmv_progress_base& progress) {
    dropped.clear();
    std::shared_ptr<VDecodedFrame> frame = cache.GotoFrameWithOffset(0);
    if (!frame) return false;
    // Refers into the picture that `frame` holds, so it may be used just until the loop replaces
    // that.
    const VVeskFrameHeader& header = frame->m_Header;
    const std::optional<int> start = ReadCounter(frame, burnInX, burnInY);
    const int increment =
        start ? header.GetCounterStep(header.m_FrameNumber, *start) : header.GetCounterStep();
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
            // From 100 to 106 with an increment of 2 is a duration of 3, so 2 are missing. At
            // timeline 50 they are listed as 50 and 51, and this frame itself takes 52.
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
