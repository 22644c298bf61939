#include "core/src/vision/objects/rigid/Look.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/vision/objects/rigid/Samples.h"

namespace quarnel::vision {
namespace {

using namespace objects;

/// The side of a square as large as the largest pictures of objects.
constexpr double kSide = 36;
/// Squared grey levels, which the noise in a plain object stays below.
constexpr double kNoise = 150;
/// Of the squared contrast with the ground: compression blurs the one into the other.
constexpr double kContrastShare = 0.25;
/// What a pixel that differs from the object takes from the evidence.
constexpr double kPenalty = 0.3;
/// With less, an object that has never moved is taken to stand.
constexpr double kLeastEvidence = 0.02;
/// The share of the usual evidence that leaves no doubt.
constexpr double kOrdinary = 0.8;
constexpr double kInitialEvidence = 0.05;
/// In pixels from the box to the ground that is looked at there.
constexpr double kMargin = 2.5;
constexpr double kMostChangeAround = 0.5;
constexpr double kLeastWeight = 0.02;
constexpr int kMostSeen = 15;

/// How many pixels the first, coarse search looks at.
constexpr std::size_t kCoarse = 150;
constexpr double kLeastReach = 3;
/// In radians: what is tried to each side.
constexpr double kTurn = 0.2;
/// That often for an object that has been out of sight, and once more for each `kTurnTime` frames.
constexpr int kMostTurns = 4;
constexpr int kTurnTime = 3;
constexpr int kMostSteps = 12;
// What may change in one frame: the share of the size, and radians beyond what is tried.
constexpr double kMostGrowth = 0.03;
constexpr double kMostTurn = 0.3;

/// Leaves at least a row and a column of the object.
int shrinkageFor(const Size& size) {
    const double width = size.getWidth();
    const double height = size.getHeight();
    const double shrinkage = std::ceil(std::sqrt(width * height) / kSide);
    return truncateTo<int>(std::max(1.0, std::min({shrinkage, width, height})));
}

/// Maps points of the look into the frame.
class Placement {
public:
    explicit Placement(const Look::Pose& pose)
        : _centre(pose.centre),
          _cos(std::cos(pose.angle) * pose.scale),
          _sin(std::sin(pose.angle) * pose.scale) {}

    Vector operator()(double x, double y) const {
        return {_centre.getX() + _cos * x - _sin * y, _centre.getY() + _sin * x + _cos * y};
    }

private:
    Vector _centre;
    double _cos;
    double _sin;
};

}  // namespace

Look::Look(const Look& other)
    : _shrinkage(other._shrinkage),
      _pixels(other._pixels),
      _size(other._size),
      _tolerance(other._tolerance),
      _ground(other._ground),
      _pose(other._pose),
      _turn(other._turn),
      _missed(other._missed),
      _hasMoved(other._hasMoved),
      _evidence(other._evidence),
      _usualEvidence(other._usualEvidence) {}

Look::Look(const Image& frame, const Rectangle& region, const Vector& centre)
    : _shrinkage(shrinkageFor(region.getSize())), _usualEvidence(kInitialEvidence) {
    shrink(frame);
    _pose.centre = centre * (1.0 / _shrinkage);
    const double width = region.getWidth() / static_cast<double>(_shrinkage);
    const double height = region.getHeight() / static_cast<double>(_shrinkage);
    _size = Size(std::ceil(width), std::ceil(height));
    _ground.emplace(_frame, around(_pose));
    Colour sum = Colour::Zero();
    double variance = 0;
    for (double y = (1 - height) / 2; y < height / 2; ++y) {
        for (double x = (1 - width) / 2; x < width / 2; ++x) {
            const Vector at = _pose.centre + Vector(x, y);
            const Vector right(1, 0), down(0, 1);
            if (!isInFrame(_frame, at - right - down) || !isInFrame(_frame, at + right + down)) {
                continue;
            }
            const Colour colour = colourAt(_frame, at);
            // Until it can be told, the pixels around the middle belong to the object.
            const double eccentricity = 4 * (x * x / (width * width) + y * y / (height * height));
            _pixels.push_back({x, y, colour,
                               (colourAt(_frame, at + right) - colourAt(_frame, at - right)) / 2,
                               (colourAt(_frame, at + down) - colourAt(_frame, at - down)) / 2,
                               std::clamp(1.2 - eccentricity, 0.05, 1.0)});
            sum += colour;
        }
    }
    if (_pixels.empty()) return;
    const Colour mean = sum / _pixels.size();
    for (const Pixel& pixel : _pixels) variance += squared(pixel.colour - mean) / _pixels.size();
    _tolerance = std::max(kNoise, 0.5 * variance);
}

void Look::shrink(const Image& frame) {
    const int width = frame.getWidth() / _shrinkage;
    const int height = frame.getHeight() / _shrinkage;
    _frame.setParameters(Size(width, height), Image::RGB24, frame.getOrigin());
    cv::Mat small = planes::view(_frame);
    const cv::Rect whole(0, 0, width * _shrinkage, height * _shrinkage);
    cv::resize(planes::view(frame)(whole), small, small.size(), 0, 0, cv::INTER_AREA);
    // Coded video is sharp in some frames only.
    cv::GaussianBlur(small, small, cv::Size(3, 3), 0);
}

/// What holds the object's box, which turns with it.
Rectangle Look::around(const Pose& pose) const {
    const double c = std::abs(std::cos(pose.angle));
    const double s = std::abs(std::sin(pose.angle));
    const double width = _size.getWidth();
    const double height = _size.getHeight();
    return centredOn(pose.centre,
                     Size(std::ceil(width * c + height * s), std::ceil(width * s + height * c)));
}

Look::Found Look::find(const Image& frame, const std::vector<Vector>& starts, double reach) {
    shrink(frame);
    _ground->follow(_frame, around(_pose));
    Pose pose;
    Match best{-1};
    for (const Vector& start : starts) {
        const Pose candidate =
            search(start * (1.0 / _shrinkage), std::max(kLeastReach, reach / _shrinkage));
        const Match there = match(candidate);
        if (there.evidence > best.evidence) {
            pose = candidate;
            best = there;
        }
    }
    // What is found again ends where it used to, and is not a piece of something larger.
    if (_missed > 0 && changeAround(pose) > kMostChangeAround) best = {};
    _evidence = best.evidence;
    const bool stands = !_hasMoved && _missed == 0 && _evidence < kLeastEvidence;
    ++_missed;
    if (stands) {
        pose = _pose;
        pose.centre = _pose.centre + _ground->motion();
        best.likeness = 1 - match(pose).change;
    }
    pose.centre = pose.centre * _shrinkage;
    if (stands) return {pose, best.likeness, 1};
    return {pose, best.likeness, std::clamp(_evidence / (kOrdinary * _usualEvidence), 0.0, 1.0)};
}

void Look::learn(const Pose& found) {
    Pose pose = found;
    pose.centre = pose.centre * (1.0 / _shrinkage);
    weigh(pose);
    _turn = (_turn + pose.angle - _pose.angle) / 2;
    _pose = pose;
    _missed = 0;
    _ground->update(_frame, around(pose));
    // It falls slowly, or an object that is slowly covered would seem to be all there.
    _usualEvidence += (_evidence - _usualEvidence) * (_evidence > _usualEvidence ? 0.3 : 0.03);
}

auto Look::sightOf(const Pixel& pixel, const Vector& at, double light) const
    -> std::optional<Sight> {
    if (!isInFrame(_frame, at)) return std::nullopt;
    const Colour shown = colourAt(_frame, at);
    const Colour expected = pixel.colour * light;
    const auto [change, contrast] = _ground->compare(at, shown, expected);
    const double tolerance = std::max(_tolerance, kContrastShare * contrast);
    return Sight{(shown - expected) / light, std::min(1.0, squared(shown - expected) / tolerance),
                 change};
}

Look::Match Look::match(const Pose& pose, std::size_t stride) const {
    const Placement place(pose);
    double weights = 0, changed = 0, alike = 0, different = 0;
    for (std::size_t i = 0; i < _pixels.size(); i += stride) {
        const Pixel& pixel = _pixels[i];
        if (pixel.weight < kLeastWeight) continue;
        weights += pixel.weight;
        const auto sight = sightOf(pixel, place(pixel.x, pixel.y), pose.light);
        if (!sight) {
            different += pixel.weight;
            continue;
        }
        changed += pixel.weight * sight->change;
        alike += pixel.weight * sight->change * (1 - sight->difference);
        different += pixel.weight * sight->difference;
    }
    if (weights == 0) return {};
    return {(alike - kPenalty * different) / weights, changed > 0 ? alike / changed : 0,
            changed / weights};
}

double Look::changeAround(const Pose& pose) const {
    const Placement place(pose);
    const double right = _size.getWidth() / 2.0 + kMargin;
    const double down = _size.getHeight() / 2.0 + kMargin;
    double change = 0;
    int count = 0;
    const auto add = [&](double x, double y) {
        const Vector at = place(x, y);
        if (!isInFrame(_frame, at)) return;
        const Colour shown = colourAt(_frame, at);
        change += _ground->compare(at, shown, shown).change;
        ++count;
    };
    for (double x = -right; x <= right; ++x) {
        add(x, -down);
        add(x, down);
    }
    for (double y = -down; y <= down; ++y) {
        add(-right, y);
        add(right, y);
    }
    return count > 0 ? change / count : 0;
}

Look::Pose Look::search(const Vector& start, double reach) const {
    Pose best = _pose;
    best.centre = start;
    best.angle += _turn;
    const std::size_t stride = std::max<std::size_t>(1, _pixels.size() / kCoarse) | 1;
    double most = -1;
    const auto scan = [&](const Pose& around, double radius, double step) {
        for (double y = -radius; y <= radius; y += step) {
            for (double x = -radius; x <= radius; x += step) {
                Pose pose = around;
                pose.centre = around.centre + Vector(x, y);
                const double score = match(pose, stride).evidence;
                if (score > most) {
                    most = score;
                    best = pose;
                }
            }
        }
    };
    const Pose first = best;
    const double side = std::min(_size.getWidth(), _size.getHeight());
    scan(first, reach, std::max(1.0, std::min(reach / 8, side / 5)));
    const int turns = std::min(kMostTurns, 1 + _missed / kTurnTime);
    for (int i = -turns; i <= turns; ++i) {
        Pose turned = best;
        turned.angle = first.angle + i * kTurn;
        if (i != 0) scan(turned, 1, 1);
    }
    most = match(best).evidence;
    for (int i = 0; i < kMostSteps; ++i) {
        const Pose refined = refine(best);
        if (std::abs(refined.angle - _pose.angle) > turns * kTurn + kMostTurn ||
            std::abs(refined.scale / _pose.scale - 1) > kMostGrowth) {
            break;
        }
        const double score = match(refined).evidence;
        if (score <= most) break;
        most = score;
        best = refined;
    }
    // The outline tells what the slopes inside a plain object do not.
    for (const double step : {0.5, 0.25}) {
        const Pose middle = best;
        for (const Vector& way :
             {Vector(step, 0), Vector(-step, 0), Vector(0, step), Vector(0, -step)}) {
            Pose pose = middle;
            pose.centre = middle.centre + way;
            const double score = match(pose).evidence;
            if (score > most) {
                most = score;
                best = pose;
            }
        }
    }
    return best;
}

/// The unknowns are the shift, turn and growth, which the look's slopes tell, and the light.
Look::Pose Look::refine(Pose pose) const {
    using Unknowns = Eigen::Matrix<double, 5, 1>;
    Eigen::Matrix<double, 5, 5> hessian = Eigen::Matrix<double, 5, 5>::Identity() * 1e-3;
    Unknowns gradient = Unknowns::Zero();
    const Placement place(pose);
    for (const Pixel& pixel : _pixels) {
        if (pixel.weight < kLeastWeight) continue;
        const auto sight = sightOf(pixel, place(pixel.x, pixel.y), pose.light);
        if (!sight || sight->difference == 1) continue;
        const double weight = pixel.weight * sight->change / sight->error.size();
        if (weight == 0) continue;
        Eigen::Matrix<double, 5, 3> slopes;
        slopes << pixel.slopeX.transpose(), pixel.slopeY.transpose(),
            (pixel.x * pixel.slopeY - pixel.y * pixel.slopeX).transpose(),
            (pixel.x * pixel.slopeX + pixel.y * pixel.slopeY).transpose(), pixel.colour.transpose();
        hessian.noalias() += weight * slopes * slopes.transpose();
        gradient.noalias() += weight * slopes * sight->error.matrix();
    }
    hessian(2, 2) *= 1.1;
    hessian(3, 3) *= 20;
    hessian(4, 4) *= 1.1;
    const Unknowns step = hessian.ldlt().solve(gradient);
    pose.centre = place(-step[0], -step[1]);
    pose.angle -= step[2];
    pose.scale *= 1 - std::clamp(step[3], -0.1, 0.1);
    pose.light *= 1 + std::clamp(step[4], -0.1, 0.1);
    return pose;
}

/// Where the ground is known, what has changed and looks like the object belongs to it.
void Look::weigh(const Pose& pose) {
    const Placement place(pose);
    for (Pixel& pixel : _pixels) {
        const Vector at = place(pixel.x, pixel.y);
        const auto sight = sightOf(pixel, at, pose.light);
        if (!sight || !_ground->isKnownAt(at)) continue;
        _hasMoved = true;
        const double evidence = sight->change * (1 - sight->difference);
        pixel.seen = std::min(pixel.seen + 1, kMostSeen);
        pixel.weight += (evidence - pixel.weight) / (pixel.seen + 1);
    }
}

}  // namespace quarnel::vision
