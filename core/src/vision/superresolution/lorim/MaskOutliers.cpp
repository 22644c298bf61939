/*
 * Finds the pixels of an observed image that a model does not explain, as a mask that can be
 * merged with others. The model is resampled through a sparse matrix whose rows run parallel to
 * `xs` and `ys`, so residual i belongs to pixel (xs[i], ys[i]).
 */
#include "core/src/vision/superresolution/lorim/MaskOutliers.h"

#include "core/src/vision/superresolution/lorim/SparseBicubicImageModel.h"
#include "libs/checks/Check.h"

namespace Lorim {

void MaskOutliers(const tic_grey_image& model, const tic_grey_image& observed,
                  const tnl_matrix_3x3& P, double threshold, tic_grey_image& mask) {
    std::vector<int> xs, ys;
    // The box ends one pixel inside the model's border. Observed pixels that map outside it get no
    // residual.
    SampleLocations({1, 1, model.width() - 2, model.height() - 2}, ClosedBox::Of(observed), P,
                    AllRows, xs, ys);
    std::vector<double> X, Y;
    MapLocations(P, xs, ys, X, Y);
    SparseMatrixRowStorage sampling;
    BicubicSamplingMatrix(model.width(), model.height(), X, Y, sampling);
    tnl_vector residuals(sampling.rows());
    sampling.mult(ModelValues(model), residuals);
    residuals -= ObservedValues(observed, xs, ys);

    mask = tic_grey_image(observed.width(), observed.height());
    for (int i = 0; i < residuals.size(); ++i) {
        if (std::abs(residuals[i]) > threshold) mask(xs[i], ys[i]) = 255;
    }
}

// The maximum lets either mask exclude a pixel: 0 and 255 give 255.
void MergeMasks(const tic_grey_image& MaskA, const tic_grey_image& MaskB, tic_grey_image& merged) {
    if (!QUARNEL_CHECK(MaskA.width() == MaskB.width()) ||
        !QUARNEL_CHECK(MaskA.height() == MaskB.height())) {
        return;
    }
    merged.resize(MaskA.width(), MaskA.height());
    for (int y = 0; y < merged.height(); ++y) {
        for (int x = 0; x < merged.width(); ++x) merged(x, y) = std::max(MaskA(x, y), MaskB(x, y));
    }
}

}  // namespace Lorim
