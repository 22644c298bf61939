#include "core/src/vision/stabilization/GroundFlow.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <random>

#include "core/src/image/PlaneViews.h"
#include "core/src/vision/stabilization/ShiftFinder.h"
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
/// In levels of the evened picture, of which a standard deviation is `kDeviation`.
constexpr double kMostResidue = 40;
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
/// Of one motion, most corners tell the same to so many pixels.
constexpr double kSameMotion = 0.25;
constexpr double kMostTurn = 0.3;
constexpr double kMostZoom = 0.15;
/// Of two motions that as many corners agree with, the camera's is more likely the smaller.
constexpr double kCalmBonus = 0.1;
constexpr std::size_t kFewestCorners = 8;
constexpr double kLeastShare = 0.15;
/// Corners in so many of the cells leave no doubt that what they agree on is the ground.
constexpr double kClearCells = 0.6;
/// What many corners agree on is questioned in one frame of so many all the same, since a slow
/// crowd carries the corners of the ground around it along. Where it was wrong, each frame is.
constexpr int kFramesUnquestioned = 4;
/// Ground that covers so much of the picture is known by it, even without corners.
constexpr double kClearArea = 0.3;
/// Corners may agree on the motion of a crowd. Ground that covers so much tells better, unless so
/// few corners are found again that the scene may be another.
constexpr double kTellingArea = 0.05;
constexpr double kFoundShare = 0.3;
/// Fewer corners than this share of all tell less exactly than the whole picture how it moved.
constexpr double kExactShare = 0.6;
constexpr std::size_t kMostRivals = 5;
constexpr double kFewestForRival = 4;
/// Where no more agree, the camera may have moved farther than corners are surely followed from
/// rest, in pixels.
constexpr double kClearShare = 0.5;
constexpr double kSurelyFollowed = 8;
/// Coarser levels would show little of the ground between things that move.
constexpr int kPlacingLevel = 1;
constexpr std::size_t kShifts = 4;
/// Where so many of the corners tell the same, as in a sharp picture that is half sky, the camera
/// moved otherwise only if that suits so many times as much of the picture.
constexpr double kCommonShare = 0.5;
constexpr double kLeadOverCorners = 1.3;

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

cv::Matx33d translation(const cv::Point2d& way) {
    return {1, 0, way.x, 0, 1, way.y, 0, 0, 1};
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

double medianError(const cv::Matx33d& transform, const std::vector<Pair>& pairs) {
    std::vector<double> errors;
    for (const Pair& pair : pairs) errors.push_back(errorOf(transform, pair));
    const auto middle = errors.begin() + std::ssize(errors) / 2;
    std::ranges::nth_element(errors, middle);
    return *middle;
}

}  // namespace

void GroundFlow::push(const Image& working) {
    std::swap(_previous, _current);
    _current.reset(static_cast<int>(working.getWidth()), static_cast<int>(working.getHeight()),
                   kLevels);
    // Interpolated between its pixels, a sharp picture seems to move up to a fifth too far in small
    // steps. A softer one than this would merge people who stand close together.
    const cv::Mat picture = planes::view(working);
    cv::GaussianBlur(picture, _soft, {3, 3}, 1.2);
    _overlays.push(picture);
    _visible = findVisible();
    cv::Mat hidden;
    if (!_visible.empty()) {
        cv::resize(_visible < 128, hidden, _soft.size(), 0, 0, cv::INTER_NEAREST);
        paintOver(_soft, hidden);
    }
    cv::Mat even = tic_ipp::mat(_current[0]);
    evenOut(_soft, even);
    if (!hidden.empty()) even.setTo(128, hidden);
    _memory.push(picture, _visible);
    for (int level = 1; level < kLevels; ++level) tic_reduce(_current[level - 1], _current[level]);
}

cv::Mat GroundFlow::findVisible() const {
    const cv::Mat& overlays = _overlays.getOverlays();
    if (overlays.empty()) return _mask;
    cv::Mat visible = ~overlays;
    if (_mask.size() == visible.size()) cv::min(visible, _mask, visible);
    return visible;
}

void GroundFlow::paintOver(cv::Mat& picture, const cv::Mat& hidden) {
    picture.setTo(0, hidden);
    cv::boxFilter(picture, _means, CV_32F, {kPatch, kPatch});
    cv::boxFilter(~hidden, _squares, CV_32F, {kPatch, kPatch});
    cv::Mat paint;
    cv::Mat(255 * _means / cv::max(_squares, 1)).convertTo(paint, CV_8U);
    paint.copyTo(picture, hidden);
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

/// As `cv::cornerMinEigenVal` does, which would take a fifth of the whole time of a frame.
void GroundFlow::findCorners(const cv::Mat& picture) {
    constexpr float kSlopeScale = 1 / (4 * 3 * 255.F);  // To a share of white, over three pixels.
    cv::spatialGradient(picture, _across, _down);
    _response.create(picture.size());
    _response.setTo(0);
    std::vector<cv::Vec3f> sums(picture.cols);
    for (int y = 1; y + 1 < picture.rows; ++y) {
        for (int x = 0; x < picture.cols; ++x) {
            cv::Vec3f sum;
            for (const int row : {y - 1, y, y + 1}) {
                const float across = _across(row, x);
                const float down = _down(row, x);
                sum += cv::Vec3f(across * across, across * down, down * down);
            }
            sums[x] = sum;
        }
        for (int x = 1; x + 1 < picture.cols; ++x) {
            const cv::Vec3f sum = sums[x - 1] + sums[x] + sums[x + 1];
            const float mean = (sum[0] + sum[2]) / 2;
            const float spread = (sum[0] - sum[2]) / 2;
            _response(y, x) =
                kSlopeScale * kSlopeScale * (mean - std::sqrt(spread * spread + sum[1] * sum[1]));
        }
    }
}

auto GroundFlow::choose(const Rectangle& surroundings) -> std::vector<Corner> {
    const cv::Mat half = tic_ipp::mat(_previous[1]);
    findCorners(half);
    if (_visible.size() == half.size()) _response.setTo(0, _visible < 128);
    const cv::Rect whole({}, tic_ipp::mat(_previous[0]).size());
    const cv::Rect area = halve(planes::toRect(surroundings) & whole);
    const cv::Size cells(half.cols / kCell + 1, half.rows / kCell + 1);
    if (_strangeness.size() != cells) _strangeness = cv::Mat::zeros(cells, CV_32F);

    std::vector<Corner> corners;
    for (int y = 0; y < cells.height; ++y) {
        for (int x = 0; x < cells.width; ++x) {
            const cv::Rect cell = cv::Rect(x * kCell, y * kCell, kCell, kCell) & area;
            if (cell.empty()) continue;
            const cv::Point peak = findPeak(_response, cell);
            if (_response(peak) < kLeastResponse) continue;
            corners.push_back(
                {{cv::Point2d(2 * peak), {}}, {x, y}, 1 - 0.9 * _strangeness.at<float>(y, x)});
        }
    }
    return corners;
}

auto GroundFlow::follow(const std::vector<Corner>& corners, const cv::Point2d& offset,
                        int topLevel) const -> std::vector<Corner> {
    std::vector<tic_ipp_point_32f> starts, guesses, ends;
    for (const Corner& corner : corners) {
        const cv::Point2f start = corner.places.reference;
        const cv::Point2f guess = corner.places.reference + offset;
        starts.push_back({start.x, start.y});
        guesses.push_back({guess.x, guess.y});
    }
    tic_ipp::point_search search{kPatch, topLevel, kIterations, kLeastStep};
    const auto there = tic_ipp::follow_points(_previous, _current, search, starts, guesses);
    for (const tic_ipp::found_point& point : there) ends.push_back(point.position);
    search.top_level = 0;  // A corner that was followed rightly starts its way back at the goal.
    const auto back = tic_ipp::follow_points(_current, _previous, search, ends, starts);

    std::vector<Corner> found;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const double wayBack =
            std::hypot(back[i].position.x - starts[i].x, back[i].position.y - starts[i].y);
        if (there[i].is_found && there[i].error < kMostResidue && back[i].is_found &&
            wayBack <= kLongestWayBack) {
            found.push_back(corners[i]);
            found.back().places.current = {ends[i].x, ends[i].y};
        }
    }
    return found;
}

auto GroundFlow::agreeOn(std::vector<Corner> corners) const -> Agreement {
    const cv::Point2d middle(_previous.level_width(0) / 2.0, _previous.level_height(0) / 2.0);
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
    double everyone = 0;
    for (const Corner& corner : corners) everyone += corner.trust;
    for (int trial = 0; most < kClearMajority * everyone && trial < kTrials; ++trial) {
        const Pair& first = any();
        const auto motion = motionOf(first, any());
        if (!motion) continue;
        if (const double sum = support(*motion); sum > most) {
            most = sum;
            best = *motion;
        }
    }
    return {std::move(corners), best, most};
}

auto GroundFlow::find(const Rectangle& region, const Rectangle& surroundings)
    -> std::optional<Ground> {
    const std::vector<Corner> chosen = choose(surroundings);
    const auto all = static_cast<double>(chosen.size());
    Agreement agreement = agreeOn(follow(chosen, {}, kLevels - 1));
    std::vector<cv::Point2d> shifts;
    const auto findPictureShifts = [&] {
        if (shifts.empty()) {
            shifts = findShifts(tic_ipp::mat(_previous[0]), tic_ipp::mat(_current[0]), kShifts);
        }
        return !shifts.empty();
    };
    if (agreement.support < kClearShare * all && findPictureShifts() &&
        cv::norm(shifts.front()) > kSurelyFollowed) {
        Agreement other = agreeOn(follow(chosen, shifts.front(), kPlacingLevel));
        if (other.support > agreement.support) agreement = std::move(other);
    }

    const std::vector<Corner>& corners = agreement.corners;
    const auto countNear = [&](const cv::Matx33d& motion, double tolerance) {
        return std::ranges::count_if(corners, [&](const Corner& corner) {
            return errorOf(motion, corner.places) <= tolerance;
        });
    };
    const cv::Matx33d& start = agreement.toPrevious;
    const std::vector<Pair> near = groundNear(start, corners, region, kTolerance);
    cv::Matx33d best = near.size() < kFewestCorners
                           ? start
                           : Consensus(start, near, ImageRegistrar::SIMILARITY).getTransform();
    const auto isSupported = [&](const cv::Matx33d& motion) {
        return countNear(motion, kTolerance) >= std::max<double>(kFewestCorners, kLeastShare * all);
    };
    const cv::Rect area = planes::toRect(surroundings);
    bool isSure = false;
    std::vector<Pair> ground = near;
    const bool isAgreed =
        countNear(best, kSameMotion) * (4.0 * kCell * kCell) >= kClearCells * area.area();
    if (isAgreed && _unquestioned > 0) {
        --_unquestioned;
        _memory.follow(best);
    } else {
        std::vector<cv::Matx33d> rivals = findRivals(best, corners);
        const cv::Point2d middle = (area.tl() + area.br()) / 2;
        // Among small things that move, no corner follows the ground.
        if (!isAgreed && findPictureShifts()) {
            for (const cv::Point2d& shift : shifts) {
                rivals.push_back(translation(middle - shift - map(best, middle)) * best);
            }
        }
        const bool isCommon = countNear(best, kSameMotion) >= kCommonShare * all;
        const auto choice = _memory.choose(rivals, area, isCommon ? kLeadOverCorners : 1);
        isSure = choice.isClear || choice.share >= kClearArea ||
                 (choice.share >= kTellingArea && corners.size() >= kFoundShare * all);
        if (isSure || (!isAgreed && isSupported(choice.toPrevious))) {
            const double change = cv::norm(map(choice.toPrevious, middle) - map(best, middle));
            if (isAgreed && choice.share >= kClearArea && change < kSameMotion) {
                _unquestioned = kFramesUnquestioned - 1;
            }
            if (!choice.isFirst) {
                best = choice.toPrevious;
                ground = groundOf(best, corners);
                if (ground.size() >= kFewestCorners + kExactShare * corners.size()) {
                    best = Consensus(best, ground, ImageRegistrar::SIMILARITY).getTransform();
                }
            }
        } else {
            _memory.forget();  // It has lost its way, and the corners tell more.
        }
    }
    if (!isSure && !isSupported(best)) {
        _overlays.forget();
        return std::nullopt;
    }
    if (ground.size() >= kFewestCorners) learn(best, corners, ground);
    _overlays.learn(best);
    Ground result{{}, countNear(best, kTolerance) / all};
    result.toPrevious.setRealValues(best.val, 3, 3, Homography::ROW_MAJOR);
    return result;
}

/// The memory tells a motion less exactly than corners do, so these may miss it by more than each
/// other.
std::vector<Pair> GroundFlow::groundOf(const cv::Matx33d& transform,
                                       const std::vector<Corner>& corners) const {
    std::vector<Pair> ground;
    for (const Corner& corner : corners) {
        if (errorOf(transform, corner.places) <= 2 * kSameMotion &&
            _memory.isGround(corner.places.current)) {
            ground.push_back(corner.places);
        }
    }
    return ground;
}

/// What moves slowly, such as a crowd, agrees with the ground within the tolerance, and the motion
/// that suits both lies between theirs. Gives `transform`, and others that differ from it by a
/// shift.
std::vector<cv::Matx33d> GroundFlow::findRivals(const cv::Matx33d& transform,
                                                const std::vector<Corner>& corners) const {
    std::vector<cv::Point2d> misses;
    for (const Corner& corner : corners) {
        misses.push_back(corner.places.reference - map(transform, corner.places.current));
    }
    std::vector<double> supports;
    for (const cv::Point2d& place : misses) {
        double sum = 0;
        for (const cv::Point2d& miss : misses) {
            const cv::Point2d way = (miss - place) / kSameMotion;
            sum += std::max(0.0, 1 - way.dot(way));
        }
        supports.push_back(sum);
    }
    std::vector<cv::Matx33d> rivals{transform};
    while (rivals.size() < kMostRivals && !supports.empty()) {
        const auto most = std::ranges::max_element(supports);
        if (*most < kFewestForRival) break;
        const cv::Point2d miss = misses[most - supports.begin()];
        rivals.push_back(translation(miss) * transform);
        for (std::size_t i = 0; i < misses.size(); ++i) {
            if (cv::norm(misses[i] - miss) < 2 * kSameMotion) supports[i] = 0;
        }
    }
    return rivals;
}

std::vector<Pair> GroundFlow::groundNear(const cv::Matx33d& transform,
                                         const std::vector<Corner>& corners,
                                         const Rectangle& region, double tolerance) const {
    std::vector<Pair> all, trusted;
    for (const Corner& corner : corners) {
        if (errorOf(transform, corner.places) > tolerance) continue;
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
