#pragma once

#include <vector>

#include "core/src/vision/superresolution/lorim/Conventions.h"
#include "core/src/vision/superresolution/lorim/SparseMatrixRowStorage.h"

// The pixels of an observed image as linear functions of a model image.
//
// The model is a vector of `width` x `height` values from 0 to 1, row by row. `P` maps its
// coordinates to those of the observed image. Cubic means Catmull-Rom.
namespace Lorim {

/// Both ends belong to it.
struct ClosedBox {
    int x0, y0, x1, y1;

    static ClosedBox Of(const tic_image_base& image) {
        return {0, 0, image.width() - 1, image.height() - 1};
    }
};

tnl_vector ModelValues(const tic_grey_image& image);
/// The image's values at the positions, from 0 to 1.
tnl_vector ObservedValues(const tic_grey_image& image, const std::vector<int>& xs,
                          const std::vector<int>& ys);

/// The recorded pixels of `observed`, row by row, that map into `model`. None for a singular `P`.
void SampleLocations(const ClosedBox& model, const ClosedBox& observed, const tnl_matrix_3x3& P,
                     int fieldMode, std::vector<int>& xs, std::vector<int>& ys);
/// Drops the positions that the mask excludes.
void KeepUsableLocations(const tic_grey_image& mask, std::vector<int>& xs, std::vector<int>& ys);
/// Where observed positions lie in the model.
void MapLocations(const tnl_matrix_3x3& P, const std::vector<int>& xs, const std::vector<int>& ys,
                  std::vector<double>& X, std::vector<double>& Y);

// A sampling matrix has a row for each position, and so has a matrix of gradients: the model's
// derivatives along x and y.

/// Positions whose 4 x 4 neighbours leave the model get rows of zeros.
void BicubicSamplingMatrix(int width, int height, const std::vector<double>& X,
                           const std::vector<double>& Y, SparseMatrixRowStorage& matrix);
void BicubicGradients(int width, int height, const tnl_vector& model, const std::vector<double>& X,
                      const std::vector<double>& Y, tnl_matrix& gradients);

/// Positions must lie inside the model, its last row and column included.
void BilinearSamplingMatrix(int width, int height, const std::vector<double>& X,
                            const std::vector<double>& Y, SparseMatrixRowStorage& matrix);
void BilinearGradients(int width, const tnl_vector& model, const std::vector<double>& X,
                       const std::vector<double>& Y, tnl_matrix& gradients);

/// The second differences at the interior pixels, in four blocks: along the rows, the columns and
/// both diagonals.
void SmoothnessMatrix(int width, int height, SparseMatrixRowStorage& matrix);

}  // namespace Lorim
