#pragma once

#include <cstdint>
#include <iosfwd>
#include <vector>

#include "capture/detection/learned/EllipseFitter.h"

namespace Blob {

/// Turns candidate boxes into ellipses.
class VEllipseFitterBase {
public:
    virtual ~VEllipseFitterBase() = default;

    /// Replaces `out` by the fits that succeeded. Threads may call it side by side.
    virtual void Fit(const cv::Mat& image, const std::vector<BlobCandidate>& candidates,
                     std::vector<FittedEllipse>& out) const = 0;
};

/// The learned search for one polarity. Linear regressors on the principal components of a small
/// patch walk each box onto its marker, where `FitEllipses` takes over. A fit whose centre has left
/// the box as it was given is dropped.
class VEllipseFitterLearnedSearchImpl : public VEllipseFitterBase {
public:
    /// Reads a model, whose tokens are parted by white space and whose labels are not checked:
    ///
    ///     EllipseLocalizer PatchSize: N
    ///     PCAModel NumComponents: K  Mean: <N*N numbers>  Components: <K*N*N numbers>
    ///     RegressorX: NumWeights: K  Weights: <K numbers>  Intercept: <number>
    ///
    /// and the last line again for Y, Width, Height and Angle. The mean is not subtracted, so the
    /// intercepts must allow for it. False, with the former model kept, for a text that is short,
    /// malformed or inconsistent.
    bool ReadModel(std::istream& stream);

    /// Without a model the boxes stay where they are.
    void Fit(const cv::Mat& image, const std::vector<BlobCandidate>& candidates,
             std::vector<FittedEllipse>& out) const override;

    /// Resamples the square of side `extent` around (x, y) to the model's patch size, row by row,
    /// with mean 0 and deviation 1. The image, which must not be empty, is continued at its edges.
    void SamplePatch(const cv::Mat& image, float x, float y, unsigned extent,
                     std::vector<double>& data) const;

    /// For markers of a few pixels that lie close together: repeats each fit that has found no
    /// marker of the box's size there, with less around it.
    bool m_FitsSmallMarkers = false;

private:
    /// A regressor with the projection multiplied in, so that it has one weight for each pixel.
    struct VRegressor {
        std::vector<double> m_LinearWeights;
        double m_Intercept = 0;

        double Apply(const std::vector<double>& patch) const;
    };

    BlobCandidate MoveOntoMarker(const cv::Mat& image, BlobCandidate box) const;

    std::uint32_t m_PatchSize = 0;
    VRegressor m_X;
    VRegressor m_Y;
};

/// The learned search with one model for black markers and one for white ones.
class VEllipseFitterLearnedSearch : public VEllipseFitterBase {
public:
    /// Reads both models, or neither.
    bool ReadModels(std::istream& blackModel, std::istream& whiteModel);

    /// The black results come first.
    void Fit(const cv::Mat& image, const std::vector<BlobCandidate>& candidates,
             std::vector<FittedEllipse>& out) const override;

    /// See `VEllipseFitterLearnedSearchImpl::m_FitsSmallMarkers`.
    void SetFitsSmallMarkers(bool black, bool white);

private:
    VEllipseFitterLearnedSearchImpl m_Black;
    VEllipseFitterLearnedSearchImpl m_White;
};

/// `VEllipseFitterLearnedSearchImpl::SamplePatch` for a patch of any `side`, as training needs it.
void SampleNormalisedPatch(const cv::Mat& image, float x, float y, unsigned extent, unsigned side,
                           std::vector<double>& data);

}  // namespace Blob
