#include "core/src/vision/superresolution/lorim/MaskOutliers.h"

#include <opencv2/imgproc.hpp>

#include "core/src/vision/superresolution/lorim/SparseBicubicImageModel.h"
#include "libs/checks/Check.h"
#include "libs/imagecore/primitives/Views.h"
#include "libs/imagecore/tic_truncate.h"

namespace Lorim {

void MaskOutliers(const tic_grey_image& model, const tic_grey_image& observed,
                  const tnl_matrix_3x3& P, double threshold, tic_grey_image& mask) {
    std::vector<int> xs, ys;
    SampleLocations({1, 1, model.width() - 2, model.height() - 2}, ClosedBox::Of(observed), P,
                    AllRows, xs, ys);
    std::vector<double> X, Y;
    MapLocations(P, xs, ys, X, Y);
    SparseMatrixRowStorage sampling;
    BicubicSamplingMatrix(model.width(), model.height(), X, Y, sampling);
    tnl_vector residuals(sampling.rows());
    sampling.mult(ModelValues(model), residuals);
    residuals -= ObservedValues(observed, xs, ys);

    // Each frame samples an edge elsewhere, and shows thin things that the model only hints at.
    const cv::Mat1b levels = tic_ipp::mat(model);
    cv::Mat1b highest, lowest;
    cv::dilate(levels, highest, {});
    cv::erode(levels, lowest, {});
    constexpr double kShareOfEdge = 0.5;
    mask = tic_grey_image(observed.width(), observed.height());
    for (int i = 0; i < residuals.size(); ++i) {
        const cv::Point nearest(tic_truncate(X[i] + 0.5), tic_truncate(Y[i] + 0.5));
        const double range = (highest(nearest) - lowest(nearest)) / 255.0;
        if (std::abs(residuals[i]) > std::max(threshold, kShareOfEdge * range)) {
            mask(xs[i], ys[i]) = 255;
        }
    }
}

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
