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
/// In pixels: a frame that would be turned and grown by less is only shifted.
constexpr double kLeastTurn = 0.1;
/// In pixels, from where a frame was thought to lie. Farther off, it may fit the traffic.
constexpr double kReach = 1.5;
/// The ground may appear so many times as large as on the canvas, or as small.
constexpr double kMostGrowth = 1.25;
/// Frames that are laid anew when it appears larger or smaller. The others are forgotten.
constexpr std::size_t kKeptFrames = 16;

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

cv::Matx33d translation(const cv::Point2d& by) {
    return {1, 0, by.x, 0, 1, by.y, 0, 0, 1};
}

cv::Matx23d affine(const cv::Matx33d& transform) {
    return transform.get_minor<2, 3>(0, 0);
}

/// A frame as it lies on the canvas.
struct Layer {
    cv::Mat pixels;
    std::vector<cv::Range> rows;  ///< What each row shows of the frame.
};

/// Narrows `row` to the columns at which `start + slope * x` lies within a side of the frame.
void clip(cv::Range& row, double start, double slope, int side) {
    const double first = -0.5 - start, end = side - 0.5 - start;
    if (std::abs(slope) < 1e-9) {
        if (first > 0 || end <= 0) row = {0, 0};
        return;
    }
    const double low = std::min(first / slope, end / slope);
    const double high = std::max(first / slope, end / slope);
    row.start = std::max<double>(row.start, std::min<double>(std::ceil(low), row.end));
    row.end = std::min<double>(row.end, std::max<double>(std::ceil(high), row.start));
}

Layer lay(const Image& frame, const Placement& placement) {
    const cv::Mat pixels = planes::view(frame);
    const cv::Size size = placement.area(pixels.size()).size();
    Layer layer{pixels, std::vector(size.height, cv::Range(0, size.width))};
    if (placement.turn == cv::Matx33d::eye()) return layer;
    layer.pixels = cv::Mat();
    cv::warpAffine(pixels, layer.pixels, affine(placement.turn), size, cv::INTER_CUBIC,
                   cv::BORDER_REPLICATE);
    const cv::Matx33d back = placement.turn.inv();
    for (int y = 0; y < size.height; ++y) {
        clip(layer.rows[y], back(0, 1) * y + back(0, 2), back(0, 0), pixels.cols);
        clip(layer.rows[y], back(1, 1) * y + back(1, 2), back(1, 0), pixels.rows);
    }
    return layer;
}

}  // namespace

Placement Placement::of(const cv::Matx33d& toCanvas, const cv::Size& frame) {
    cv::Point2d least(INFINITY, INFINITY);
    for (const double x : {0, frame.width - 1}) {
        for (const double y : {0, frame.height - 1}) {
            const cv::Vec3d corner = toCanvas * cv::Vec3d(x, y, 1);
            least = {std::min(least.x, corner[0]), std::min(least.y, corner[1])};
        }
    }
    const cv::Point corner(cvRound(least.x), cvRound(least.y));
    return {corner, translation(-corner) * toCanvas};
}

cv::Matx33d Placement::toCanvas() const {
    return translation(corner) * turn;
}

cv::Rect Placement::area(const cv::Size& frame) const {
    const double width = frame.width - 1, height = frame.height - 1;
    const double right = std::max(turn(0, 0) * width, 0.0) + std::max(turn(0, 1) * height, 0.0);
    const double left = std::min(turn(0, 0) * width, 0.0) + std::min(turn(0, 1) * height, 0.0);
    const double bottom = std::max(turn(1, 0) * width, 0.0) + std::max(turn(1, 1) * height, 0.0);
    const double top = std::min(turn(1, 0) * width, 0.0) + std::min(turn(1, 1) * height, 0.0);
    return {corner, cv::Size(cvRound(right - left) + 1, cvRound(bottom - top) + 1)};
}

BackgroundModel::BackgroundModel(const Size& canvas, unsigned int historyLength, Variance variance)
    : _bounds(0, 0, canvas.getWidth(), canvas.getHeight()),
      _historyLength(historyLength),
      _variance(variance),
      _cells(makeCells()) {}

BackgroundModel::Cells BackgroundModel::makeCells() const {
    const std::size_t count = static_cast<std::size_t>(_bounds.width) * _bounds.height;
    Cells cells(static_cast<Cell*>(std::calloc(count, sizeof(Cell))));
    if (!cells) throw std::bad_alloc();
    preferHugePages(cells.get(), count * sizeof(Cell));
    return cells;
}

Placement BackgroundModel::makeRoom(const Placement& placement, const cv::Size& frame) {
    const cv::Rect area = placement.area(frame);
    const double growth = std::sqrt(std::abs(cv::determinant(placement.turn)));
    const cv::Point corner((_bounds.width - area.width) / 2, (_bounds.height - area.height) / 2);
    if (growth * kMostGrowth < 1 || growth > kMostGrowth || corner.x < 0 || corner.y < 0) {
        const cv::Point middle((_bounds.width - frame.width) / 2,
                               (_bounds.height - frame.height) / 2);
        renew(translation(middle) * placement.toCanvas().inv());
        return {middle};
    }
    if ((area & _bounds) == area) return placement;
    shift(corner - placement.corner);
    return {corner, placement.turn};
}

Placement BackgroundModel::settle(const Image& frame, const Placement& near) {
    const cv::Mat pixels = planes::view(frame);
    const cv::Rect area = near.area(pixels.size());
    const cv::Rect known = area & _bounds;
    cv::Mat1f means = cv::Mat1f::zeros(area.size());
    cv::Mat1b seen = cv::Mat1b::zeros(area.size());
    for (int y = known.y; y < known.br().y; ++y) {
        const Cell* cells = row(y);
        for (int x = known.x; x < known.br().x; ++x) {
            if (cells[x].count == 0) continue;
            means(y - area.y, x - area.x) = float(cells[x].sum) / cells[x].count;
            seen(y - area.y, x - area.x) = 255;
        }
    }
    if (near.turn == cv::Matx33d::eye()) {
        _fit.ground = means;
        _fit.seen = seen;
    } else {
        cv::warpAffine(means, _fit.ground, affine(near.turn), pixels.size(),
                       cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
        cv::warpAffine(seen, _fit.seen, affine(near.turn), pixels.size(),
                       cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
        cv::threshold(_fit.seen, _fit.seen, 254, 255, cv::THRESH_BINARY);
    }
    const cv::Matx33d fit = _fit.find(pixels);
    if (!(distance(fit, cv::Matx33d::eye(), pixels.size()) <= kReach)) return near;
    const cv::Matx33d toCanvas = near.toCanvas() * fit;
    const cv::Vec3d middle((pixels.cols - 1) / 2.0, (pixels.rows - 1) / 2.0, 1);
    const cv::Vec3d way = toCanvas * middle - middle;
    const cv::Matx33d shifted = translation({way[0], way[1]});
    const bool isTurned = distance(shifted, toCanvas, pixels.size()) >= kLeastTurn;
    return Placement::of(isTurned ? toCanvas : shifted, pixels.size());
}

// Compared with the latest frame, since what has passed by colours the mean.
bool BackgroundModel::isStrange(const Image& frame, const Placement& placement) const {
    const cv::Mat pixels = planes::view(frame), latest = planes::view(latestFrame());
    const cv::Size blocks = pixels.size() / kBlock;
    if (blocks.empty()) return false;
    const cv::Matx33d toLatest = latestPlacement().toCanvas().inv() * placement.toCanvas();
    const auto meansOf = [&](const cv::Mat& image) {
        cv::Mat1f means;
        image(cv::Rect({}, blocks * kBlock)).convertTo(means, CV_32F);
        cv::resize(means, means, blocks, 0, 0, cv::INTER_AREA);
        return means;
    };
    const cv::Rect2d shown(0, 0, latest.cols - 1, latest.rows - 1);
    const auto isShown = [&](int x, int y) {
        const cv::Vec3d place = toLatest * cv::Vec3d(x, y, 1);
        return shown.contains(cv::Point2d(place[0], place[1]));
    };
    cv::Mat moved;
    cv::warpAffine(latest, moved, affine(toLatest), pixels.size(),
                   cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    const cv::Mat1f now = meansOf(pixels), before = meansOf(moved);
    cv::Mat1f is, was;
    for (int y = 0; y < blocks.height; ++y) {
        for (int x = 0; x < blocks.width; ++x) {
            const int left = x * kBlock, right = left + kBlock - 1;
            const int top = y * kBlock, bottom = top + kBlock - 1;
            if (!isShown(left, top) || !isShown(right, top) || !isShown(left, bottom) ||
                !isShown(right, bottom)) {
                continue;
            }
            is.push_back(now(y, x));
            was.push_back(before(y, x));
        }
    }
    return !is.empty() && spreadOf(is - was) > kLeastDifference &&
           likenessOf(is, was) < kLeastLikeness;
}

void BackgroundModel::add(std::unique_ptr<Image> frame, const Placement& placement) {
    const cv::Rect covered = placement.area(planes::view(*frame).size()) & _bounds;
    accumulate(_history.emplace_back(Entry{std::move(frame), placement, covered}), 1);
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
    const Layer layer = lay(*entry.frame, entry.placement);
    const cv::Point corner = entry.placement.corner;
    const cv::Rect& region = entry.counted;
    for (int y = region.y; y < region.br().y; ++y) {
        const unsigned char* grey = layer.pixels.ptr(y - corner.y);
        const cv::Range shown = layer.rows[y - corner.y];
        const int end = std::min(region.br().x - corner.x, shown.end);
        Cell* cells = row(y) + corner.x;
        for (int x = std::max(region.x - corner.x, shown.start); x < end; ++x) {
            const int value = grey[x];
            cells[x].count += sign;
            cells[x].sum += sign * value;
            cells[x].squares += sign * value * value;
        }
    }
}

void BackgroundModel::getMotionMask(Mask& mask, const Image& frame, const Placement& placement,
                                    double threshold) const {
    const double lostFreedom = _variance == Variance::OfSample ? 1 : 0;
    const Layer layer = lay(frame, placement);
    const cv::Point corner = placement.corner;
    const cv::Rect region = cv::Rect(corner, layer.pixels.size()) & _bounds;
    cv::Mat whole = planes::view(mask.getImage());
    const bool isTurned = placement.turn != cv::Matx33d::eye();
    cv::Mat marks = isTurned ? cv::Mat(layer.pixels.size(), CV_8U) : whole;
    marks.setTo(0);
    for (int y = region.y; y < region.br().y; ++y) {
        const unsigned char* grey = layer.pixels.ptr(y - corner.y);
        unsigned char* moving = marks.ptr(y - corner.y);
        const Cell* cells = row(y) + corner.x;
        for (int x = region.x - corner.x; x < region.br().x - corner.x; ++x) {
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
    if (isTurned) {
        cv::warpAffine(marks, whole, affine(placement.turn), whole.size(),
                       cv::INTER_NEAREST | cv::WARP_INVERSE_MAP);
    }
}

void BackgroundModel::shift(const cv::Point& by) {
    Cells cells = makeCells();
    std::swap(cells, _cells);
    const cv::Rect kept = (_bounds + by) & _bounds;
    for (int y = kept.y; y < kept.br().y; ++y) {
        const Cell* from = &cells[static_cast<std::size_t>(_bounds.width) * (y - by.y)];
        std::copy_n(from + kept.x - by.x, kept.width, row(y) + kept.x);
    }
    for (Entry& entry : _history) {
        entry.placement.corner += by;
        entry.counted = (entry.counted + by) & _bounds;
    }
}

void BackgroundModel::renew(const cv::Matx33d& change) {
    while (_history.size() > kKeptFrames) _history.pop_front();
    _cells = makeCells();
    for (Entry& entry : _history) {
        const cv::Size frame = planes::view(*entry.frame).size();
        entry.placement = Placement::of(change * entry.placement.toCanvas(), frame);
        entry.counted = entry.placement.area(frame) & _bounds;
        accumulate(entry, 1);
    }
}

}  // namespace quarnel::vision::objects
