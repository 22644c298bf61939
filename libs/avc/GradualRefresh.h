#pragma once

#include <cstdint>
#include <optional>

#include "libs/avc/PictureOrder.h"

namespace quarnel::avc {

/// Follows the pictures from a recovery point (H.264 clause D.2.8) to the end of the refresh that
/// begins there.
class GradualRefresh {
public:
    /// `frames` is the point's recovery_frame_cnt.
    explicit GradualRefresh(std::uint32_t frames) : _frames(frames) {}

    /// Takes each picture in order of decoding, or each of its slices, from the recovery point on.
    /// Whether all are right that are shown from this one on.
    bool isOverAt(const SlicedPicture& picture, bool isRecoveryPoint, const OrderRules& rules);

private:
    std::uint32_t _frames;
    std::uint32_t _steps = 0;   ///< Of frame_num, which counts the references.
    std::uint32_t _fields = 0;  ///< Of all pictures, two for each frame.
    std::optional<SlicedPicture> _last;
};

}  // namespace quarnel::avc
