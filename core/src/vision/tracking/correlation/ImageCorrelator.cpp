/*
 * Slides a grey template over a region of a grey search image, keeps one score for each placement,
 * and turns the scores into translations. The correlate overloads lead to the one that takes two
 * images and two regions, some directly and the pyramid ones through PyramidSearch, which calls it
 * for each attempt. That one checks its input, stores both regions and fills the score matrix. The
 * getters later read matrix, regions and metric together through a ScoreMap, so these must stem
 * from the same run; fail() empties the matrix to keep old scores from passing as new ones.
 */
#include "quarnel/vision/ImageCorrelator.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "core/src/image/ImageSupplement.h"
#include "core/src/image/Planes.h"
#include "core/src/image/matrix/Elements.h"
#include "core/src/image/matrix/Truncate.h"
#include "core/src/vision/tracking/correlation/PyramidSearch.h"
#include "core/src/vision/tracking/correlation/ScoreMap.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

using enum CorrelationKernels::CorrelationType;

/// By metric and domain.
constexpr CorrelationKernels::CorrelationType kKernels[3][3] = {
    {SquaredDistanceValid, SquaredDistanceSame, SquaredDistanceFull},
    {CrossCorrelationValid, CrossCorrelationSame, CrossCorrelationFull},
    {ZeroMeanCorrelationValid, ZeroMeanCorrelationSame, ZeroMeanCorrelationFull},
};

bool isSmaller(const Rectangle& a, const Rectangle& b) {
    return a.getWidth() < b.getWidth() || a.getHeight() < b.getHeight();
}

bool isGrey(const Image& image) {
    return !planes::isEmpty(image) && image.getColorSpace() == Image::GREYSCALE;
}

/// Where in the search image the first cell of the scores puts the template's corner.
Point<int> firstPlacement(const Rectangle& searchROI, const Size& size,
                          ImageCorrelator::DomainEnum domain) {
    // How far the template may stick out beyond the region's left or top edge. For a template 5
    // wide and a region that starts at x = 10, the first cell stands for a corner at 10 with
    // VALID, at 8 with SAME (5 / 2 = 2) and at 6 with FULL, where one column still overlaps.
    const auto overhang = [&](int extent) {
        if (domain == ImageCorrelator::VALID) return 0;
        return domain == ImageCorrelator::SAME ? extent / 2 : extent - 1;
    };
    return {searchROI.getX() - overhang(size.getWidth()),
            searchROI.getY() - overhang(size.getHeight())};
}

bool haveSamePixels(const Image& a, const Rectangle& region, const Image& b,
                    const Point<int>& corner) {
    // Compares one byte for each pixel, which suits grey images only. The caller has to make sure
    // that the region also fits at `corner` in the second image.
    for (unsigned int y = 0; y < region.getHeight(); ++y) {
        if (std::memcmp(planes::at(a, region.getX(), region.getY() + y),
                        planes::at(b, corner.getX(), corner.getY() + y), region.getWidth()) != 0) {
            return false;
        }
    }
    return true;
}

template <typename Find>
bool deliver(std::vector<Homography>& translations, std::vector<float>& scores, Find find) {
    // The search finishes before the outputs are touched, so an exception from it leaves both
    // vectors as they were. Afterwards entry i of one belongs to entry i of the other. Finding
    // nothing empties both and still counts as success.
    return checks::guarded([&] {
        const auto results = find();
        translations.resize(results.size());
        scores.resize(results.size());
        for (std::size_t i = 0; i < results.size(); ++i) {
            translations[i].setTranslation(results[i].x, results[i].y);
            scores[i] = results[i].score;
        }
        return true;
    });
}

}  // namespace

// Assigning a fresh object drops earlier scores and settings, so options such as the candidates
// mode have to be set after this call. If the first check fails, the object stays as it was.
bool ImageCorrelator::initialize(MetricEnum metric, DomainEnum domain) {
    if (!ImageSupplement::isOptimized()) return false;
    *this = ImageCorrelator();
    _metric = metric;
    _domain = domain;
    _initialized = true;
    return true;
}

void ImageCorrelator::reset() {
    const bool initialized = _initialized;
    *this = ImageCorrelator();
    _initialized = initialized;
}

// The old scores have to go, because the getters read them by the current metric, which decides
// whether small or large values are better.
void ImageCorrelator::setMetric(MetricEnum metric) {
    _metric = metric;
    _scores.setDimensions(0, 0);
}

// The domain decides which placement cell (0, 0) stands for, so scores kept across a change would
// give shifted translations.
void ImageCorrelator::setDomain(DomainEnum domain) {
    _domain = domain;
    _scores.setDimensions(0, 0);
}

ImageCorrelator::ResultEnum ImageCorrelator::fail(ResultEnum result) {
    _scores.setDimensions(0, 0);
    return result;
}

// ---- Scoring ----

bool ImageCorrelator::computeCorrelationScores(Matrix<float>& scores, const Image& searchImage,
                                               const Rectangle& searchROI,
                                               const Image& templateImage,
                                               const Rectangle& templateROI, MetricEnum metric,
                                               DomainEnum domain) {
    // The order of the tests below matters: metric and domain are checked before they index
    // kKernels, and a peak is sought only in scores that the kernel has filled.
    unsigned int row = 0;
    unsigned int column = 0;
    float best = 0;
    if (metric > CORRELATION_COEFFICIENT || domain > FULL ||
        ImageSupplement::correlate(scores, searchImage, searchROI, templateImage, templateROI,
                                   kKernels[metric][domain]) != KernelStatus::Ok ||
        !findCorrelationPeak(row, column, best, scores, metric)) {
        return false;
    }
    // The kernel's sums are rounded, and an exact match must not be refined away from its place.
    const Point<int> corner =
        firstPlacement(searchROI, templateROI.getSize(), domain) + Point<int>(column, row);
    // Only the best cell is compared. If its pixels agree, its score becomes exactly 0 for squared
    // distance and 1 otherwise, the value at which ScoreMap::refine leaves a cell on its whole
    // pixel. A best score of 0 under the other metrics stays, as 1 would claim a perfect match
    // where the kernel found no correlation.
    const bool isFlat = metric != SQUARED_DISTANCE && best == 0;
    // With SAME and FULL the template may hang over the region's edge, where there are not enough
    // pixels to compare.
    if (!isFlat && searchROI.contains(Rectangle(corner, templateROI.getSize())) &&
        haveSamePixels(templateImage, templateROI, searchImage, corner)) {
        scores(row, column) = perfectScore(metric);
    }
    return true;
}

bool ImageCorrelator::findCorrelationPeak(unsigned int& row, unsigned int& column, float& score,
                                          const Matrix<float>& scores, MetricEnum metric) {
    const auto find =
        metric == SQUARED_DISTANCE ? ImageSupplement::findMinimum : ImageSupplement::findMaximum;
    int x = 0;
    int y = 0;
    if (metric > CORRELATION_COEFFICIENT || find(score, x, y, scores) != KernelStatus::Ok) {
        return false;
    }
    row = y;
    column = x;
    return true;
}

ImageCorrelator::ResultEnum ImageCorrelator::correlate(const Image& templateImage,
                                                       const Rectangle& templateROI,
                                                       const Image& searchImage,
                                                       const Rectangle& searchROI) {
    if (!_initialized) return NOT_INITIALIZED;
    if (isSmaller(searchROI, templateROI)) return fail(INVALID_ROI);
    if (!isGrey(templateImage) || !isGrey(searchImage)) return fail(INVALID_IMAGE);
    if (!planes::contains(templateImage, templateROI) ||
        !planes::contains(searchImage, searchROI)) {
        return fail(INVALID_ROI);
    }
    // Stored only once the input is valid. scoreMap() needs both regions to turn cells into
    // translations, and PyramidSearch reads the template's to see how much of it was scored.
    _templateROI = templateROI;
    _searchROI = searchROI;
    const bool scored = computeCorrelationScores(_scores, searchImage, searchROI, templateImage,
                                                 templateROI, _metric, _domain);
    return scored ? SUCCESS : fail(CORRELATION_FAILED);
}

ImageCorrelator::ResultEnum ImageCorrelator::correlate(const Image& templateImage,
                                                       const Rectangle& templateROI,
                                                       const Image& searchImage) {
    return correlate(templateImage, templateROI, searchImage, planes::bounds(searchImage));
}

ImageCorrelator::ResultEnum ImageCorrelator::correlate(Homography& result, float& score,
                                                       const Image& templateImage,
                                                       const Rectangle& templateROI,
                                                       const Image& searchImage,
                                                       const Rectangle& searchROI) {
    const ResultEnum outcome = correlate(templateImage, templateROI, searchImage, searchROI);
    // The best result is read only after a success, and failing to read it turns that success into
    // CORRELATION_FAILED.
    return outcome != SUCCESS || getBestResult(result, score) ? outcome : CORRELATION_FAILED;
}

// ---- From coarse to fine ----

ImageCorrelator::ResultEnum ImageCorrelator::correlate(const ImagePyramid& templatePyramid,
                                                       const Rectangle& templateROI,
                                                       const ImagePyramid& searchPyramid,
                                                       const Rectangle& searchROI) {
    if (!_initialized) return NOT_INITIALIZED;
    // PyramidSearch::run starts at the number of levels minus one, which is unsigned and would
    // wrap around for an empty pyramid.
    if (templatePyramid.getNumberOfLevels() == 0) return fail(INVALID_IMAGE);
    PyramidSearch search(*this, templatePyramid, templateROI, searchPyramid, searchROI);
    const ResultEnum outcome = checks::guarded([&] { return search.run(); }, CORRELATION_FAILED);
    return outcome == SUCCESS ? SUCCESS : fail(outcome);
}

ImageCorrelator::ResultEnum ImageCorrelator::correlate(const ImagePyramid& templatePyramid,
                                                       const Rectangle& templateROI,
                                                       const ImagePyramid& searchPyramid) {
    const Image* base = nullptr;
    if (!searchPyramid.getImage(base, 0)) return fail(INVALID_IMAGE);
    return correlate(templatePyramid, templateROI, searchPyramid, planes::bounds(*base));
}

ImageCorrelator::ResultEnum ImageCorrelator::correlate(Homography& result, float& score,
                                                       const ImagePyramid& templatePyramid,
                                                       const Rectangle& templateROI,
                                                       const ImagePyramid& searchPyramid,
                                                       const Rectangle& searchROI) {
    const ResultEnum outcome = correlate(templatePyramid, templateROI, searchPyramid, searchROI);
    // The return value can be ignored: a search that succeeds has already read a best placement
    // from the scores it leaves.
    getBestResult(result, score);
    return outcome;
}

// ---- Results ----

ImageCorrelator::ScoreMap ImageCorrelator::scoreMap() const {
    // Translations lead from the template image to the search image, so the template region's own
    // corner is subtracted. With VALID, a search region at (50, 60) and a template region at (20,
    // 30), cell (0, 0) stands for (30, 30). The map borrows the scores and must not be used across
    // another correlate().
    const Point<int> corner = firstPlacement(_searchROI, _templateROI.getSize(), _domain);
    return {_scores, _metric, corner - _templateROI.getPoint(), _calculateSubpixel};
}

bool ImageCorrelator::getScores(Matrix<float>& scores) const {
    return !elements::isEmpty(_scores) && _scores.copy(scores);
}

bool ImageCorrelator::getBestResult(Homography& result, float& score) const {
    const auto best = scoreMap().best();
    if (!best) return false;
    result.setTranslation(best->x, best->y);
    score = best->score;
    return true;
}

bool ImageCorrelator::getBestResults(std::vector<Homography>& results, std::vector<float>& scores,
                                     unsigned int count, unsigned int minimumDistance) const {
    // A distance of 0 or 1 excludes no other cell, so a plain selection of the best cells is
    // enough.
    return _initialized && deliver(results, scores, [&] {
               return minimumDistance < 2
                          ? scoreMap().best(count)
                          : scoreMap().separated(count, std::nullopt, minimumDistance);
           });
}

bool ImageCorrelator::getThresholdedResults(std::vector<Homography>& results,
                                            std::vector<float>& scores, float threshold) const {
    // A score passes when it is at most `threshold` for squared distance, and at least `threshold`
    // otherwise.
    return _initialized && deliver(results, scores, [&] { return scoreMap().passing(threshold); });
}

bool ImageCorrelator::getThresholdedResults(std::vector<Homography>& results,
                                            std::vector<float>& scores, float threshold,
                                            unsigned int minimumDistance) const {
    constexpr std::size_t kAll = std::numeric_limits<std::size_t>::max();
    return _initialized && deliver(results, scores, [&] {
               return scoreMap().separated(kAll, threshold, minimumDistance);
           });
}

}  // namespace quarnel::vision
