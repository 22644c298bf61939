#include "core/src/vision/features/corners/AdaptiveSuppression.h"

#include <algorithm>
#include <cmath>

#include "core/src/vision/features/corners/CornerRanking.h"
#include "libs/memory/HugePages.h"

namespace quarnel::vision {
namespace {

/// How many times stronger a candidate must be to suppress another.
constexpr double kClearlyStronger = 1.2;
/// The shortest distance from which on it no longer does.
constexpr double kLeastReach = 100;
constexpr double kCellShareOfLongerSide = 0.05;

/// The greatest strengths of ever larger squares, so that a search passes over weak areas at once.
class StrengthPyramid {
public:
    explicit StrengthPyramid(const cv::Mat_<float>& strengths)
        : _cellSide(1 + static_cast<int>(kCellShareOfLongerSide *
                                         std::max(strengths.cols, strengths.rows))),
          _reach(std::pow(std::max(kLeastReach, 2.0 * _cellSide), 2)) {
        _levels.push_back(strengths);
        while (_levels.back().total() > 1) _levels.push_back(halve(_levels.back()));
    }

    /// The squared distance from which on no candidate suppresses another. In a large picture the
    /// wanted corners lie farther apart than `kLeastReach`, and would crowd where they are strong.
    double reach() const { return _reach; }

    /// The squared distance to the nearest pixel that suppresses one of this strength, among the
    /// grid cell of (x, y) and the eight around that. Any distance will do once it is `enough`.
    double distanceToStronger(int x, int y, double strength, double enough) const {
        const cv::Point cell(x / _cellSide, y / _cellSide);
        Search search{{x, y},
                      kClearlyStronger * strength,
                      {(cell - cv::Point(1, 1)) * _cellSide, cv::Size(3, 3) * _cellSide},
                      std::min(enough, _reach - 1),
                      _reach};
        const int top = static_cast<int>(_levels.size()) - 1;
        const int start = std::min(kCloseBy, top);
        visit(search, start, x >> start, y >> start);
        visit(search, top, 0, 0);
        return search.nearest;
    }

private:
    /// The level of the square that is searched first, since it mostly holds enough.
    static constexpr int kCloseBy = 2;

    struct Search {
        cv::Point from;
        double bar;
        cv::Rect area;
        double enough;
        double nearest;
    };

    static cv::Mat_<float> halve(const cv::Mat_<float>& fine) {
        cv::Mat_<float> coarse((fine.rows + 1) / 2, (fine.cols + 1) / 2);
        preferHugePages(coarse.data, coarse.total() * sizeof(float));
        coarse = kNoCandidate;
        for (int y = 0; y < fine.rows; ++y) {
            for (int x = 0; x < fine.cols; ++x) {
                float& greatest = coarse(y / 2, x / 2);
                greatest = std::max(greatest, fine(y, x));
            }
        }
        return coarse;
    }

    void visit(Search& search, int level, int x, int y) const {
        if (search.nearest <= search.enough) return;
        const cv::Mat_<float>& strengths = _levels[level];
        if (x >= strengths.cols || y >= strengths.rows || strengths(y, x) <= search.bar) return;
        const int side = 1 << level;
        const cv::Rect square = cv::Rect(x * side, y * side, side, side) & search.area;
        if (square.empty()) return;
        const double dx = search.from.x - std::clamp(search.from.x, square.x, square.br().x - 1);
        const double dy = search.from.y - std::clamp(search.from.y, square.y, square.br().y - 1);
        const double distance = dx * dx + dy * dy;
        if (distance >= search.nearest) return;
        if (level == 0) {
            search.nearest = distance;
            return;
        }
        // The quarter that is nearest comes first, since what is found there rules out others.
        const int right = search.from.x >= x * side + side / 2;
        const int lower = search.from.y >= y * side + side / 2;
        for (const auto& [i, j] : {std::pair(0, 0), {1, 0}, {0, 1}, {1, 1}}) {
            visit(search, level - 1, 2 * x + (right ^ i), 2 * y + (lower ^ j));
        }
    }

    int _cellSide;
    double _reach;
    std::vector<cv::Mat_<float>> _levels;
};

}  // namespace

std::vector<CornerCandidate> findMostIsolated(const cv::Mat_<float>& strengths, std::size_t count) {
    if (count == 0 || strengths.empty()) return {};
    const StrengthPyramid pyramid(strengths);
    CornerRanking ranking(count);
    for (int y = 0; y < strengths.rows; ++y) {
        for (int x = 0; x < strengths.cols; ++x) {
            const double strength = strengths(y, x);
            if (strength == kNoCandidate) continue;
            const double distance = pyramid.distanceToStronger(x, y, strength, ranking.bar());
            // The candidates that nothing suppresses come first, by their strength, however weak
            // they all are in a dull picture.
            const double value =
                distance < pyramid.reach() ? distance : pyramid.reach() * (1 + strength);
            ranking.add({value, x, y});
        }
    }
    return ranking.finish();
}

}  // namespace quarnel::vision
