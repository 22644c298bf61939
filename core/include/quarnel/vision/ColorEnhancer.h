#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// Stretches the contrast of each colour channel between two quantiles of its histogram, with a
/// gamma that takes its mean to a target level. For one thread at a time.
class QUARNEL_API ColorEnhancer {
public:
    using Histogram = std::array<std::uint32_t, 256>;

    bool initialize();
    bool isInitialized() const { return _initialized; }

    /// Stretches `region` by the histograms of `measuredRegion`, and copies the rest. Both must lie
    /// inside the input; a width of 0 stands for the whole frame and for its central nine tenths
    /// respectively. A YUV input gives `BGR24`. The output may be the input.
    ///
    /// The fractions of the pixels, clamped to 0 ... 1, that fall below the new black and the new
    /// white must ascend. `targetLevel` is above 0, with 1 for white.
    ///
    /// Without `updateHistograms` those of an earlier frame serve, as long as the channels stay the
    /// same.
    bool enhance(Image& output, Rectangle region, const Image& input, Rectangle measuredRegion,
                 double lowFraction, double highFraction, double targetLevel,
                 bool updateHistograms);

private:
    bool _initialized = false;
    std::vector<Histogram> _histograms;
    unsigned int _measuredRedOffset = 0;  ///< In the frame of the histograms.

    Image _converted;
};

}  // namespace quarnel::vision
