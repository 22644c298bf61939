#include "core/src/vision/objects/rigid/GroundMotion.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <iterator>
#include <list>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "core/src/image/PlaneViews.h"
#include "quarnel/vision/FeatureTracker.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// The longer side of the smaller pictures, at most.
constexpr unsigned int kSide = 640;
/// The least side of the cells in half a picture, each of which gives its best corner.
constexpr int kCell = 20;
/// How many of them lie along its longer side, at most.
constexpr int kMostCells = 13;
/// In grey levels a pixel of half a picture: what text has, unlike noise and dull ground.
constexpr double kTextSlope = 9;
/// In pixels of half a picture: what would have changed more if it had moved so far stands still.
constexpr double kTextMotion = 0.2;
/// In pixels of half a picture: the side of the cells around text that show the ground below it.
constexpr int kTextCell = 7;
/// The share of the corners beside text that stand still if the camera does.
constexpr double kMostStill = 0.7;
constexpr unsigned int kWindow = 15;
constexpr unsigned int kLevels = 4;
constexpr unsigned int kIterations = 20;
constexpr double kLeastStep = 0.02;
/// In grey levels: what changes so much has not been found.
constexpr double kMostResidue = 30;
/// In pixels: what moves so differently is not the ground.
constexpr double kAgreement = 0.5;
/// The same for ground in strongly compressed video.
constexpr double kMostUneven = 1;
/// The same for a first guess.
constexpr double kReach = 3;
/// In pixels, between two points that tell a turn.
constexpr double kLeastDistance = 20;
/// The points that tell a motion beyond chance, and their least share.
constexpr std::size_t kLeastPoints = 6;
constexpr double kLeastShare = 0.3;
/// Nearly all points of the ground are no farther from its motion than so many times the usual.
constexpr double kUneven = 3;
constexpr int kLastSteps = 3;
/// The points that tell it even if they agree only roughly.
constexpr std::size_t kManyPoints = 30;
// In pixels: what moves less while the ground below it moves more is burned into the video.
constexpr double kStill = 0.1;
constexpr double kLeastMotion = 0.3;
/// How many points must tell that the ground moves, for each that stands still.
constexpr double kMoving = 0.5;

void shrink(const Image& frame, int shrinkage, Image& picture) {
    picture.setColorSpace(Image::GREYSCALE);
    picture.setSize(Size(std::max(1U, frame.getWidth() / shrinkage),
                         std::max(1U, frame.getHeight() / shrinkage)));
    cv::Mat pixels = planes::view(picture);
    cv::resize(planes::view(frame), pixels, pixels.size(), 0, 0, cv::INTER_AREA);
}

cv::Mat halved(const cv::Mat& picture) {
    cv::Mat half;
    cv::resize(picture, half, {}, 0.5, 0.5, cv::INTER_AREA);
    return half;
}

/// Marks the sharp corners that stand still, and what is right next to them.
cv::Mat findText(const cv::Mat& before, const cv::Mat& now) {
    cv::Mat change, slopes, text;
    cv::subtract(now, before, change, cv::noArray(), CV_32F);
    cv::blur(change.mul(change), change, {3, 3});
    // Four times the squared slope across the direction in which there is least of it, where the
    // grey levels go from 0 to 1.
    cv::cornerMinEigenVal(before, slopes, 3);
    slopes *= 255 * 255;
    cv::bitwise_and(slopes > 4 * kTextSlope * kTextSlope,
                    change < slopes * (kTextMotion * kTextMotion / 4), text);
    cv::dilate(text, text, cv::Mat(), {-1, -1}, 2);
    return text;
}

/// Paints over `text` what is around it.
void paintOver(cv::Mat picture, const cv::Mat& half, const cv::Mat& text) {
    const cv::Size cells((half.cols - 1) / kTextCell + 1, (half.rows - 1) / kTextCell + 1);
    const auto sumsAround = [&](const cv::Mat& values) {
        cv::Mat sums;
        values.convertTo(sums, CV_32F);
        cv::resize(sums, sums, cells, 0, 0, cv::INTER_AREA);
        cv::boxFilter(sums, sums, -1, {3, 3});
        return sums;
    };
    cv::Mat ground = half.clone();
    ground.setTo(0, text);
    cv::divide(sumsAround(ground), sumsAround(text == 0), ground, 255, CV_8U);
    cv::Mat mask;
    cv::resize(ground, ground, picture.size(), 0, 0, cv::INTER_LINEAR);
    cv::resize(text, mask, picture.size(), 0, 0, cv::INTER_NEAREST);
    ground.copyTo(picture, mask);
}

/// Spread over the picture, however dull the ground is in a part of it, but beside the `text`.
std::list<Feature> cornersOf(const Image& picture, const cv::Mat& text) {
    const cv::Mat half = halved(planes::view(picture));
    cv::Mat strengths;
    cv::cornerMinEigenVal(half, strengths, 3);
    if (!text.empty()) strengths.setTo(0, text);
    const int cell = std::max(kCell, std::max(half.cols, half.rows) / kMostCells);
    std::list<Feature> corners;
    for (int y = 0; y + cell <= half.rows; y += cell) {
        for (int x = 0; x + cell <= half.cols; x += cell) {
            double strength = 0;
            cv::Point place;
            cv::minMaxLoc(strengths(cv::Rect(x, y, cell, cell)), nullptr, &strength, nullptr,
                          &place);
            if (strength <= 0) continue;
            corners.emplace_back(2 * (x + place.x) + 0.5, 2 * (y + place.y) + 0.5,
                                 Size(kWindow, kWindow));
        }
    }
    return corners;
}

struct Flow {
    Eigen::Vector2d place;  ///< From the middle, where it ends.
    Eigen::Vector2d motion;
};

/// How the motion at `place` depends on the shift, the growth and the turn.
Eigen::Matrix<double, 2, 4> jacobianAt(const Eigen::Vector2d& place) {
    Eigen::Matrix<double, 2, 4> jacobian;
    jacobian << 1, 0, place.x(), -place.y(), 0, 1, place.y(), place.x();
    return jacobian;
}

/// The motion that two points tell.
Eigen::Vector4d motionOf(const Flow& first, const Flow& second) {
    Eigen::Matrix4d jacobian;
    jacobian << jacobianAt(first.place), jacobianAt(second.place);
    Eigen::Vector4d motions;
    motions << first.motion, second.motion;
    return jacobian.partialPivLu().solve(motions);
}

double errorOf(const std::vector<Flow>& flows, const Eigen::Vector4d& motion) {
    double sum = 0;
    for (const Flow& flow : flows) {
        const double error = (flow.motion - jacobianAt(flow.place) * motion).squaredNorm();
        sum += std::min(error, kReach * kReach);
    }
    return sum;
}

/// What most points agree on, roughly, as pairs of distant ones tell it.
Eigen::Vector4d guess(const std::vector<Flow>& flows) {
    Eigen::Vector4d best = Eigen::Vector4d::Zero();
    double least = errorOf(flows, best);
    for (const std::size_t apart : {flows.size() / 2, flows.size() / 3}) {
        for (std::size_t i = 0; i < flows.size(); ++i) {
            const Flow& other = flows[(i + apart) % flows.size()];
            if ((flows[i].place - other.place).norm() < kLeastDistance) continue;
            const Eigen::Vector4d motion = motionOf(flows[i], other);
            const double error = errorOf(flows, motion);
            if (error >= least) continue;
            least = error;
            best = motion;
        }
    }
    return best;
}

double distance(const Flow& flow, const Eigen::Vector4d& motion) {
    return (flow.motion - jacobianAt(flow.place) * motion).norm();
}

/// Fits `motion` to the points that are no farther from it than `reach`, and returns their number.
std::size_t refine(const std::vector<Flow>& flows, double reach, Eigen::Vector4d& motion) {
    std::size_t agreeing = 0;
    Eigen::Matrix4d hessian = Eigen::Matrix4d::Identity() * 1e-9;
    Eigen::Vector4d gradient = Eigen::Vector4d::Zero();
    for (const Flow& flow : flows) {
        if (distance(flow, motion) > reach) continue;
        ++agreeing;
        const auto jacobian = jacobianAt(flow.place);
        hessian += jacobian.transpose() * jacobian;
        gradient += jacobian.transpose() * (flow.motion - jacobian * motion);
    }
    motion += hessian.ldlt().solve(gradient);
    return agreeing;
}

/// How far the points usually are from `motion`.
double unevenness(const std::vector<Flow>& flows, const Eigen::Vector4d& motion) {
    std::vector<double> distances;
    for (const Flow& flow : flows) distances.push_back(distance(flow, motion));
    const auto middle = distances.begin() + distances.size() / 2;
    std::ranges::nth_element(distances, middle);
    return *middle;
}

/// Leaves out more and more of what moves by itself, as long as enough points agree: in strongly
/// compressed video, the ground moves unevenly. No motion if few points tell it.
Eigen::Vector4d fit(const std::vector<Flow>& flows) {
    if (flows.size() < kLeastPoints) return Eigen::Vector4d::Zero();
    const double fewest = std::max<double>(kLeastPoints, kLeastShare * flows.size());
    Eigen::Vector4d motion = guess(flows);
    std::size_t agreed = 0;
    for (double reach = kReach; reach >= kAgreement; reach -= kAgreement) {
        Eigen::Vector4d better = motion;
        const std::size_t agreeing = refine(flows, reach, better);
        if (agreeing < fewest) return agreed >= kManyPoints ? motion : Eigen::Vector4d::Zero();
        motion = better;
        agreed = agreeing;
    }
    // Slow traffic nearly agrees, and would draw the ground along a little in each frame.
    for (int i = 0; i < kLastSteps; ++i) {
        refine(flows, std::min(kAgreement, kUneven * unevenness(flows, motion)), motion);
    }
    return motion;
}

/// Leaves out the text that is burned into the video, unless it is rather the camera that stands
/// still, and traffic that moves.
std::vector<Flow> withoutText(const std::vector<Flow>& flows) {
    const auto isStill = [](const Flow& flow) { return flow.motion.norm() < kStill; };
    std::vector<Flow> moving;
    std::ranges::remove_copy_if(flows, std::back_inserter(moving), isStill);
    const Eigen::Vector4d motion = fit(moving);
    const auto isText = [&](const Flow& flow) {
        return isStill(flow) && (jacobianAt(flow.place) * motion).norm() > kLeastMotion;
    };
    const auto agreeing = std::ranges::count_if(moving, [&](const Flow& flow) {
        return (flow.motion - jacobianAt(flow.place) * motion).norm() < kAgreement;
    });
    if (agreeing < kMoving * std::ranges::count_if(flows, isText)) return flows;
    std::vector<Flow> ground;
    std::ranges::remove_copy_if(flows, std::back_inserter(ground), isText);
    return ground;
}

/// What the corners of `before` show, where the text is left out.
std::vector<Flow> follow(const Image& before, const Image& now, const cv::Mat& text = {}) {
    // From the middle, which features count from the middle of the first pixel.
    const Eigen::Vector2d origin((now.getWidth() - 1) / 2.0, (now.getHeight() - 1) / 2.0);
    const std::list<Feature> corners = cornersOf(before, text);
    std::list<Feature> found = corners;
    FeatureTracker tracker;
    std::vector<Flow> flows;
    if (tracker.initialize(before, kIterations, kLeastStep, kMostResidue, kLevels) &&
        tracker.update(now) && tracker.track(found)) {
        for (auto corner = corners.begin(); const Feature& end : found) {
            const Eigen::Vector2d from(corner->getU(), corner->getV());
            const Eigen::Vector2d to(end.getU(), end.getV());
            ++corner;
            if (end.isTracked()) flows.push_back({to - origin, to - from});
        }
    }
    return withoutText(flows);
}

/// Whether the picture clearly moves, and in one way.
bool isMoving(const std::vector<Flow>& flows) {
    const Eigen::Vector4d motion = fit(flows);
    const auto moving = std::ranges::count_if(flows, [&](const Flow& flow) {
        const Eigen::Vector2d expected = jacobianAt(flow.place) * motion;
        return expected.norm() > kLeastMotion && (flow.motion - expected).norm() < kMostUneven;
    });
    return moving > kLeastShare * flows.size();
}

/// Whether most corners beside the `text`, which half a picture shows, stand still, too: then it is
/// the camera that does.
bool isStillBeside(const cv::Mat& text, const std::vector<Flow>& flows) {
    const cv::Rect picture({}, text.size());
    std::size_t beside = 0, still = 0;
    for (const Flow& flow : flows) {
        const cv::Point place(static_cast<int>(text.cols + flow.place.x()) / 2,
                              static_cast<int>(text.rows + flow.place.y()) / 2);
        if (!picture.contains(place) || text.at<unsigned char>(place) != 0) continue;
        ++beside;
        if (flow.motion.norm() < kStill) ++still;
    }
    return still > kMostStill * beside;
}

/// Text that is burned into the video outshines dull ground, and does not move with it. Tells
/// nothing if it is rather the camera that stands still.
std::vector<Flow> followBelowText(Image& before, Image& now, const std::vector<Flow>& flows) {
    const cv::Mat halfBefore = halved(planes::view(before));
    const cv::Mat halfNow = halved(planes::view(now));
    const cv::Mat text = findText(halfBefore, halfNow);
    if (cv::countNonZero(text) == 0 || isStillBeside(text, flows)) return {};
    paintOver(planes::view(before), halfBefore, text);
    paintOver(planes::view(now), halfNow, text);
    return follow(before, now, text);
}

/// What smaller pictures tell of the ground.
struct Flows {
    int shrinkage;
    Vector middle;
    std::vector<Flow> flows;
};

Flows flowsBetween(const Image& before, const Image& now) {
    const int shrinkage = 1 + (std::max(now.getWidth(), now.getHeight()) - 1) / kSide;
    Image first, second;
    shrink(before, shrinkage, first);
    shrink(now, shrinkage, second);
    const Vector middle(second.getWidth() / 2.0, second.getHeight() / 2.0);
    if (std::min(second.getWidth(), second.getHeight()) < 2 * kCell) return {shrinkage, middle, {}};
    std::vector<Flow> flows = follow(first, second);
    // What stands still may be the camera, or text over dull ground.
    if (!isMoving(flows)) {
        std::vector<Flow> ground = followBelowText(first, second, flows);
        if (isMoving(ground)) flows = std::move(ground);
    }
    return {shrinkage, middle, std::move(flows)};
}

/// Beyond a shift, a growth and a turn, a slanting view is stretched, sheared and narrowed to one
/// side. `place` is in units of `side`, which keeps all columns alike.
Eigen::Matrix<double, 2, 8> slantJacobianAt(const Eigen::Vector2d& place, double side) {
    const double x = place.x() / side, y = place.y() / side;
    Eigen::Matrix<double, 2, 8> jacobian;
    jacobian << 1, 0, x, -y, x, y, x * x, x * y, 0, 1, y, x, -y, x, x * y, y * y;
    return jacobian;
}

using Slant = Eigen::Vector<double, 8>;

/// Starts from what a similarity makes of the motion. Few points tell no slant.
Slant fitSlant(const std::vector<Flow>& flows, const Eigen::Vector4d& motion, double side) {
    constexpr double kSlantReach = 6;  // pixels
    constexpr double kUsualSlant = 5;  // pixels
    constexpr std::size_t kFewest = 30;
    constexpr double kClearlyMore = 1.2;
    Slant slant = Slant::Zero();
    slant.head<4>() << motion[0], motion[1], motion[2] * side, motion[3] * side;
    if (flows.size() < kFewest) return slant;
    const Slant similar = slant;
    for (double reach = kSlantReach; reach >= kAgreement; reach /= 1.5) {
        std::size_t agreeing = 0;
        Eigen::Matrix<double, 8, 8> hessian = Eigen::Matrix<double, 8, 8>::Identity() * 1e-9;
        hessian.diagonal().tail<4>().array() += kAgreement * kAgreement / kUsualSlant / kUsualSlant;
        Slant gradient = Slant::Zero();
        for (const Flow& flow : flows) {
            const auto jacobian = slantJacobianAt(flow.place, side);
            const Eigen::Vector2d error = flow.motion - jacobian * slant;
            if (error.norm() > reach) continue;
            ++agreeing;
            hessian += jacobian.transpose() * jacobian;
            gradient += jacobian.transpose() * error;
        }
        if (agreeing < std::max<double>(kFewest, flows.size() / 2.0)) return similar;
        slant += hessian.ldlt().solve(gradient);
    }
    const auto countAgreeing = [&](const Slant& motion) {
        return std::ranges::count_if(flows, [&](const Flow& flow) {
            return (flow.motion - slantJacobianAt(flow.place, side) * motion).norm() <= kAgreement;
        });
    };
    // People who walk there bend it, too, where the ground needs none.
    return countAgreeing(slant) > kClearlyMore * countAgreeing(similar) ? slant : similar;
}

}  // namespace

cv::Matx33d toPictureBefore(const Image& before, const Image& now) {
    const auto [shrinkage, middle, flows] = flowsBetween(before, now);
    const double side = std::max({1.0, middle.getX(), middle.getY()});
    const Slant slant = fitSlant(flows, fit(flows), side);
    const double x = middle.getX() * shrinkage - 0.5, y = middle.getY() * shrinkage - 0.5;
    const double unit = side * shrinkage;
    const cv::Matx33d toMiddle(1 / unit, 0, -x / unit, 0, 1 / unit, -y / unit, 0, 0, 1);
    const Slant part = slant / side;
    const cv::Matx33d back(1 - part[2] - part[4], part[3] - part[5], -part[0],   //
                           -part[3] - part[5], 1 - part[2] + part[4], -part[1],  //
                           part[6], part[7], 1);
    const cv::Matx33d result = toMiddle.inv() * back * toMiddle;
    return result * (1 / result(2, 2));
}

Similarity groundMotion(const Image& before, const Image& now) {
    const auto [shrinkage, middle, flows] = flowsBetween(before, now);
    const Eigen::Vector4d motion = fit(flows);
    const Vector there = middle * shrinkage;
    const Similarity back({}, std::atan2(-motion[3], 1 - motion[2]),
                          std::hypot(motion[3], 1 - motion[2]));
    return back.taking(there, there - Vector(motion[0], motion[1]) * shrinkage).inverse();
}

}  // namespace quarnel::vision
