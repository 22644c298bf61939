#include "core/src/vision/objects/rigid/Look.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <optional>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision {
namespace {

using objects::Vector;

/// Larger objects are sampled more coarsely.
constexpr double kMostPixels = 1600;
/// A pixel's squared error matters up to this share of the contrast: more just says that it
/// differs.
constexpr double kTolerance = 0.5;
/// The error that a corner of the region starts with, as a share of the contrast, and for how many
/// frames it stands.
constexpr double kInitialDoubt = 4;
constexpr double kInitialFrames = 10;

/// Around a start, in pixels.
constexpr int kSearchRadius = 3;
constexpr int kMostSteps = 15;
// What may change in one frame: shares of the shorter side and of the size, and radians.
constexpr double kMostShift = 0.6;
constexpr double kMostGrowth = 0.03;
constexpr double kMostTurn = 0.3;

/// Bilinear; nothing outside the frame. Whole coordinates are the corners of pixels.
std::optional<double> greyAt(const Image& frame, const Vector& position) {
    const double x = position.getX() - 0.5;
    const double y = position.getY() - 0.5;
    if (!(x >= 0 && y >= 0 && x < frame.getWidth() - 1.0 && y < frame.getHeight() - 1.0)) {
        return std::nullopt;
    }
    const auto left = static_cast<unsigned int>(x);
    const auto top = static_cast<unsigned int>(y);
    const unsigned char* upper = planes::at(frame, left, top);
    const unsigned char* lower = upper + frame.getStride();
    const double u = x - left;
    const double v = y - top;
    return (upper[0] * (1 - u) + upper[1] * u) * (1 - v) + (lower[0] * (1 - u) + lower[1] * u) * v;
}

/// Maps points of the look into the frame.
class Placement {
public:
    explicit Placement(const Look::Pose& pose)
        : _centre(pose.centre),
          _cos(std::cos(pose.angle) * pose.scale),
          _sin(std::sin(pose.angle) * pose.scale) {}

    Vector operator()(double x, double y) const {
        return _centre + Vector(_cos * x - _sin * y, _sin * x + _cos * y);
    }

private:
    Vector _centre;
    double _cos;
    double _sin;
};

}  // namespace

Look::Look(const Image& frame, const Rectangle& region, const Vector& centre)
    : _reach(kMostShift * std::min(region.getWidth(), region.getHeight())), _pose{centre} {
    const double width = region.getWidth();
    const double height = region.getHeight();
    const double step = std::max(1.0, std::sqrt(width * height / kMostPixels));
    double sum = 0;
    double squares = 0;
    for (double y = (step - height) / 2; y < height / 2; y += step) {
        for (double x = (step - width) / 2; x < width / 2; x += step) {
            const auto grey = [&](double dx, double dy) {
                return greyAt(frame, centre + Vector(x + dx, y + dy));
            };
            const auto middle = grey(0, 0);
            const auto left = grey(-1, 0), right = grey(1, 0), up = grey(0, -1), down = grey(0, 1);
            if (!middle || !left || !right || !up || !down) continue;
            const double eccentricity =
                2 * (x * x / (width * width) + y * y / (height * height));  // 1 in the corners
            _pixels.push_back({x, y, *middle, (*right - *left) / 2, (*down - *up) / 2,
                               kInitialDoubt * eccentricity});
            sum += *middle;
            squares += *middle * *middle;
        }
    }
    if (_pixels.empty()) return;
    const double mean = sum / _pixels.size();
    _contrast = squares / _pixels.size() - mean * mean;
    for (Pixel& pixel : _pixels) pixel.error *= _contrast;
}

double Look::mostError() const {
    return kTolerance * _contrast;
}

double Look::weightOf(const Pixel& pixel) const {
    return std::max(0.0, 1 - pixel.error / mostError());
}

double Look::errorOf(const Pixel& pixel, double grey, const Pose& pose) {
    const double error = grey / pose.light - pixel.grey;
    return error * error;
}

Look::Pose Look::find(const Image& frame, std::initializer_list<Vector> starts) const {
    Pose best{*starts.begin()};
    for (const Vector& start : starts) {
        const Pose pose = find(frame, start);
        if (pose.agreement > best.agreement) best = pose;
    }
    return best;
}

Look::Pose Look::find(const Image& frame, const Vector& start) const {
    Pose best = _pose;
    best.centre = start;
    best.agreement = 0;
    for (int y = -kSearchRadius; y <= kSearchRadius; ++y) {
        for (int x = -kSearchRadius; x <= kSearchRadius; ++x) {
            Pose pose = _pose;
            pose.centre = start + Vector(x, y);
            pose.angle += _turn;
            pose.agreement = agreementAt(frame, pose);
            if (pose.agreement > best.agreement) best = pose;
        }
    }
    const auto isPlausible = [&](const Pose& pose) {
        return (pose.centre - start).getLength() <= _reach &&
               std::abs(pose.angle - _pose.angle) <= kMostTurn &&
               std::abs(pose.scale / _pose.scale - 1) <= kMostGrowth;
    };
    for (int i = 0; i < kMostSteps; ++i) {
        const Pose refined = refine(frame, best);
        if (!isPlausible(refined) || refined.agreement <= best.agreement) break;
        best = refined;
    }
    return best;
}

/// What is outside the frame counts as different.
double Look::agreementAt(const Image& frame, const Pose& pose) const {
    const Placement place(pose);
    double weights = 0;
    double errors = 0;
    for (const Pixel& pixel : _pixels) {
        const double weight = weightOf(pixel);
        if (weight == 0) continue;
        const auto grey = greyAt(frame, place(pixel.x, pixel.y));
        weights += weight;
        errors += weight * (grey ? std::min(1.0, errorOf(pixel, *grey, pose) / mostError()) : 1);
    }
    return weights > 0 ? 1 - errors / weights : 0;
}

double Look::correlate(const Image& frame, const Pose& pose) const {
    const Placement place(pose);
    Eigen::Matrix3d sums = Eigen::Matrix3d::Zero();
    for (const Pixel& pixel : _pixels) {
        const double weight = weightOf(pixel);
        if (weight == 0) continue;
        const auto grey = greyAt(frame, place(pixel.x, pixel.y));
        if (!grey) continue;
        const Eigen::Vector3d values(1, pixel.grey, *grey);
        sums += weight * values * values.transpose();
    }
    const auto covariance = [&](int a, int b) {
        return sums(a, b) * sums(0, 0) - sums(0, a) * sums(0, b);
    };
    const double variances = covariance(1, 1) * covariance(2, 2);
    return variances > 0 ? std::clamp(covariance(1, 2) / std::sqrt(variances), 0.0, 1.0) : 0;
}

/// The unknowns are the shift, turn and growth, which the look's slopes tell, and the light.
Look::Pose Look::refine(const Image& frame, Pose pose) const {
    using Unknowns = Eigen::Matrix<double, 5, 1>;
    Eigen::Matrix<double, 5, 5> hessian = Eigen::Matrix<double, 5, 5>::Zero();
    Unknowns gradient = Unknowns::Zero();
    const Placement place(pose);
    for (const Pixel& pixel : _pixels) {
        const double weight = weightOf(pixel);
        if (weight == 0) continue;
        const auto grey = greyAt(frame, place(pixel.x, pixel.y));
        if (!grey || errorOf(pixel, *grey, pose) > mostError()) continue;
        Unknowns slopes;
        slopes << pixel.slopeX, pixel.slopeY, pixel.x * pixel.slopeY - pixel.y * pixel.slopeX,
            pixel.x * pixel.slopeX + pixel.y * pixel.slopeY, pixel.grey;
        hessian.noalias() += weight * slopes * slopes.transpose();
        gradient += weight * (*grey / pose.light - pixel.grey) * slopes;
    }
    // These change slowly, and little of a small object tells them.
    hessian(2, 2) *= 1.1;
    hessian(3, 3) *= 20;
    hessian(4, 4) *= 1.1;
    const Unknowns step = hessian.ldlt().solve(gradient);
    pose.centre = place(-step[0], -step[1]);
    pose.angle -= step[2];
    pose.scale *= 1 - std::clamp(step[3], -0.1, 0.1);
    pose.light *= 1 + std::clamp(step[4], -0.1, 0.1);
    pose.agreement = agreementAt(frame, pose);
    return pose;
}

void Look::learn(const Image& frame, const Pose& pose) {
    _turn = (_turn + pose.angle - _pose.angle) / 2;
    _pose = pose;
    ++_frames;
    const Placement place(pose);
    for (Pixel& pixel : _pixels) {
        if (const auto grey = greyAt(frame, place(pixel.x, pixel.y))) {
            pixel.error += (errorOf(pixel, *grey, pose) - pixel.error) / (kInitialFrames + _frames);
        }
    }
}

}  // namespace quarnel::vision
