#include "core/src/vision/stabilization/GroundFlow.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <random>

#include "core/src/image/PlaneViews.h"
#include "quarnel/vision/ImageRegistrar.h"

namespace quarnel::vision::stabilization {
namespace {

/// One corner is followed in each cell of so many pixels a side.
constexpr int kCell = 10;
/// The side of the patch around a corner.
constexpr int kPatch = 15;
constexpr int kLevels = 4;
constexpr int kIterations = 10;
constexpr double kLeastStep = 0.01;
/// In levels of the evened picture, of which a standard deviation is `kDeviation`.
constexpr double kMostResidue = 40;
constexpr double kDeviation = 40;
/// In grey levels: what is calmer than this is left calm.
constexpr double kNoise = 4;
constexpr double kLeastResponse = 1e-3;
/// How far a corner that is followed there and back may end from where it was.
constexpr double kLongestWayBack = 0.3;

constexpr int kTrials = 200;
constexpr double kShortestBase = 20;
/// Corners agree with a motion that misses them by no more pixels.
constexpr double kTolerance = 1;
constexpr double kMostTurn = 0.3;
constexpr double kMostZoom = 0.15;
/// Of two motions that as many corners agree with, the camera's is more likely the smaller.
constexpr double kCalmBonus = 0.1;
constexpr std::size_t kFewestCorners = 8;
constexpr double kLeastShare = 0.15;

/// A picture in which neither brightness nor contrast differs from place to place.
cv::Mat evenOut(const cv::Mat& grey) {
    cv::Mat values, mean, square, deviation, even;
    grey.convertTo(values, CV_32F);
    cv::boxFilter(values, mean, CV_32F, {kPatch, kPatch});
    cv::sqrBoxFilter(values, square, CV_32F, {kPatch, kPatch});
    cv::sqrt(cv::max(square - mean.mul(mean), 0), deviation);
    cv::Mat((values - mean) / (deviation + kNoise)).convertTo(even, CV_8U, kDeviation, 128);
    return even;
}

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

double medianError(const cv::Matx33d& transform, const std::vector<Pair>& pairs) {
    std::vector<double> errors;
    for (const Pair& pair : pairs) errors.push_back(errorOf(transform, pair));
    const auto middle = errors.begin() + std::ssize(errors) / 2;
    std::ranges::nth_element(errors, middle);
    return *middle;
}

}  // namespace

bool GroundFlow::push(const Image& working) {
    cv::swap(_previous, _current);
    _current = evenOut(planes::view(working));
    Image even;
    if (!even.assignReference(_current.data, working.getSize(), Image::GREYSCALE,
                              Image::TOP_LEFT)) {
        return false;
    }
    return (_previous.size() == _current.size() && _tracker.update(even)) ||
           _tracker.initialize(even, kIterations, kLeastStep, kMostResidue, kLevels);
}

bool GroundFlow::setMask(const Mask& mask) {
    _mask.release();
    if (!planes::isEmpty(mask.getSize())) planes::view(mask.getImage()).copyTo(_mask);
    return true;
}

auto GroundFlow::choose(const Rectangle& surroundings) -> std::vector<Corner> {
    cv::Mat response;
    cv::cornerMinEigenVal(_previous, response, 5);
    if (_mask.size() == response.size()) response.setTo(0, _mask < 128);
    const cv::Rect area = planes::toRect(surroundings) & cv::Rect({}, response.size());
    const cv::Size cells(response.cols / kCell + 1, response.rows / kCell + 1);
    if (_strangeness.size() != cells) _strangeness = cv::Mat::zeros(cells, CV_32F);

    std::vector<Corner> corners;
    for (int y = 0; y < cells.height; ++y) {
        for (int x = 0; x < cells.width; ++x) {
            const cv::Rect cell = cv::Rect(x * kCell, y * kCell, kCell, kCell) & area;
            if (cell.empty()) continue;
            double strength = 0;
            cv::Point place;
            cv::minMaxLoc(response(cell), nullptr, &strength, nullptr, &place);
            if (strength < kLeastResponse) continue;
            corners.push_back({{cv::Point2d(place + cell.tl()), {}},
                               {x, y},
                               1 - 0.9 * _strangeness.at<float>(y, x)});
        }
    }
    return corners;
}

void GroundFlow::follow(std::vector<Corner>& corners, const Point<double>& offset) {
    std::list<Feature> features;
    for (const Corner& corner : corners) {
        features.emplace_back(corner.places.reference.x, corner.places.reference.y,
                              Size(kPatch, kPatch));
    }
    std::list<double> waysBack;
    if (!_tracker.track(features, waysBack, offset)) waysBack.assign(corners.size(), -1);

    auto feature = features.begin();
    auto wayBack = waysBack.begin();
    std::erase_if(corners, [&](Corner& corner) {
        corner.places.current = {feature->getU(), feature->getV()};
        const bool isFound = feature->isTracked() && *wayBack >= 0 && *wayBack <= kLongestWayBack;
        ++feature;
        ++wayBack;
        return !isFound;
    });
}

std::optional<Homography> GroundFlow::find(const Rectangle& region, const Rectangle& surroundings,
                                           const Point<double>& offset) {
    std::vector<Corner> corners = choose(surroundings);
    const std::size_t fewest =
        std::max(kFewestCorners, static_cast<std::size_t>(kLeastShare * corners.size()));
    follow(corners, offset);
    if (corners.size() < fewest) return std::nullopt;

    const cv::Point2d middle(_previous.cols / 2.0, _previous.rows / 2.0);
    const auto support = [&](const cv::Matx33d& transform) {
        double sum = 0;
        for (const Corner& corner : corners) {
            const double error = errorOf(transform, corner.places) / kTolerance;
            sum += corner.trust * std::max(0.0, 1 - error * error);
        }
        const cv::Point2d way = map(transform, middle) - middle;
        return sum * (1 + kCalmBonus / (1 + way.dot(way)));
    };
    std::mt19937 random(1);
    const auto any = [&]() -> const Pair& { return corners[random() % corners.size()].places; };
    cv::Matx33d best = cv::Matx33d::eye();
    double most = support(best);
    for (int trial = 0; trial < kTrials; ++trial) {
        const Pair& first = any();
        const auto motion = motionOf(first, any());
        if (!motion) continue;
        if (const double sum = support(*motion); sum > most) {
            most = sum;
            best = *motion;
        }
    }

    const auto agree = std::ranges::count_if(
        corners, [&](const Corner& corner) { return errorOf(best, corner.places) <= kTolerance; });
    if (agree < static_cast<std::ptrdiff_t>(fewest)) return std::nullopt;
    const std::vector<Pair> ground = groundNear(best, corners, region);
    best = Consensus(best, ground, ImageRegistrar::SIMILARITY).getTransform();
    learn(best, corners, ground);
    Homography result;
    result.setRealValues(best.val, 3, 3, Homography::ROW_MAJOR);
    return result;
}

/// Without what often moves by itself and only happens to agree now, as burned-in text does with a
/// camera that rests for a moment. Where the region shows too little ground, all of it.
std::vector<Pair> GroundFlow::groundNear(const cv::Matx33d& transform,
                                         const std::vector<Corner>& corners,
                                         const Rectangle& region) const {
    std::vector<Pair> all, trusted;
    for (const Corner& corner : corners) {
        if (errorOf(transform, corner.places) > kTolerance) continue;
        all.push_back(corner.places);
        const cv::Point2d& place = corner.places.reference;
        if (corner.trust > 0.6 && region.contains(Point<double>(place.x, place.y))) {
            trusted.push_back(corner.places);
        }
    }
    return trusted.size() > std::max(kFewestCorners, all.size() / 4) ? trusted : all;
}

void GroundFlow::learn(const cv::Matx33d& transform, const std::vector<Corner>& corners,
                       const std::vector<Pair>& ground) {
    const double limit = std::clamp(3 * medianError(transform, ground), 0.1, kTolerance);
    for (const Corner& corner : corners) {
        float& strangeness = _strangeness.at<float>(corner.cell);
        const bool isStrange = errorOf(transform, corner.places) > limit;
        strangeness += isStrange ? 0.3F * (1 - strangeness) : -0.1F * strangeness;
    }
}

}  // namespace quarnel::vision::stabilization
