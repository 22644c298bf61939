#include "core/src/vision/stabilization/GroundFlow.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <opencv2/imgproc.hpp>
#include <random>

#include "core/src/image/PlaneViews.h"
#include "libs/imagecore/primitives/PointSearch.h"
#include "libs/imagecore/primitives/Views.h"
#include "libs/imagecore/pyramid/tic_decimate.h"
#include "quarnel/vision/ImageRegistrar.h"

namespace quarnel::vision::stabilization {
namespace {

/// One corner is followed in each cell of so many pixels a side of the half-size picture, where
/// corners are found as well as in the whole one.
constexpr int kCell = 6;
/// The side of the patch around a corner.
constexpr int kPatch = 15;
constexpr int kLevels = 4;
constexpr int kIterations = 10;
constexpr float kLeastStep = 0.02F;
/// Of the evened picture, in its levels.
constexpr float kDeviation = 40;
/// In grey levels: what is calmer than this is left calm.
constexpr float kNoise = 4;
constexpr float kLeastResponse = 2e-4F;
/// How far a corner that is followed there and back may end from where it was.
constexpr double kLongestWayBack = 0.3;

constexpr int kTrials = 200;
/// No other motion can rival one that so large a share of the corners agrees with.
constexpr double kClearMajority = 0.8;
constexpr double kShortestBase = 20;
/// Corners agree with a motion that misses them by no more pixels.
constexpr double kTolerance = 1;
/// Of rival motions, the one with the most corners within so many pixels is chosen. A car that the
/// camera follows may move nearly as the ground does.
constexpr double kPrecision = 0.35;
constexpr double kMostTurn = 0.3;
constexpr double kMostZoom = 0.15;
constexpr std::size_t kFewestCorners = 8;
constexpr double kLeastShare = 0.15;
/// Where no more agree, the camera may have moved farther than corners are surely followed from
/// rest, in pixels.
constexpr double kClearShare = 0.5;
constexpr double kSurelyFollowed = 8;

/// The similarity that two corners give, if a camera can move so between frames.
std::optional<cv::Matx33d> motionOf(const Pair& a, const Pair& b) {
    const cv::Point2d from = b.current - a.current;
    const cv::Point2d to = b.reference - a.reference;
    if (cv::norm(from) < kShortestBase) return std::nullopt;
    const double cosine = to.dot(from) / from.dot(from);  // Both of these are times the scale.
    const double sine = to.cross(from) / from.dot(from);
    if (std::abs(std::atan2(sine, cosine)) > kMostTurn ||
        std::abs(std::hypot(sine, cosine) - 1) > kMostZoom) {
        return std::nullopt;
    }
    const cv::Matx22d linear(cosine, sine, -sine, cosine);
    const cv::Point2d shift = (a.reference + b.reference - linear * (a.current + b.current)) / 2;
    return cv::Matx33d(cosine, sine, shift.x, -sine, cosine, shift.y, 0, 0, 1);
}

struct Agreement {
    cv::Matx33d toPrevious = cv::Matx33d::eye();
    std::vector<Pair> ground;  ///< The corners that moved so.
};

/// Finds the motion that most corners agree with.
Agreement agreeOn(const std::vector<Pair>& corners) {
    Agreement best;
    double most = 0;
    // A motion is given up as soon as the corners that are left cannot make it the best.
    const auto consider = [&](const cv::Matx33d& motion) {
        auto possible = static_cast<double>(corners.size());
        for (const Pair& corner : corners) {
            const double error = errorOf(motion, corner) / kPrecision;
            possible -= std::min(1.0, error * error);
            if (possible <= most) return;
        }
        most = possible;
        best.toPrevious = motion;
    };
    consider(best.toPrevious);
    std::mt19937 random(1);
    const auto any = [&]() -> const Pair& { return corners[random() % corners.size()]; };
    for (int trial = 0; most < kClearMajority * corners.size() && trial < kTrials; ++trial) {
        const Pair& first = any();
        if (const auto motion = motionOf(first, any())) consider(*motion);
    }
    std::ranges::copy_if(corners, std::back_inserter(best.ground), [&](const Pair& corner) {
        return errorOf(best.toPrevious, corner) <= kTolerance;
    });
    return best;
}

/// Where the largest value in a part lies.
cv::Point findPeak(const cv::Mat1f& values, const cv::Rect& part) {
    cv::Point peak = part.tl();
    for (int y = part.y; y < part.br().y; ++y) {
        for (int x = part.x; x < part.br().x; ++x) {
            if (values(y, x) > values(peak)) peak = {x, y};
        }
    }
    return peak;
}

/// The pixels of the half-size picture that lie in `area` of the whole one.
cv::Rect halve(const cv::Rect& area) {
    const cv::Point one(1, 1);
    return {(area.tl() + one) / 2, (area.br() + one) / 2};
}

}  // namespace

void GroundFlow::push(const Image& working) {
    std::swap(_previous, _current);
    _current.reset(static_cast<int>(working.getWidth()), static_cast<int>(working.getHeight()),
                   kLevels);
    // Interpolated between its pixels, a sharp picture seems to move up to a fifth too far in small
    // steps.
    cv::GaussianBlur(planes::view(working), _soft, {3, 3}, 1.2);
    evenOut(_soft, tic_ipp::mat(_current[0]));
    for (int level = 1; level < kLevels; ++level) tic_reduce(_current[level - 1], _current[level]);
}

void GroundFlow::evenOut(const cv::Mat& grey, cv::Mat even) {
    cv::boxFilter(grey, _means, CV_32F, {kPatch, kPatch});
    cv::sqrBoxFilter(grey, _squares, CV_32F, {kPatch, kPatch});
    for (int y = 0; y < grey.rows; ++y) {
        const auto* greys = grey.ptr(y);
        const auto* means = _means.ptr<float>(y);
        const auto* squares = _squares.ptr<float>(y);
        auto* values = even.ptr(y);
        for (int x = 0; x < grey.cols; ++x) {
            const float deviation = std::sqrt(std::max(0.F, squares[x] - means[x] * means[x]));
            const float value = kDeviation * (greys[x] - means[x]) / (deviation + kNoise);
            values[x] = static_cast<unsigned char>(std::clamp(value + 128.5F, 0.F, 255.F));
        }
    }
}

void GroundFlow::setMask(const Mask& mask) {
    _mask.release();
    if (planes::isEmpty(mask.getSize())) return;
    const cv::Mat whole = planes::view(mask.getImage());
    cv::resize(whole, _mask, (whole.size() + cv::Size(1, 1)) / 2, 0, 0, cv::INTER_NEAREST);
}

std::vector<cv::Point2d> GroundFlow::choose(const Rectangle& region) {
    const cv::Mat half = tic_ipp::mat(_previous[1]);
    const cv::Rect area = halve(planes::toRect(region)) & cv::Rect({}, half.size());
    if (area.empty()) return {};
    cv::cornerMinEigenVal(half(area), _response, 3);
    if (_mask.size() == half.size()) _response.setTo(0, _mask(area) < 128);

    std::vector<cv::Point2d> corners;
    const cv::Rect all({}, area.size());
    for (int y = 0; y < area.height; y += kCell) {
        for (int x = 0; x < area.width; x += kCell) {
            const cv::Point peak = findPeak(_response, cv::Rect(x, y, kCell, kCell) & all);
            if (_response(peak) >= kLeastResponse) corners.emplace_back(2 * (area.tl() + peak));
        }
    }
    return corners;
}

std::vector<Pair> GroundFlow::follow(const std::vector<cv::Point2d>& corners,
                                     const cv::Point2d& offset) const {
    std::vector<tic_ipp_point_32f> starts, guesses, ends;
    for (const cv::Point2f corner : corners) {
        const cv::Point2f guess = corner + cv::Point2f(offset);
        starts.push_back({corner.x, corner.y});
        guesses.push_back({guess.x, guess.y});
    }
    tic_ipp::point_search search{kPatch, kLevels - 1, kIterations, kLeastStep};
    const auto there = tic_ipp::follow_points(_previous, _current, search, starts, guesses);
    for (const tic_ipp::found_point& point : there) ends.push_back(point.position);
    search.top_level = 0;  // A corner that was followed rightly starts its way back at the goal.
    const auto back = tic_ipp::follow_points(_current, _previous, search, ends, starts);

    std::vector<Pair> found;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const double wayBack =
            std::hypot(back[i].position.x - starts[i].x, back[i].position.y - starts[i].y);
        if (there[i].is_found && back[i].is_found && wayBack <= kLongestWayBack) {
            found.push_back({corners[i], {ends[i].x, ends[i].y}});
        }
    }
    return found;
}

auto GroundFlow::find(const Rectangle& region, const cv::Point2d& placed) -> std::optional<Ground> {
    const std::vector<cv::Point2d> corners = choose(region);
    const auto all = static_cast<double>(corners.size());
    Agreement best = agreeOn(follow(corners, {}));
    if (best.ground.size() < kClearShare * all && cv::norm(placed) > kSurelyFollowed) {
        Agreement other = agreeOn(follow(corners, -placed));
        if (other.ground.size() > best.ground.size()) best = std::move(other);
    }
    if (best.ground.size() < std::max<double>(kFewestCorners, kLeastShare * all)) {
        return std::nullopt;
    }
    const cv::Matx33d toPrevious =
        Consensus(best.toPrevious, best.ground, ImageRegistrar::SIMILARITY).getTransform();
    Ground result{{}, best.ground.size() / all};
    result.toPrevious.setRealValues(toPrevious.val, 3, 3, Homography::ROW_MAJOR);
    return result;
}

}  // namespace quarnel::vision::stabilization
