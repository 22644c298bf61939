#include "libs/matching/translation/CoarseTranslationEstimator.h"

#include "libs/checks/Check.h"
#include "libs/imagecore/features/tic_peaks.h"
#include "libs/matching/features/Median.h"
#include "libs/matching/translation/ScoreMaps.h"

namespace Tessel {

namespace {

constexpr float kUnscored = -65535;

double medianOfRowMedians(const tic_float_image& map) {
    std::vector<float> ofRows;
    for (int y = 0; y < map.height(); ++y) {
        ofRows.push_back(median({map.row(y), map.row(y) + map.width()}));
    }
    return median(std::move(ofRows));
}

}  // namespace

void CoarseTranslationEstimator::setImages(const tic_grey_image& A, const tic_grey_image& B) {
    QUARNEL_CHECK((A.width() == B.width()) && (A.height() == B.height()));
    m_imageA = A;
    m_imageB = B;
}

void CoarseTranslationEstimator::setMask(const tic_grey_image& mask) {
    QUARNEL_CHECK(m_scoreType != ECrossCorr);
    m_mask = mask;
}

void CoarseTranslationEstimator::setSearchRange(int searchX, int searchY) {
    m_searchX = std::max(searchX, 0);
    m_searchY = std::max(searchY, 0);
}

void CoarseTranslationEstimator::estimate() {
    m_peak = {};
    m_scoresNegated = m_scoreType == EMeanAbsDiff || m_scoreType == ESqrDistance;
    QUARNEL_CHECK(m_searchX > 0 || m_searchY > 0);
    m_scoreMap.resize(2 * m_searchX + 1, 2 * m_searchY + 1);
    m_scoreMap.fill(kUnscored);
    fillScoreMap();
    m_medianScore = medianOfRowMedians(m_scoreMap);
    findPeak();
}

void CoarseTranslationEstimator::fillScoreMap() {
    if (!QUARNEL_CHECK(m_imageA.has_adjacent_pixels() && m_imageB.has_adjacent_pixels())) return;
    if (m_scoreType != EMeanAbsDiff) {
        const auto fill =
            m_scoreType == ESqrDistance ? ScoreMaps::squaredDistance : ScoreMaps::crossCorrelation;
        QUARNEL_CHECK_AS(fill(m_imageA, m_imageB, m_region, m_scoreMap), "status == ippStsNoErr");
        return;
    }
    const bool maskFits = m_mask.has_adjacent_pixels() &&
                          m_mask.bounds().contains(m_imageA.bounds()) &&
                          m_mask.bounds().contains(m_imageB.bounds());
    if (!QUARNEL_CHECK(m_mask.empty() || maskFits)) return;
    ScoreMaps::normaliseBrightness(m_imageA, m_region, m_mask);
    ScoreMaps::normaliseBrightness(m_imageB, m_region, m_mask);
    ScoreMaps::meanAbsoluteDifference(m_imageA, m_imageB, m_region, m_mask, m_scoreMap);
}

void CoarseTranslationEstimator::findPeak() {
    std::vector<tic_corner_candidate> peaks;
    tic_find_local_maxima(m_scoreMap, m_medianScore, 1, peaks);
    if (peaks.empty()) return;
    std::ranges::stable_sort(peaks, std::greater(), &tic_corner_candidate::response);
    const int u = peaks[0].x, v = peaks[0].y;
    m_peak.bestScore = peaks[0].response;
    m_peak.secondBestScore = peaks.size() > 1 ? peaks[1].response : 0;
    m_peak.translation = tnl_vector_2(u - m_searchX, v - m_searchY);
    m_peak.neighbourhood = tic_neighbourhood(m_scoreMap, u, v);

    double dx, dy, value, smaller, larger;
    if (tic_fit_quadratic_peak(m_peak.neighbourhood, dx, dy, value, smaller, larger, true)) {
        m_peak.translation += tnl_vector_2(dx, dy);
        m_peak.curvatureWeak = -larger;
        m_peak.curvatureStrong = -smaller;
    }
}

void CoarseTranslationEstimator::getPeakCurvatures(double& weak, double& strong) const {
    weak = m_peak.curvatureWeak;
    strong = m_peak.curvatureStrong;
}

CoarseTranslationEstimator::ScoreMap CoarseTranslationEstimator::getScoreMap() const {
    ScoreMap map(m_scoreMap.height(), m_scoreMap.width());
    for (int v = 0; v < m_scoreMap.height(); ++v) {
        for (int u = 0; u < m_scoreMap.width(); ++u) map(v, u) = sign() * m_scoreMap(u, v);
    }
    return map;
}

std::uint32_t sumSquaredDifferences(const std::uint8_t* a, const std::uint8_t* b, int n) {
    std::uint32_t sum = 0;
    for (int i = 0; i < n; ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum;
}

}  // namespace Tessel
