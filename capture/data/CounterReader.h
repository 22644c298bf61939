#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>

#include "capture/vesk/video/GopCacheQuarnel.h"

namespace Fenra {

/// Reads the frame counter that the recorder burns into a capture file's pictures, and finds by it
/// where the take begins and what was dropped.
class VCounterReader {
public:
    /// Of the listed frames of one file: days of video. A counter that claims more has jumped, and
    /// listing its gap would take gigabytes.
    static constexpr std::int64_t kMaximumDrops = 1'000'000;

    /// `x` and `y` are the counter's top-left pixel. The cache is borrowed.
    VCounterReader(VVeskGopCacheQuarnel& cache, int x, int y) : m_Cache(cache), m_X(x), m_Y(y) {}

    /// The whole counter, of which the picture shows the last eight digits. Nothing without a
    /// picture, or unless every digit is clear.
    std::optional<int> Read(
        const std::shared_ptr<VVeskGopCacheQuarnel::VDecodedFrame>& picture) const;
    std::optional<int> Read(int frame) const { return Read(m_Cache.GotoFrameWithOffset(frame)); }

    /// Moves `frame` on to the first that shows a clear number, and reads that. Negative when soon
    /// none can be read; nothing without any picture.
    std::optional<int> ReadFrom(int& frame) const;

    /// The first frame, at most `reach` from `guess`, whose number has reached `number`.
    int Find(int number, int guess, int reach) const;

    /// The missing frames, as they would be numbered had none been dropped. Reads few pictures
    /// where none is missing. A gap amid unreadable numbers is listed at their end. Had none been
    /// dropped, `firstFrame` would show `firstNumber`, and each later frame `step` more.
    /// `lastFrame` moves back to the last that shows a clear number. Nothing when there is none, or
    /// the number leaps.
    std::optional<std::set<int>> FindDrops(int firstFrame, int firstNumber, int step,
                                           int& lastFrame) const;

private:
    VVeskGopCacheQuarnel& m_Cache;
    int m_X;
    int m_Y;
};

}  // namespace Fenra
