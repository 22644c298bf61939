#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "quarnel/vision/ImageCorrelator.h"

namespace quarnel::vision {

/// Picks results from a borrowed score matrix, which may be empty.
class ImageCorrelator::ScoreMap {
public:
    struct Result {
        double x;
        double y;
        float score;
    };
    using Results = std::vector<Result>;

    /// `firstCell` is the translation that cell (0, 0) stands for.
    ScoreMap(const Matrix<float>& scores, MetricEnum metric, const Point<int>& firstCell,
             bool subpixel);

    std::optional<Result> best() const;
    /// Best first; among equal scores the later cell.
    Results best(std::size_t count) const;
    /// In row order.
    Results passing(float threshold) const;
    /// Best first; among equal scores the earlier cell. Each excludes the cells nearer than
    /// `minimumDistance`.
    Results separated(std::size_t count, std::optional<float> threshold,
                      unsigned int minimumDistance) const;
    /// Best first: the best cell, and those that fall short of it by no more than so many standard
    /// deviations of all scores.
    Results rivals(std::size_t count, double deviations, unsigned int minimumDistance) const;

private:
    struct Cell {
        float merit;  ///< The score, with the sign that makes more better.
        int row;
        int column;
    };

    std::vector<Cell> collect(std::optional<float> threshold) const;
    Result refine(const Cell& cell) const;
    Results refine(const std::vector<Cell>& cells) const;

    const Matrix<float>& _scores;
    const MetricEnum _metric;
    const Point<int> _firstCell;
    const bool _subpixel;
    const float _sign;
    const int _rows;
    const int _columns;
};

inline float perfectScore(ImageCorrelator::MetricEnum metric) {
    return metric == ImageCorrelator::SQUARED_DISTANCE ? 0 : 1;
}

}  // namespace quarnel::vision
