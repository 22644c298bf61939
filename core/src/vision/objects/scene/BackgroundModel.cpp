#include "core/src/vision/objects/scene/BackgroundModel.h"

#include <algorithm>
#include <array>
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
/// Frames that are laid anew at once when it appears larger or smaller, and then with each new one.
constexpr std::size_t kFramesAtOnce = 16, kFramesEach = 2;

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

/// Clockwise, in the middle of the corner pixels.
std::array<cv::Point2d, 4> cornersOf(const cv::Size& frame) {
    const double right = frame.width - 1, bottom = frame.height - 1;
    return {{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}};
}

/// A frame as it lies on the canvas.
struct Layer {
    cv::Mat pixels;
    std::vector<cv::Range> rows;  ///< What each row shows of the frame.
};

/// Narrows `row` to the columns at which `start + slope * x` is not negative.
void clip(cv::Range& row, double start, double slope) {
    if (std::abs(slope) < 1e-12) {
        if (start < 0) row = {0, 0};
        return;
    }
    const double zero = std::clamp<double>(std::ceil(-start / slope), row.start, row.end);
    (slope > 0 ? row.start : row.end) = static_cast<int>(zero);
}

Layer lay(const Image& frame, const Placement& placement) {
    const cv::Mat pixels = planes::view(frame);
    const cv::Size size = placement.area(pixels.size()).size();
    Layer layer{pixels, std::vector(size.height, cv::Range(0, size.width))};
    if (placement.turn == cv::Matx33d::eye()) return layer;
    layer.pixels = cv::Mat();
    cv::warpPerspective(pixels, layer.pixels, placement.turn, size, cv::INTER_CUBIC,
                        cv::BORDER_REPLICATE);
    // Each side of the frame is a line, on one side of which the frame lies.
    const cv::Matx33d back = placement.turn.inv();
    const cv::Matx<double, 4, 3> sides(1, 0, 0.5, -1, 0, pixels.cols - 0.5,  //
                                       0, 1, 0.5, 0, -1, pixels.rows - 0.5);
    const cv::Matx<double, 4, 3> within = sides * back;
    for (int y = 0; y < size.height; ++y) {
        for (int side = 0; side < 4; ++side) {
            clip(layer.rows[y], within(side, 1) * y + within(side, 2), within(side, 0));
        }
    }
    return layer;
}

}  // namespace

Placement Placement::of(const cv::Matx33d& toCanvas, const cv::Size& frame) {
    cv::Point2d least(INFINITY, INFINITY);
    for (const cv::Point2d& from : cornersOf(frame)) {
        const cv::Point2d to = moved(toCanvas, from);
        least = {std::min(least.x, to.x), std::min(least.y, to.y)};
    }
    const cv::Point corner(cvRound(least.x), cvRound(least.y));
    return {corner, translation(-corner) * toCanvas};
}

cv::Matx33d Placement::toCanvas() const {
    return translation(corner) * turn;
}

cv::Rect Placement::area(const cv::Size& frame) const {
    cv::Point2d most(0, 0);
    for (const cv::Point2d& from : cornersOf(frame)) {
        const cv::Point2d to = moved(turn, from);
        most = {std::max(most.x, to.x), std::max(most.y, to.y)};
    }
    return {corner, cv::Size(cvRound(most.x) + 1, cvRound(most.y) + 1)};
}

bool Placement::isInFront(const cv::Size& frame) const {
    constexpr double kLeast = 0.5;  // Of the depth of the first corner.
    return std::ranges::all_of(cornersOf(frame), [&](const cv::Point2d& corner) {
        return (turn * cv::Vec3d(corner.x, corner.y, 1))[2] > kLeast * turn(2, 2);
    });
}

bool Placement::keepsShape(const cv::Size& frame) const {
    if (!isInFront(frame)) return false;
    const auto corners = cornersOf(frame);
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const cv::Point2d &from = corners[i], &to = corners[(i + 1) % corners.size()];
        const double length = cv::norm(to - from);
        const double shown = cv::norm(moved(turn, to) - moved(turn, from));
        if (shown * kMostGrowth < length || shown > kMostGrowth * length) return false;
    }
    return true;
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
    const bool fits = placement.keepsShape(frame);
    const cv::Rect area = fits ? placement.area(frame) : cv::Rect();
    const cv::Point corner((_bounds.width - area.width) / 2, (_bounds.height - area.height) / 2);
    if (!fits || corner.x < 0 || corner.y < 0) {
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
        cv::warpPerspective(means, _fit.ground, near.turn, pixels.size(),
                            cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
        cv::warpPerspective(seen, _fit.seen, near.turn, pixels.size(),
                            cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
        cv::threshold(_fit.seen, _fit.seen, 254, 255, cv::THRESH_BINARY);
    }
    const cv::Matx33d fit = _fit.find(pixels);
    if (!(distance(fit, cv::Matx33d::eye(), pixels.size()) <= kReach)) return near;
    const cv::Matx33d toCanvas = near.toCanvas() * fit;
    const cv::Point2d middle((pixels.cols - 1) / 2.0, (pixels.rows - 1) / 2.0);
    const cv::Matx33d shifted = translation(moved(toCanvas, middle) - middle);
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
        return shown.contains(moved(toLatest, cv::Point(x, y)));
    };
    cv::Mat laid;
    cv::warpPerspective(latest, laid, toLatest, pixels.size(),
                        cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    const cv::Mat1f now = meansOf(pixels), before = meansOf(laid);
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
    _history.push_back({std::move(frame), placement, {}});
    count(_history.back());
    countMore(kFramesEach);
    if (_history.size() > _historyLength) {
        accumulate(_history.front(), -1);
        _history.pop_front();
        if (_uncounted > 0) --_uncounted;
    }
}

void BackgroundModel::count(Entry& entry) {
    entry.counted = entry.placement.area(planes::view(*entry.frame).size()) & _bounds;
    accumulate(entry, 1);
}

void BackgroundModel::countMore(std::size_t frames) {
    for (; frames > 0 && _uncounted > 0; --frames) count(_history[--_uncounted]);
}

void BackgroundModel::clear() {
    _history.clear();
    _uncounted = 0;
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
        cv::warpPerspective(marks, whole, placement.turn, whole.size(),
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
    _cells = makeCells();
    for (Entry& entry : _history) {
        const cv::Size frame = planes::view(*entry.frame).size();
        entry.placement = Placement::of(change * entry.placement.toCanvas(), frame);
        entry.counted = {};
    }
    // Frames that now reach towards the horizon, or are far too large, and those before them.
    const auto isLost = [&](const Entry& entry) {
        const cv::Size frame = planes::view(*entry.frame).size();
        return !entry.placement.isInFront(frame) ||
               entry.placement.area(frame).area() > _bounds.area();
    };
    const auto lost = std::find_if(_history.rbegin(), _history.rend(), isLost);
    _history.erase(_history.begin(), lost.base());
    _uncounted = _history.size();
    countMore(kFramesAtOnce);
}

}  // namespace quarnel::vision::objects
