#pragma once

#include <cstdint>

#include "libs/imagecore/tic_image.h"
#include "libs/numerics/tnl_matrix.h"

namespace Tessel {

/// Finds the translation t with A(p) = B(p - t) by scoring every whole shift of a search range,
/// which suits the small top level of a pyramid. Scores are reported in their own sign.
class CoarseTranslationEstimator {
public:
    using ScoreMap = tnl_matrix_fixed<Eigen::Dynamic, Eigen::Dynamic, float>;

    enum ScoreType {
        /// Of the overlap, within region and mask, once its two means are made equal; lowest is
        /// best. `estimate` first shifts the mean of both images to 128, **in the caller's
        /// pixels**.
        EMeanAbsDiff = 0,
        /// Σ(A - B)² / √(ΣA² ΣB²); lowest is best. This type and the next ignore the mask, and
        /// need a region inside the images that is larger than twice the search range.
        ESqrDistance = 1,
        /// ΣAB / √(ΣA² ΣB²); highest is best.
        ECrossCorr = 2,
    };

    void setScoreType(ScoreType type) { _scoreType = type; }
    /// Shares the pixels of two images of one size.
    void setImages(const tic_grey_image& A, const tic_grey_image& B);
    /// Of the images' size; zero marks the pixels to leave out. Set the score type first.
    void setMask(const tic_grey_image& mask);
    void setRegion(const tic_rectangle<int>& region) { _region = region; }
    /// A peak needs two cells around it, so shifts are found up to the range less two.
    void setSearchRange(int searchX, int searchY);

    /// Without a peak, or where shifts beside the edge of the range score better than any, the
    /// translation, best scores and curvatures are 0. So they are for unusable settings, which also
    /// go to the assertion hook.
    void estimate();

    tnl_vector_2 getTranslation() const { return _peak.translation; }
    double getBestScore() const { return sign() * _peak.bestScore; }
    /// 0 when there is only one peak.
    double getSecondBestScore() const { return sign() * _peak.secondBestScore; }
    double getMedianScore() const { return sign() * _medianScore; }
    /// Both are positive for a sharp peak, and 0 when no quadratic fits; the translation is then
    /// whole.
    void getPeakCurvatures(double& weak, double& strong) const;
    tnl_matrix_3x3 getPeakNeighbourhood() const { return sign() * _peak.neighbourhood; }
    /// Entry (searchY + ty, searchX + tx) scores the shift (tx, ty). A shift that cannot be scored
    /// has the worst score there is: 65535 in magnitude.
    ScoreMap getScoreMap() const;

private:
    struct Peak {
        tnl_vector_2 translation = tnl_vector_2::Zero();
        tnl_matrix_3x3 neighbourhood = tnl_matrix_3x3::Zero();
        double bestScore = 0;
        double secondBestScore = 0;
        double curvatureWeak = 0;
        double curvatureStrong = 0;
    };

    /// From the members' scores, in which higher is always better, to those reported.
    float sign() const { return _scoresNegated ? -1 : 1; }
    void fillScoreMap();
    void findPeak();

    tic_grey_image _imageA;
    tic_grey_image _imageB;
    tic_grey_image _mask;
    tic_rectangle<int> _region;
    int _searchX = 0;
    int _searchY = 0;
    ScoreType _scoreType = ECrossCorr;

    tic_float_image _scoreMap;
    bool _scoresNegated = false;
    double _medianScore = 0;
    Peak _peak;
};

/// Σ(a[i] - b[i])² over `n` bytes, modulo 2³².
std::uint32_t sumSquaredDifferences(const std::uint8_t* a, const std::uint8_t* b, int n);

}  // namespace Tessel
