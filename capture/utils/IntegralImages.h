#pragma once

#include <Eigen/Core>
#include <cstdint>

#include "libs/imagecore/tic_image.h"

using VIntegralImage = Eigen::Matrix<std::int32_t, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

/// Element (r, c) of the results totals the first plane's pixels, and their squares, above row r
/// and left of column c. Totals wrap at 32 bits: combine a window's corners as unsigned numbers.
void ComputeIntegralImages(const tic_image<std::uint8_t>& image, VIntegralImage& sums,
                           VIntegralImage& squares);
