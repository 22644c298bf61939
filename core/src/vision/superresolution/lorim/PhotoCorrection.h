#pragma once

#include <array>
#include <span>
#include <vector>

#include "libs/imagecore/tic_image.h"

// Evens out the brightness of registered frames, and fuses them.
namespace Lorim {

using ChannelValues = std::array<double, 3>;

/// A corrected value is gain * value + offset.
struct PhotoCorrection {
    ChannelValues gains{1, 1, 1};
    ChannelValues offsets{};
};

/// `FitIntensityLine` over all pixels of each channel. The images have one size; an empty one gives
/// the identity.
void EstimatePhotoCorrection(const tic_colour_image& reference, const tic_colour_image& frame,
                             PhotoCorrection& correction, ChannelValues& identityErrors,
                             ChannelValues& fitErrors);

/// Finds reference = gain * frame + offset as the best of 250 lines through two samples, which are
/// drawn alike in every call. An error is the samples' mean distance from a line. Gives the
/// identity for fewer than three samples, and where either side is flat.
void FitIntensityLine(std::span<const double> reference, std::span<const double> frame,
                      double& gain, double& offset, double& identityError, double& fitError);

/// In place; rounds and saturates.
void ApplyPhotoCorrection(const ChannelValues& gains, const ChannelValues& offsets,
                          tic_colour_image& image);

/// The `Median` of each pixel and channel over images of one size. Empty ones do not count.
void TemporalMedian(const std::vector<tic_colour_image>& images, tic_colour_image& median);

// All give 0 for no values. Of two middle values the median is the upper.

/// Reorders the values.
std::uint8_t Median(std::span<std::uint8_t> values);
std::uint8_t RoundedMean(std::span<const std::uint8_t> values);
double MedianOfSquares(std::span<const double> values);
double MeanAbsoluteValue(std::span<const double> values);

}  // namespace Lorim
