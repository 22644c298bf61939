/*
 * Reads the number burnt into decoded pictures and finds lost frames from the gaps in it.
 * FindDrops starts from a known first number and a reading near the end, compares how far number
 * and frame have moved, and lets VGapSearch halve the stretches where they disagree, so that
 * intact ones need no further decoding. Pictures may be unreadable or misread, hence the search
 * for readable neighbours and the check that a reading fits between its limits.
 */
#include "capture/data/CounterReader.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "capture/vesk/BurnIn.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

/// Finds gaps in a capture's counter by halving the way to each.
class VGapSearch {
public:
    struct VReading {
        int m_Frame;
        int m_Number;
    };

    /// The counter grows by `step` from frame to frame.
    VGapSearch(const VCounterReader& counter, int step) : m_Counter(counter), m_Step(step) {}

    /// The nearest reading from `frame` towards `end`, which is excluded. The steps widen, to pass
    /// over a damaged group of pictures.
    std::optional<VReading> ReadNear(int frame, int end) {
        const int direction = frame < end ? 1 : -1;
        const int reach = std::abs(end - frame);
        int unread = 0;  // Of the distances, up to this one.
        // While nothing can be read, the distances go 0, 1, 2, 3, 4, 6, 8. After a success at 6
        // the inner loop steps back to try 5, which was skipped. If `frame` equals `end`, nothing
        // is read.
        for (int distance = 0, tries = 0; unread < reach && tries < kMostTries; ++tries) {
            auto found = Read(frame + direction * distance);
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
        // At a step of 2, a number that goes from 20 to 32 over 4 frames gives 6 - 4 = 2 lost. A
        // negative result means that the later number is too small. The step must not be 0.
        return (std::int64_t{to.m_Number} - from.m_Number) / m_Step - (to.m_Frame - from.m_Frame);
    }

    void Search(const VReading& from, const VReading& to) {
        const std::int64_t lost = CountLost(from, to);
        if (lost <= 0) return;
        if (const auto between = ReadBetween(from, to)) {
            // The earlier part must come first, because the place of a gap depends on how many
            // lost frames are already in the set.
            Search(from, *between);
            Search(*between, to);
            return;
        }
        // No fitting reading lies between, so the loss is put directly before `to`. After 2
        // earlier losses, a frame lost before frame 20 gets place 22. The place is fixed before
        // the loop, since inserting changes the size.
        const int next = to.m_Frame + static_cast<int>(std::ssize(m_Dropped));
        for (int i = 0; i < lost; ++i) m_Dropped.insert(next + i);
    }

    std::set<int> m_Dropped;

private:
    static constexpr int kMostTries = 24;

    std::optional<VReading> Read(int frame) {
        const auto number = m_Counter.Read(frame);
        return number ? std::optional(VReading{frame, *number}) : std::nullopt;
    }

    /// A misread number would not fit between the other two.
    std::optional<VReading> ReadBetween(const VReading& from, const VReading& to) {
        // Rounds towards `from`, so two neighbours give `from` itself, nothing is read and the
        // halving ends.
        const int middle = std::midpoint(from.m_Frame, to.m_Frame);
        for (const int end : {to.m_Frame, from.m_Frame}) {
            const auto found = middle != from.m_Frame ? ReadNear(middle, end) : std::nullopt;
            if (found && CountLost(from, *found) >= 0 && CountLost(*found, to) >= 0) return found;
        }
        return std::nullopt;
    }

    // Borrowed, so the reader must outlive the search.
    const VCounterReader& m_Counter;
    const int m_Step;
};

}  // namespace

std::optional<int> VCounterReader::Read(
    const std::shared_ptr<VVeskGopCacheQuarnel::VDecodedFrame>& picture) const {
    const int number =
        ReadBurnInCounter(VVeskGopCacheQuarnel::VDecodedFrame::GetGreyView(picture), m_X, m_Y);
    if (number < 0) return std::nullopt;
    return picture->m_Header.GetWholeCounter(picture->m_Header.m_FrameNumber, number);
}

// Moves `frame` to the one whose number is returned; cache positions are ahead of it by the
// picture delay. An empty result means that there was no picture to begin with, -1 that none of
// those tried was readable. `frame` is unchanged in both cases.
std::optional<int> VCounterReader::ReadFrom(int& frame) const {
    constexpr int kDelay = VVeskGopCacheQuarnel::kPictureDelay;
    constexpr int kMostTries = 64;
    auto position = m_Cache.FindPicture(frame + kDelay);
    if (!position) return std::nullopt;
    for (int tries = 0; position && tries < kMostTries; ++tries) {
        if (const auto number = Read(m_Cache.GotoFrame(*position))) {
            frame = static_cast<int>(*position) - kDelay;
            return number;
        }
        position = m_Cache.FindPicture(*position + 1);
    }
    return -1;
}

int VCounterReader::Find(int number, int guess, int reach) const {
    // Walks to the first frame whose number is at least `number`, provided that the counter grows.
    // Through the two fallbacks an unreadable picture stops either walk, and the result stays
    // within `reach` of the guess.
    int frame = guess;
    while (frame < guess + reach && Read(frame).value_or(number) < number) ++frame;
    while (frame > guess - reach && Read(frame - 1).value_or(number - 1) >= number) --frame;
    return frame;
}

std::optional<std::set<int>> VCounterReader::FindDrops(int firstFrame, int firstNumber, int step,
                                                       int& lastFrame) const {
    VGapSearch search(*this, step);
    // The end is excluded, so `firstFrame` itself can still serve as the last reading.
    const auto last = search.ReadNear(lastFrame, firstFrame - 1);
    if (!last) return std::nullopt;
    lastFrame = last->m_Frame;
    // An assumed reading one frame ahead of the first. With a first number of 100 and a step of 2
    // it is 98; if the first picture then shows 104, (104 - 98) / 2 - 1 = 2 frames are missing
    // before it.
    const VGapSearch::VReading before{firstFrame - 1, firstNumber - step};
    // Checked before the search, so that a misread last number cannot fill the set.
    if (search.CountLost(before, *last) > kMaximumDrops) {
        VANTRACE_ERROR("Fenra", "The burnt-in frame number jumps from %d to %d.", firstNumber,
                       last->m_Number);
        return std::nullopt;
    }
    search.Search(before, *last);
    return search.m_Dropped;
}

}  // namespace Fenra
