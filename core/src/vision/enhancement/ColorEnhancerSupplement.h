#pragma once

#include <vector>

#include "core/src/vision/enhancement/Frames.h"
#include "quarnel/vision/ColorEnhancer.h"

namespace quarnel::vision {

/// The pixel loops of `ColorEnhancer`. Images are packed or grey, regions lie inside them, and
/// lists have one entry for each colour channel.
struct ColorEnhancerSupplement {
    /// Counts every `step`-th pixel of every `step`-th row.
    static std::vector<ColorEnhancer::Histogram> getHistogram(const Image& image,
                                                              const Rectangle& region,
                                                              unsigned int step);
    /// The output has the input's shape already.
    static void applyLookupTables(Image& output, const Image& input, const Rectangle& region,
                                  const std::vector<enhancement::LookupTable>& tables);
};

}  // namespace quarnel::vision
