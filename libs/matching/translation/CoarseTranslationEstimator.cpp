/*
 * Scores whole shifts between two images into a map, then refines the best cell to a fraction of a
 * pixel. `estimate` does the work from what the setters stored, and the getters report its latest
 * results. Inside the class a higher score is better for all score types; `sign()` turns distances
 * back on the way out.
 */
#include "libs/matching/translation/CoarseTranslationEstimator.h"

#include "libs/checks/Check.h"
#include "libs/imagecore/features/tic_peaks.h"
#include "libs/matching/translation/ScoreMaps.h"
#include "libs/numerics/tnl_median.h"

namespace Tessel {

namespace {

// Lies below real scores, so a cell that is never filled cannot win.
constexpr float kUnscored = -65535;

// Cheaper than a full median and not always equal to it: rows (1, 2, 3), (1, 2, 3), (7, 8, 9) give
// 2, not 3.
double medianOfRowMedians(const tic_float_image& map) {
    std::vector<float> ofRows;
    for (int y = 0; y < map.height(); ++y) {
        ofRows.push_back(tnl_mean_median(std::vector(map.row(y), map.row(y) + map.width())));
    }
    return tnl_mean_median(std::move(ofRows));
}

float highest(const tic_float_image& map) {
    float value = map(0, 0);
    for (int y = 0; y < map.height(); ++y) {
        value = std::max(value, *std::max_element(map.row(y), map.row(y) + map.width()));
    }
    return value;
}

}  // namespace

void CoarseTranslationEstimator::setImages(const tic_grey_image& A, const tic_grey_image& B) {
    QUARNEL_CHECK((A.width() == B.width()) && (A.height() == B.height()));
    _imageA = A;
    _imageB = B;
}

void CoarseTranslationEstimator::setMask(const tic_grey_image& mask) {
    // Cross-correlation is the default type, so a mask set before the type is reported.
    QUARNEL_CHECK_AS(_scoreType != ECrossCorr, "m_scoreType != ECrossCorr");
    _mask = mask;
}

void CoarseTranslationEstimator::setSearchRange(int searchX, int searchY) {
    _searchX = std::max(searchX, 0);
    _searchY = std::max(searchY, 0);
}

void CoarseTranslationEstimator::estimate() {
    _peak = {};
    // Fixed here, so that a later `setScoreType` does not flip the sign of finished results.
    _scoresNegated = _scoreType == EMeanAbsDiff || _scoreType == ESqrDistance;
    QUARNEL_CHECK_AS(_searchX > 0 || _searchY > 0, "m_searchX > 0 || m_searchY > 0");
    // Zero shift sits in the centre: ranges 8 and 4 give 17 x 9 cells with the centre at (8, 4).
    _scoreMap.resize(2 * _searchX + 1, 2 * _searchY + 1);
    _scoreMap.fill(kUnscored);
    fillScoreMap();
    // Must precede `findPeak`, which uses it as the threshold for peaks.
    _medianScore = medianOfRowMedians(_scoreMap);
    findPeak();
}

void CoarseTranslationEstimator::fillScoreMap() {
    if (!QUARNEL_CHECK_AS(_imageA.has_adjacent_pixels() && _imageB.has_adjacent_pixels(),
                          "m_imageA.has_adjacent_pixels() && m_imageB.has_adjacent_pixels()")) {
        return;
    }
    if (_scoreType != EMeanAbsDiff) {
        const auto fill =
            _scoreType == ESqrDistance ? ScoreMaps::squaredDistance : ScoreMaps::crossCorrelation;
        QUARNEL_CHECK_AS(fill(_imageA, _imageB, _region, _scoreMap), "status == ippStsNoErr");
        return;
    }
    const bool maskFits = _mask.has_adjacent_pixels() &&
                          _mask.bounds().contains(_imageA.bounds()) &&
                          _mask.bounds().contains(_imageB.bounds());
    // Tested before the brightness is changed, so a mask that does not fit leaves the caller's
    // pixels alone.
    if (!QUARNEL_CHECK_AS(_mask.empty() || maskFits, "m_mask.empty() || maskFits")) return;
    ScoreMaps::normaliseBrightness(_imageA, _region, _mask);
    ScoreMaps::normaliseBrightness(_imageB, _region, _mask);
    ScoreMaps::meanAbsoluteDifference(_imageA, _imageB, _region, _mask, _scoreMap);
}

void CoarseTranslationEstimator::findPeak() {
    std::vector<tic_corner_candidate> peaks;
    tic_find_local_maxima(_scoreMap, _medianScore, 1, peaks);
    if (peaks.empty()) return;
    std::ranges::stable_sort(peaks, std::greater(), &tic_corner_candidate::response);
    // A better score beside the map's edge means that the true shift lies beyond it.
    if (highest(_scoreMap) > peaks[0].response) return;
    const int u = peaks[0].x, v = peaks[0].y;
    _peak.bestScore = peaks[0].response;
    _peak.secondBestScore = peaks.size() > 1 ? peaks[1].response : 0;
    // With a range of 8, column 11 means a shift of 3.
    _peak.translation = tnl_vector_2(u - _searchX, v - _searchY);
    _peak.neighbourhood = tic_neighbourhood(_scoreMap, u, v);

    double dx, dy, value, smaller, larger;
    if (tic_fit_quadratic_peak(_peak.neighbourhood, dx, dy, value, smaller, larger, true)) {
        _peak.translation += tnl_vector_2(dx, dy);
        // Curvatures at a maximum are negative, so the larger is the flatter: -6 and -2 give
        // strong 6 and weak 2.
        _peak.curvatureWeak = -larger;
        _peak.curvatureStrong = -smaller;
    }
}

void CoarseTranslationEstimator::getPeakCurvatures(double& weak, double& strong) const {
    weak = _peak.curvatureWeak;
    strong = _peak.curvatureStrong;
}

CoarseTranslationEstimator::ScoreMap CoarseTranslationEstimator::getScoreMap() const {
    ScoreMap map(_scoreMap.height(), _scoreMap.width());
    for (int v = 0; v < _scoreMap.height(); ++v) {
        // Rows of the matrix are vertical shifts, hence the swapped indices.
        for (int u = 0; u < _scoreMap.width(); ++u) map(v, u) = sign() * _scoreMap(u, v);
    }
    return map;
}

std::uint32_t sumSquaredDifferences(const std::uint8_t* a, const std::uint8_t* b, int n) {
    std::uint32_t sum = 0;
    // Bytes are promoted to int, so a negative difference squares correctly. At the extreme of
    // 65025 per byte, the sum first wraps at 66052 bytes.
    for (int i = 0; i < n; ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum;
}

}  // namespace Tessel
