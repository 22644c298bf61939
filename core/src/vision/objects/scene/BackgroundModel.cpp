#include "core/src/vision/objects/scene/BackgroundModel.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/Planes.h"
#include "libs/memory/HugePages.h"
#include "libs/numerics/tnl_median.h"

namespace quarnel::vision::objects {
namespace {

/// Three grey levels of noise.
constexpr double kLeastVariance = 9;
/// Scenes are compared by the means of blocks of this side, in which noise hardly counts.
constexpr int kBlock = 8;
/// In grey levels: what pictures of different scenes differ by at least.
constexpr double kLeastDifference = 1.35;
/// Of one scene. Another may look more alike than one would think, laid where it does so most.
constexpr double kLeastLikeness = 0.9;

/// The median distance from the median, whatever less than half of the values are.
double spreadOf(const cv::Mat1f& values) {
    std::vector<float> sorted(values.begin(), values.end());
    const float middle = tnl_median(sorted);
    for (float& value : sorted) value = std::abs(value - middle);
    return tnl_median(std::move(sorted));
}

/// A correlation for which things that move through less than half of a picture don't count,
/// however much they stand out.
double likenessOf(const cv::Mat1f& a, const cv::Mat1f& b) {
    const double scaleA = spreadOf(a), scaleB = spreadOf(b);
    const double sum = spreadOf(a * scaleB + b * scaleA);
    const double difference = spreadOf(a * scaleB - b * scaleA);
    const double both = sum * sum + difference * difference;
    return both > 0 ? (sum * sum - difference * difference) / both : 0;
}

Rectangle moved(const Rectangle& region, const Point<int>& by) {
    return {region.getPoint() + by, region.getSize()};
}

}  // namespace

BackgroundModel::BackgroundModel(const Size& canvas, unsigned int historyLength, Variance variance)
    : _bounds(0, 0, canvas),
      _historyLength(historyLength),
      _variance(variance),
      _cells(makeCells()) {}

BackgroundModel::Cells BackgroundModel::makeCells() const {
    const std::size_t count = std::size_t{_bounds.getWidth()} * _bounds.getHeight();
    Cells cells(static_cast<Cell*>(std::calloc(count, sizeof(Cell))));
    if (!cells) throw std::bad_alloc();
    preferHugePages(cells.get(), count * sizeof(Cell));
    return cells;
}

Point<int> BackgroundModel::settle(Image& frame, const Point<int>& near) {
    cv::Mat pixels = planes::view(frame);
    _fit.ground.create(pixels.size());
    _fit.seen.create(pixels.size());
    for (int y = 0; y < pixels.rows; ++y) {
        const Cell* cells = &_cells[indexOf(near.getX(), near.getY() + y)];
        for (int x = 0; x < pixels.cols; ++x) {
            _fit.ground(y, x) = float(cells[x].sum) / std::max(cells[x].count, 1U);
            _fit.seen(y, x) = cells[x].count > 0 ? 255 : 0;
        }
    }
    const cv::Vec2d shift = _fit.findShift(pixels);
    if (!(cv::norm(shift, cv::NORM_INF) <= kReach)) return near;
    const Point<int> whole(std::lround(shift[0]), std::lround(shift[1]));
    _fit.shift(pixels, {shift[0] - whole.getX(), shift[1] - whole.getY()});
    return near + whole;
}

// Compared with the latest frame, since what has passed by colours the mean.
bool BackgroundModel::isStrange(const Image& frame, const Point<int>& place) const {
    const Entry& latest = _history.back();
    const cv::Point way(latest.place.getX() - place.getX(), latest.place.getY() - place.getY());
    const cv::Rect whole = planes::toRect(planes::bounds(frame));
    const cv::Rect shared = whole & (whole + way);
    const cv::Size blocks = shared.size() / kBlock;
    if (blocks.empty()) return false;
    const auto meansOf = [&](const Image& image, const cv::Point& corner) {
        cv::Mat1f means;
        const cv::Rect covered(corner, blocks * kBlock);
        planes::view(image)(covered).convertTo(means, CV_32F);
        cv::resize(means, means, blocks, 0, 0, cv::INTER_AREA);
        return means;
    };
    const cv::Mat1f is = meansOf(frame, shared.tl());
    const cv::Mat1f was = meansOf(*latest.frame, shared.tl() - way);
    return spreadOf(is - was) > kLeastDifference && likenessOf(is, was) < kLeastLikeness;
}

void BackgroundModel::add(std::unique_ptr<Image> frame, const Point<int>& place) {
    const Rectangle covered(place, frame->getSize());
    accumulate(_history.emplace_back(Entry{std::move(frame), place, covered}), 1);
    if (_history.size() > _historyLength) {
        accumulate(_history.front(), -1);
        _history.pop_front();
    }
}

void BackgroundModel::clear() {
    _history.clear();
    _cells = makeCells();
}

void BackgroundModel::accumulate(const Entry& entry, int sign) {
    const Rectangle& region = entry.counted;
    const Point<int> corner = region.getPoint() - entry.place;
    const unsigned int width = region.getWidth();
    for (unsigned int y = 0; y < region.getHeight(); ++y) {
        const unsigned char* grey = planes::at(*entry.frame, corner.getX(), corner.getY() + y);
        Cell* cells = &_cells[indexOf(region.getX(), region.getY() + y)];
        for (unsigned int x = 0; x < width; ++x) {
            const int value = grey[x];
            cells[x].count += sign;
            cells[x].sum += sign * value;
            cells[x].squares += sign * value * value;
        }
    }
}

void BackgroundModel::getMotionMask(Mask& mask, const Image& frame, const Point<int>& place,
                                    double threshold) const {
    const double lostFreedom = _variance == Variance::OfSample ? 1 : 0;
    const unsigned int width = frame.getWidth();
    for (unsigned int y = 0; y < frame.getHeight(); ++y) {
        const unsigned char* grey = planes::row(frame, y);
        const Cell* cells = &_cells[indexOf(place.getX(), place.getY() + y)];
        unsigned char* moving = planes::row(mask.getImage(), y);
        for (unsigned int x = 0; x < width; ++x) {
            // Both sides are scaled by the count squared, and so are 0 for an unseen pixel.
            const double count = cells[x].count;
            const double sum = cells[x].sum;
            const double deviation = grey[x] * count - sum;
            const double variance =
                (cells[x].squares * count - sum * sum) * count / std::max(count - lostFreedom, 1.0);
            const double limit = threshold * std::max(variance, kLeastVariance * count * count);
            moving[x] = deviation * deviation > limit ? 255 : 0;
        }
    }
}

void BackgroundModel::shift(const Point<int>& by) {
    Cells cells = makeCells();
    const Rectangle kept = moved(_bounds, by).intersection(_bounds);
    for (int y = kept.getY(); y < kept.getTop(); ++y) {
        std::copy_n(&_cells[indexOf(kept.getX() - by.getX(), y - by.getY())], kept.getWidth(),
                    &cells[indexOf(kept.getX(), y)]);
    }
    _cells = std::move(cells);
    for (Entry& entry : _history) {
        entry.place = entry.place + by;
        entry.counted = moved(entry.counted, by).intersection(_bounds);
    }
}

}  // namespace quarnel::vision::objects
