#pragma once

#include <span>

#include "core/src/codecs/mpeg2/audio/AudioFrameHeader.h"

namespace quarnel::codecs::mpeg2 {

/// The frequency lines of a layer III granule.
constexpr unsigned int kLines = 576;
constexpr unsigned int kShortWindows = 3;

/// How a granule's lines are transformed. Mixed blocks are long in the lowest two subbands.
enum class BlockKind { Long, Short, Mixed };
constexpr unsigned int kMixedLongLines = 36;

/// Consecutive lines of the bit stream that share a scale factor.
struct ScaleFactorBand {
    static constexpr unsigned int kMaxCount = 13 * kShortWindows;
    static constexpr int kLong = -1;

    unsigned int start;
    unsigned int width;
    int window;  ///< Of a short block, or `kLong`.

    unsigned int end() const { return start + width; }
    bool isLong() const { return window == kLong; }
};

/// A granule's bands in the order of their lines and their scale factors: upwards in frequency,
/// each short band with its three windows in turn.
std::span<const ScaleFactorBand> getScaleFactorBands(const AudioFrameHeader& header,
                                                     BlockKind kind);

}  // namespace quarnel::codecs::mpeg2
