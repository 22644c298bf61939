/*
 * Turns a matrix of scores into translations, optionally finer than a pixel. Scores are first
 * multiplied by a sign that makes more better for each metric, so selection, spacing and
 * thresholds share one set of comparisons. The selecting methods work on whole cells, and refine()
 * then adds the first cell's translation, fits the peak and restores the score's sign. Spacing
 * therefore applies to cells, not to the refined positions.
 */
#include "core/src/vision/tracking/correlation/ScoreMap.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <queue>
#include <tuple>

#include "core/src/image/kernels/MatrixViews.h"
#include "quarnel/image/ImageUtilities.h"

namespace quarnel::vision {

ImageCorrelator::ScoreMap::ScoreMap(const Matrix<float>& scores, MetricEnum metric,
                                    const Point<int>& firstCell, bool subpixel)
    : _scores(scores),
      _metric(metric),
      _firstCell(firstCell),
      _subpixel(subpixel),
      _sign(metric == SQUARED_DISTANCE ? -1 : 1),
      _rows(static_cast<int>(scores.getNumberOfRows())),
      _columns(static_cast<int>(scores.getNumberOfColumns())) {}

auto ImageCorrelator::ScoreMap::best() const -> std::optional<Result> {
    unsigned int row = 0;
    unsigned int column = 0;
    float score = 0;
    if (!findCorrelationPeak(row, column, score, _scores, _metric)) return std::nullopt;
    return refine(Cell{_sign * score, static_cast<int>(row), static_cast<int>(column)});
}

auto ImageCorrelator::ScoreMap::best(std::size_t count) const -> Results {
    if (count == 0) return {};
    const auto ranksBefore = [](const Cell& a, const Cell& b) {
        return std::tie(a.merit, a.row, a.column) > std::tie(b.merit, b.row, b.column);
    };
    std::vector<Cell> kept;  // A heap with the last in rank on top.
    for (const Cell& cell : collect(std::nullopt)) {
        if (kept.size() == count) {
            if (cell.merit <= kept.front().merit) continue;
            std::ranges::pop_heap(kept, ranksBefore);
            kept.pop_back();
        }
        kept.push_back(cell);
        std::ranges::push_heap(kept, ranksBefore);
    }
    std::ranges::sort_heap(kept, ranksBefore);
    return refine(kept);
}

auto ImageCorrelator::ScoreMap::passing(float threshold) const -> Results {
    return refine(collect(threshold));
}

auto ImageCorrelator::ScoreMap::separated(std::size_t count, std::optional<float> threshold,
                                          unsigned int minimumDistance) const -> Results {
    const auto ranksAfter = [](const Cell& a, const Cell& b) {
        return std::tie(a.merit, b.row, b.column) < std::tie(b.merit, a.row, a.column);
    };
    const float least = threshold ? _sign * *threshold : -std::numeric_limits<float>::infinity();
    // A cell at exactly `minimumDistance` stays allowed, hence the minus one. The upper bound
    // still covers the whole matrix and keeps the sums of row or column and reach below from
    // overflowing.
    const int reach = std::clamp<unsigned int>(minimumDistance, 1, _rows + _columns + 1) - 1;
    std::vector<bool> excluded(static_cast<std::size_t>(_rows) * _columns);
    const auto flagOf = [&](int row, int column) {
        return excluded.begin() + static_cast<std::ptrdiff_t>(row) * _columns + column;
    };

    // Holds the best of each stretch of a row, which may be excluded by the time it comes up.
    std::priority_queue<Cell, std::vector<Cell>, decltype(ranksAfter)> open(ranksAfter);
    constexpr int kStretch = 32;
    // Queues the best cell still allowed in the stretch that holds `column`; column 70 belongs to
    // columns 64 to 95. Of equal cells the first is kept, and a stretch with nothing left adds
    // nothing, which lets the queue run dry.
    const auto pushBestAround = [&](int row, int column) {
        std::optional<Cell> best;
        const int first = column / kStretch * kStretch;
        for (int x = first; x < std::min(first + kStretch, _columns); ++x) {
            const float merit = _sign * _scores(row, x);
            if (merit >= least && (!best || merit > best->merit) && !*flagOf(row, x)) {
                best = {merit, row, x};
            }
        }
        if (best) open.push(*best);
    };
    for (int row = 0; row < _rows; ++row) {
        for (int column = 0; column < _columns; column += kStretch) pushBestAround(row, column);
    }

    std::vector<Cell> taken;
    while (!open.empty() && taken.size() < count) {
        const Cell cell = open.top();
        open.pop();
        if (!*flagOf(cell.row, cell.column)) {
            taken.push_back(cell);
            const int endRow = std::min(cell.row + reach + 1, _rows);
            for (int row = std::max(cell.row - reach, 0); row < endRow; ++row) {
                // Distance is counted in steps along rows and columns, so the excluded cells form
                // a diamond. A minimum distance of 3 gives a reach of 2 and excludes 5 cells in
                // the cell's own row, 3 in each row next to it and 1 in each row beyond, the cell
                // itself included.
                const int across = reach - std::abs(row - cell.row);
                std::fill(flagOf(row, std::max(cell.column - across, 0)),
                          flagOf(row, std::min(cell.column + across + 1, _columns)), true);
            }
        }
        // Needed whether the cell was taken or found excluded: its stretch has no entry in the
        // queue now, and may still hold allowed cells.
        pushBestAround(cell.row, cell.column);
    }
    return refine(taken);
}

auto ImageCorrelator::ScoreMap::rivals(std::size_t count, double deviations,
                                       unsigned int minimumDistance) const -> Results {
    cv::Scalar mean, deviation;
    cv::meanStdDev(elements::view(_scores), mean, deviation);
    Results results = separated(count, std::nullopt, minimumDistance);
    // The first result falls short of itself by 0 and is thus never removed, so it stays in place
    // for the comparison while others are moved up. For squared distance, 0.1 against 0.3 is a
    // shortfall of -(0.1 - 0.3) = 0.2.
    std::erase_if(results, [&](const Result& result) {
        return _sign * (results.front().score - result.score) > deviations * deviation[0];
    });
    return results;
}

auto ImageCorrelator::ScoreMap::collect(std::optional<float> threshold) const -> std::vector<Cell> {
    std::vector<Cell> cells;
    for (int row = 0; row < _rows; ++row) {
        for (int column = 0; column < _columns; ++column) {
            const float merit = _sign * _scores(row, column);
            // The threshold takes the sign too: for squared distance, a score of 0.1 passes 0.2
            // because -0.1 >= -0.2.
            if (!threshold || merit >= _sign * *threshold) cells.push_back({merit, row, column});
        }
    }
    return cells;
}

auto ImageCorrelator::ScoreMap::refine(const Cell& cell) const -> Result {
    Result result{static_cast<double>(_firstCell.getX() + cell.column),
                  static_cast<double>(_firstCell.getY() + cell.row), _sign * cell.merit};
    // The fit needs all eight neighbours, so cells on the border keep their whole-pixel place.
    const bool isInner =
        cell.row > 0 && cell.column > 0 && cell.row < _rows - 1 && cell.column < _columns - 1;
    const float perfect = perfectScore(_metric);
    if (!_subpixel || !isInner || result.score == perfect) return result;

    double merits[3][3];
    for (int y = 0; y < 3; ++y) {
        for (int x = 0; x < 3; ++x) {
            merits[y][x] = _sign * _scores(cell.row + y - 1, cell.column + x - 1);
        }
    }
    double dx = 0;
    double dy = 0;
    double peak = 0;
    // If no peak can be fitted, the cell's own place and score stand. A fitted peak may overshoot
    // what the metric allows, so a correlation of 1.03 is cut to 1, and a squared distance of
    // -0.01 to 0.
    if (!ImageUtilities::subpixelMaxima(dx, dy, peak, merits)) return result;
    return {result.x + dx, result.y + dy,
            peak < perfect ? _sign * static_cast<float>(peak) : perfect};
}

auto ImageCorrelator::ScoreMap::refine(const std::vector<Cell>& cells) const -> Results {
    Results results;
    results.reserve(cells.size());
    for (const Cell& cell : cells) results.push_back(refine(cell));
    return results;
}

}  // namespace quarnel::vision
