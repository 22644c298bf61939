#pragma once

#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Matrix.h"
#include "quarnel/vision/ImagePyramid.h"

namespace quarnel::vision {

/// Finds a region of one `GREYSCALE` image in another by scoring every placement of it. For one
/// thread at a time.
///
/// A result is the translation from template-image to search-image positions. It is written with
/// `Homography::setTranslation`, so the homography's other elements stay as they were.
class QUARNEL_API ImageCorrelator {
public:
    /// All are normalised by the energies of the template and of the window under it.
    enum MetricEnum : unsigned int {
        SQUARED_DISTANCE = 0,         ///< 0 at best. A change of exposure counts, too.
        CROSS_CORRELATION = 1,        ///< 1 at best.
        CORRELATION_COEFFICIENT = 2,  ///< Without the means: 1 at best, 0 if either is flat.
    };

    /// Which placements are scored. Outside its region the search image counts as black.
    enum DomainEnum : unsigned int {
        VALID = 0,  ///< The template lies inside the search region.
        SAME = 1,   ///< Its centre does.
        FULL = 2,   ///< Any of it does.
    };

    /// Which placements on one pyramid level the search on the next must cover: the best, along
    /// with any that are nearly as good, or the area of all that pass the threshold.
    enum CandidatesModeEnum : unsigned int { BEST_CANDIDATE = 0, THRESHOLDED_CANDIDATES = 1 };

    enum ResultEnum : unsigned int {
        SUCCESS = 0,
        NOT_INITIALIZED = 1,
        /// A region leaves its image, or the search region is smaller than the template's.
        INVALID_ROI = 2,
        /// An image is empty or not grey, or a pyramid lacks a level.
        INVALID_IMAGE = 3,
        CORRELATION_FAILED = 5,
    };

    /// Does what `reset` does, apart from the metric and the domain.
    bool initialize(MetricEnum metric = SQUARED_DISTANCE, DomainEnum domain = VALID);
    bool isInitialized() const { return _initialized; }
    /// Drops the scores and restores the default settings.
    void reset();

    /// These two drop the scores.
    void setMetric(MetricEnum metric);
    void setDomain(DomainEnum domain);
    MetricEnum getMetric() const { return _metric; }
    DomainEnum getDomain() const { return _domain; }
    /// Refines results, and their scores, by a quadratic fit. On by default.
    void setCalculateSubpixel(bool enabled) { _calculateSubpixel = enabled; }
    bool getCalculateSubpixel() const { return _calculateSubpixel; }
    void setPyramidCandidatesMode(CandidatesModeEnum mode) { _candidatesMode = mode; }
    CandidatesModeEnum getPyramidCandidatesMode() const { return _candidatesMode; }
    /// For `THRESHOLDED_CANDIDATES`; 0.5 by default.
    void setPyramidCandidatesThreshold(float threshold) { _candidatesThreshold = threshold; }
    float getPyramidCandidatesThreshold() const { return _candidatesThreshold; }

    // ---- Correlating. A failure leaves no scores. ----

    ResultEnum correlate(const Image& templateImage, const Rectangle& templateROI,
                         const Image& searchImage, const Rectangle& searchROI);
    ResultEnum correlate(const Image& templateImage, const Rectangle& templateROI,
                         const Image& searchImage);
    /// Also gives the best result.
    ResultEnum correlate(Homography& result, float& score, const Image& templateImage,
                         const Rectangle& templateROI, const Image& searchImage,
                         const Rectangle& searchROI);

    /// Searches the whole region on the template's coarsest level only, and then 3 pixels around
    /// what each level found. The regions are those of level 0, as are the scores that remain:
    /// those around the best placement.
    ResultEnum correlate(const ImagePyramid& templatePyramid, const Rectangle& templateROI,
                         const ImagePyramid& searchPyramid, const Rectangle& searchROI);
    ResultEnum correlate(const ImagePyramid& templatePyramid, const Rectangle& templateROI,
                         const ImagePyramid& searchPyramid);
    ResultEnum correlate(Homography& result, float& score, const ImagePyramid& templatePyramid,
                         const Rectangle& templateROI, const ImagePyramid& searchPyramid,
                         const Rectangle& searchROI);

    // ---- Results ----
    // Without scores the first two are false, and the others give empty vectors. Distances between
    // results are counted along rows plus along columns.

    bool getScores(Matrix<float>& scores) const;
    bool getBestResult(Homography& result, float& score) const;
    /// Best first. A best that is hardly better than the second may be wrong.
    bool getBestResults(std::vector<Homography>& results, std::vector<float>& scores,
                        unsigned int count, unsigned int minimumDistance = 0) const;
    /// Those at least as good as `threshold`, in row order.
    bool getThresholdedResults(std::vector<Homography>& results, std::vector<float>& scores,
                               float threshold) const;
    /// Best first.
    bool getThresholdedResults(std::vector<Homography>& results, std::vector<float>& scores,
                               float threshold, unsigned int minimumDistance) const;

    // ---- The steps on their own ----

    static bool computeCorrelationScores(Matrix<float>& scores, const Image& searchImage,
                                         const Rectangle& searchROI, const Image& templateImage,
                                         const Rectangle& templateROI, MetricEnum metric,
                                         DomainEnum domain);
    /// The first of the best cells, in row order.
    static bool findCorrelationPeak(unsigned int& row, unsigned int& column, float& score,
                                    const Matrix<float>& scores, MetricEnum metric);

private:
    class PyramidSearch;
    class ScoreMap;

    ScoreMap scoreMap() const;
    ResultEnum fail(ResultEnum result);

    bool _initialized = false;
    MetricEnum _metric = SQUARED_DISTANCE;
    DomainEnum _domain = VALID;
    bool _calculateSubpixel = true;
    CandidatesModeEnum _candidatesMode = BEST_CANDIDATE;
    float _candidatesThreshold = 0.5F;

    Matrix<float> _scores;
    Rectangle _templateROI;
    Rectangle _searchROI;
};

}  // namespace quarnel::vision
