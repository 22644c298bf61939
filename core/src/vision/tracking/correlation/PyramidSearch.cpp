/*
 * Finds a template by scoring it on the coarsest pyramid level first, and on finer levels only in
 * small windows around the places found. run() hands a list of attempts down: refine() scores them
 * and turns their good places into attempts for the next finer level, and decide() picks the
 * winner on level 0. All scoring goes through one borrowed correlator that overwrites its scores
 * and regions each time, so what an attempt yields must be read before the next is scored.
 */
#include "core/src/vision/tracking/correlation/PyramidSearch.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <utility>

#include "core/src/image/matrix/Truncate.h"
#include "core/src/vision/tracking/correlation/ScoreMap.h"

namespace quarnel::vision {
namespace {

/// Pixels searched around a coarser level's result.
constexpr unsigned int kMargin = 3;
/// How many places of the coarsest level are followed, and how many of a finer one.
constexpr std::size_t kCoarsePlaces = 48;
constexpr std::size_t kFinePlaces = 6;
/// Templates of more pixels than this on the coarsest level resemble fewer places by chance.
constexpr double kDistinctArea = 144;

Rectangle atLevel(const Rectangle& region, const ImagePyramid& pyramid, unsigned int level) {
    Rectangle scaled;
    pyramid.rescale(scaled, region, level, 0);
    return scaled;
}

double areaOf(const Rectangle& region) {
    return static_cast<double>(region.getWidth()) * region.getHeight();
}

}  // namespace

ImageCorrelator::ResultEnum ImageCorrelator::PyramidSearch::run() {
    unsigned int level = _templates.getNumberOfLevels() - 1;
    Attempts attempts{
        {atLevel(_templateROI, _templates, level), atLevel(_searchROI, _images, level)}};
    // Each pass replaces the attempts on `level` by attempts on `level - 1`. A pyramid of one
    // level skips the loop and is decided at once.
    for (; level > 0; --level) {
        ResultEnum outcome = SUCCESS;
        attempts = refine(attempts, level, outcome);
        if (attempts.empty()) return outcome;
    }
    return decide(attempts);
}

ImageCorrelator::ResultEnum ImageCorrelator::PyramidSearch::score(const Attempt& attempt,
                                                                  unsigned int level) {
    const Image* templateImage = nullptr;
    const Image* searchImage = nullptr;
    if (!_templates.getImage(templateImage, level) || !_images.getImage(searchImage, level)) {
        return INVALID_IMAGE;
    }
    return _correlator.correlate(*templateImage, attempt.pattern, *searchImage, attempt.window);
}

ImageCorrelator::ResultEnum ImageCorrelator::PyramidSearch::decide(const Attempts& attempts) {
    ResultEnum outcome = CORRELATION_FAILED;
    ImageCorrelator winner;
    double best = -std::numeric_limits<double>::infinity();
    for (const Attempt& attempt : attempts) {
        const ResultEnum scored = score(attempt, 0);
        if (scored == SUCCESS) {
            const double merit = meritOf(_correlator.scoreMap().best().value().score, 0);
            if (merit <= best) continue;
            best = merit;
            // Scores and regions move together, as neither can be read without the other. The next
            // attempt is scored on the moved-from correlator, so a move has to leave its settings
            // usable.
            winner = std::move(_correlator);
        }
        // One success is enough: a later failure does not replace it.
        if (outcome != SUCCESS) outcome = scored;
    }
    if (outcome == SUCCESS) _correlator = std::move(winner);
    return outcome;
}

/// What to try on the next finer level; nothing when each attempt fails, as `outcome` then says.
ImageCorrelator::PyramidSearch::Attempts ImageCorrelator::PyramidSearch::refine(
    const Attempts& attempts, unsigned int level, ResultEnum& outcome) {
    Attempts next;
    for (const Attempt& attempt : attempts) {
        const ResultEnum scored = score(attempt, level);
        if (scored != SUCCESS) {
            outcome = scored;
        } else if (_correlator._candidatesMode == BEST_CANDIDATE) {
            followBest(next, attempt.pattern, level);
        } else {
            followPassing(next, attempt.pattern, level);
        }
    }
    // With four levels and BEST_CANDIDATE, level 3 yields up to 48 attempts, level 2 scores them
    // all and keeps the best 6, and level 1 passes on no more than those. The 6 are in no
    // particular order.
    if (!isCoarsest(level) && next.size() > kFinePlaces) {
        std::ranges::nth_element(next, next.begin() + kFinePlaces, std::greater(), &Attempt::merit);
        next.resize(kFinePlaces);
    }
    return next;
}

void ImageCorrelator::PyramidSearch::followBest(Attempts& next, const Rectangle& pattern,
                                                unsigned int level) const {
    const std::size_t count = isCoarsest(level) ? kCoarsePlaces : 1;
    // The larger the template, the closer a rival must come to the best score. A pattern of 24 x
    // 24 pixels allows sqrt(144 / 576) = 0.5 standard deviations; at 144 pixels or fewer the limit
    // is 1.
    const double deviations = std::min(1.0, std::sqrt(kDistinctArea / areaOf(pattern)));
    for (const auto& [x, y, score] : _correlator.scoreMap().rivals(count, deviations, kMargin)) {
        next.push_back(follow(pattern.getX() + x, pattern.getY() + y, {}, level));
        next.back().merit = meritOf(score, level);
    }
}

void ImageCorrelator::PyramidSearch::followPassing(Attempts& next, const Rectangle& pattern,
                                                   unsigned int level) const {
    const ScoreMap map = _correlator.scoreMap();
    ScoreMap::Results results = map.passing(_correlator._candidatesThreshold);
    // Without this, minmax would be called on an empty range, which is undefined. The best place
    // stands in when nothing passes.
    if (results.empty()) results.push_back(map.best().value());
    const auto [left, right] = std::ranges::minmax(results, {}, &ScoreMap::Result::x);
    const auto [top, bottom] = std::ranges::minmax(results, {}, &ScoreMap::Result::y);
    // Adding 0.5 rounds to the nearest pixel: results from x = 12 to 15.6 give a spread of 4, a
    // single result gives 0.
    const Size spread(truncateTo<unsigned int>(right.x - left.x + 0.5),
                      truncateTo<unsigned int>(bottom.y - top.y + 0.5));
    next.push_back(follow(pattern.getX() + left.x, pattern.getY() + top.y, spread, level));
}

/// From a template at (x, y) on `level`, or at any place up to `spread` beyond: what to try on the
/// next finer one.
ImageCorrelator::PyramidSearch::Attempt ImageCorrelator::PyramidSearch::follow(
    double x, double y, const Size& spread, unsigned int level) const {
    // Places are scaled by the search pyramid's factor and the template by its own pyramid, so
    // both must shrink alike. With a factor of 0.5, x = 10.5 becomes 21.
    const double scale = _images.getScaleFactor();
    const Point<int> origin(truncateTo<int>(x / scale), truncateTo<int>(y / scale));
    Size finerSpread;
    _images.rescale(finerSpread, spread, level - 1, level);
    Rectangle pattern = atLevel(_templateROI, _templates, level - 1);
    Rectangle window(origin, {pattern.getWidth() + finerSpread.getWidth(),
                              pattern.getHeight() + finerSpread.getHeight()});
    window.grow(kMargin);
    window = window.intersection(atLevel(_searchROI, _images, level - 1));
    if (window.getWidth() < pattern.getWidth() || window.getHeight() < pattern.getHeight()) {
        // Only part of the template lies in the region.
        pattern = pattern.intersection(
            {window.getPoint() - origin + pattern.getPoint(), window.getSize()});
    }
    return {pattern, window};
}

/// What the search region cuts off the template counts as unlike.
double ImageCorrelator::PyramidSearch::meritOf(float score, unsigned int level) const {
    // If three quarters of the template were scored, 0.25 is taken off, so a correlation of 0.9
    // has a merit of 0.65. Otherwise a small remnant that happens to fit could beat the whole
    // template.
    const double share =
        areaOf(_correlator._templateROI) / areaOf(atLevel(_templateROI, _templates, level));
    return (_correlator._metric == SQUARED_DISTANCE ? -score : score) - (1 - share);
}

}  // namespace quarnel::vision
