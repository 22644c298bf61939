// Where the object is in a frame.

#include "core/src/vision/objects/rigid/Look.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision {
namespace {

using namespace objects;

/// The share of the usual evidence that leaves no doubt.
constexpr double kOrdinaryEvidence = 0.5;
/// The share of the usual likeness below which the object may be farther away: one that slowly
/// leaves the ground in its first box can be taken for still standing there.
constexpr double kFading = 0.9;
/// How far the ground right next to an object that is found again may have changed.
constexpr double kMostChangeAround = 0.5;
/// An object that was less distinct may still be there when it is no longer found.
constexpr float kFaint = 0.5;
/// After so many, it has left the place where it was last seen.
constexpr int kLongLost = 10;
/// How many pixels the first, coarse search looks at.
constexpr std::size_t kCoarse = 150;
constexpr double kLeastReach = 3;
/// In radians: what is tried to each side.
constexpr double kTurn = 0.2;
/// That often for an object that has been out of sight, and once more for each `kTurnTime` frames.
constexpr int kMostTurns = 4;
constexpr int kTurnTime = 3;
// What leaves no doubt, where the ground below the object has been seen without it, and where not.
constexpr double kOrdinaryLikeness = 0.6;
constexpr double kUnseenLikeness = 0.95;
// What is tried for an object that drives into the shade or out of it, and the limits.
constexpr double kLightChanges[] = {0.55, 0.75, 1.3, 1.8};
constexpr double kLeastLight = 0.4;
constexpr double kMostLight = 2.5;
constexpr int kMostSteps = 12;
/// What an object keeps in each frame of its growth over the ground unless the frame shows it. A
/// plain one hardly does, and errors would add up.
constexpr double kSizeMemory = 0.95;
/// The evidence that a turn of a round object must gain, per squared radian in a frame.
constexpr double kTurnDoubt = 2;
/// The share of the evidence that a round object loses at the most if it is turned by `kTurn`.
/// One that loses twice as much is not round at all.
constexpr double kToldTurn = 0.1;
/// In pixels to each side: how far a spot that is off the object's middle goes in such a turn.
constexpr int kTurnShift = 2;
// What may change in one frame: the share of the size, and radians beyond what is tried.
constexpr double kMostGrowth = 0.03;
constexpr double kMostTurn = 0.3;

}  // namespace

Look::Found Look::find(const std::vector<Vector>& starts, double reach, double farthest) {
    reach = std::max(kLeastReach, reach / _shrinkage);
    Pose pose;
    Match best{-1};
    float known = 0;
    const bool isLost = this->isLost();
    const double mostChangeAround = kMostChangeAround + (isLost ? 0 : _usualChangeAround);
    Pose expected = _pose;
    expected.centre = starts.front() * (1.0 / _shrinkage);
    expected.angle += expectedTurn();
    expected.light *= _ground.light();
    const Rectangle picture(
        0, 0, Size(_frame->getWidth() / _shrinkage, _frame->getHeight() / _shrinkage));
    _isLeaving = !isLost && !picture.contains(boxOf(expected).bounds());
    const auto seek = [&](const Vector& start, double range, double leastLikeness = 0) {
        Pose there = _pose;
        there.centre = start;
        Rectangle area = boxOf(there).bounds();
        // The box may turn, and needs what lies right next to it.
        const double side = (_size.getWidth() + _size.getHeight()) / 4.0 * there.scale;
        area.grow(truncateTo<int>(range + 6 + side));
        const View shown = compare(area, expected);
        _expected = expected.centre;
        _hidden = _missed > 0 ? 0 : meanOf(shown, expected, [](const Pixel&, const Colour& now) {
            return showsOther(now) ? 1.0F : 0.0F;
        });
        there = search(shown, there.centre, range);
        const bool stands = hasStayed(there);
        if (stands) {
            there = _start;
            there.light *= _ground.light();
        }
        Match match = this->match(shown, there, 1, isLost ? Memory::First : Memory::All);
        // Where little of it is left, something may look like it by chance.
        match.evidence *= match.seen;
        // The neighbour that has left the object's box has changed it, but not the object.
        if (stands) match.likeness = std::max(match.likeness, standing());
        // What is found again ends where it used to, and is not a piece of something larger.
        if (_missed > 0 && rimOf(shown, there)[3] > mostChangeAround) match = {};
        if (_missed > 0 && isTaken(shown, there)) match = {};
        if (!standsOut(shown, there)) match = {};
        if (match.evidence > best.evidence && match.likeness >= leastLikeness) {
            pose = there;
            best = match;
            if (_fit == Fit::Tight) _distinction = distinctionOf(shown, there);
            known = knownBelow(shown, there);
        }
    };
    for (auto start = starts.begin(); start != starts.end(); ++start) {
        const bool isKnown = std::any_of(starts.begin(), start, [&](const Vector& other) {
            return (*start - other).getLength() < _shrinkage;
        });
        if (!isKnown) seek(*start * (1.0 / _shrinkage), reach);
    }
    farthest /= _shrinkage;
    if (_missed == 0 && farthest > reach && best.evidence > 0 &&
        best.likeness < kFading * _usualLikeness) {
        // Another vehicle that looks like it may stand out more from the ground.
        seek(pose.centre, farthest, best.likeness);
    }
    _evidence = best.evidence;
    _likeness = best.likeness;
    ++_missed;
    if (_missed == kLongLost && _usualDistinction >= kFaint) {
        _ground.uncover(*_frame);
        leaveFirstPlace();
    }
    pose.centre = pose.centre * _shrinkage;
    const auto likenessBy = [&](double unseen) {
        return std::min(1.0, best.likeness / std::lerp<double>(unseen, kOrdinaryLikeness, known));
    };
    return {pose, likenessBy(kUnseenLikeness),
            likenessBy(std::clamp(_usualLikeness, kOrdinaryLikeness, kUnseenLikeness)),
            std::clamp(_evidence / (kOrdinaryEvidence * _usualEvidence), 0.0, 1.0), best.wholeness};
}

/// Ground that has never been seen without the object hardly tells where it is, unlike what the
/// object covers ahead. So a plain one would slide ahead, if its outline did not hold it.
double Look::rank(const View& shown, const Pose& pose, std::size_t stride) const {
    return fitness(shown, pose, stride) - doubtOfTurn(pose) -
           _hidden * (pose.centre - _expected).getLength() /
               std::min(_size.getWidth(), _size.getHeight());
}

double Look::fitness(const View& shown, const Pose& pose, std::size_t stride) const {
    const double evidence = match(shown, pose, stride).evidence;
    if (_fit == Fit::Loose || _ground.known() == 1) return evidence;
    return evidence - overhang(shown, pose, stride);
}

/// A round spot, such as a hot engine, may be all that tells an object from the ground. Turned and
/// shifted back onto it, the object looks the same.
double Look::roundnessOf(const View& shown) const {
    double most = -1;
    for (const double turn : {-kTurn, kTurn}) {
        for (int y = -kTurnShift; y <= kTurnShift; ++y) {
            for (int x = -kTurnShift; x <= kTurnShift; ++x) {
                Pose turned = _pose;
                turned.angle += turn;
                turned.centre = _pose.centre + Vector(x, y);
                most = std::max(most, fitness(shown, turned));
            }
        }
    }
    const double told = (fitness(shown, _pose) - most) / std::max(_evidence, 1e-9);
    return std::clamp(2 - told / kToldTurn, 0.0, 1.0);
}

double Look::expectedTurn() const {
    return _turn * (1 - _roundness / 2);
}

double Look::doubtOfTurn(const Pose& pose) const {
    const double turn = (pose.angle - _pose.angle - expectedTurn()) / (1 + _missed);
    return _roundness * kTurnDoubt * turn * turn;
}

Look::Pose Look::search(const View& shown, const Vector& start, double reach) const {
    Pose best = _pose;
    best.centre = start;
    best.angle += expectedTurn();
    best.scale = _start.scale * std::pow(best.scale / _start.scale, kSizeMemory);
    best.light *= _ground.light();
    const auto count = static_cast<std::size_t>(std::ranges::count_if(
        _pixels, [](const Pixel& pixel) { return pixel.weight >= kLeastWeight; }));
    const std::size_t stride = std::max<std::size_t>(1, count / kCoarse) | 1;
    double most = -2;
    const auto scan = [&](const Pose& around, double radius, double step) {
        for (double y = -radius; y <= radius; y += step) {
            for (double x = -radius; x <= radius; x += step) {
                Pose pose = around;
                pose.centre = around.centre + Vector(x, y);
                const double score = rank(shown, pose, stride);
                if (score > most) {
                    most = score;
                    best = pose;
                }
            }
        }
    };
    const Pose first = best;
    const double side = std::min(_size.getWidth(), _size.getHeight());
    const double step = std::max(1.0, std::min(reach / 8, side / 5));
    scan(first, reach, step);
    const auto isWithinReach = [&](const Pose& pose) {
        const Vector way = pose.centre - start;
        return !_isExpected || std::max(std::abs(way.getX()), std::abs(way.getY())) <= reach + step;
    };
    // Only near the expected place, or its neighbour might be taken for it in another light.
    if (!isLost() && match(shown, best, stride).evidence < kOrdinaryEvidence * _usualEvidence) {
        for (const double change : kLightChanges) {
            Pose lit = first;
            lit.light = std::clamp(lit.light * change, kLeastLight, kMostLight);
            scan(lit, 1 + _missed, 1);
        }
    }
    const int turns = std::min(kMostTurns, 1 + _missed / kTurnTime);
    for (int i = -turns; i <= turns; ++i) {
        Pose turned = best;
        turned.angle = first.angle + i * kTurn;
        if (i != 0) scan(turned, 1, 1);
    }
    most = rank(shown, best);
    for (int i = 0; i < kMostSteps; ++i) {
        const Pose refined = refine(shown, best);
        if (std::abs(refined.angle - _pose.angle) > turns * kTurn + kMostTurn ||
            std::abs(refined.scale / _pose.scale - 1) > kMostGrowth || !isWithinReach(refined)) {
            break;
        }
        const double score = rank(shown, refined);
        if (score <= most) break;
        most = score;
        best = refined;
    }
    // The outline tells what the slopes inside a plain object do not.
    for (const double way : {1.0, 0.5, 0.25}) {
        for (int i = 0; i < kMostSteps; ++i) {
            const Pose middle = best;
            for (const Vector& shift :
                 {Vector(way, 0), Vector(-way, 0), Vector(0, way), Vector(0, -way)}) {
                Pose pose = middle;
                pose.centre = middle.centre + shift;
                if (!isWithinReach(pose)) continue;
                const double score = rank(shown, pose);
                if (score > most) {
                    most = score;
                    best = pose;
                }
            }
            if (best.centre == middle.centre) break;
        }
    }
    return best;
}

/// The unknowns are the shift, turn and growth, which the look's slopes tell, and the light.
Look::Pose Look::refine(const View& shown, Pose pose) const {
    using Unknowns = Eigen::Matrix<float, 5, 1>;
    Eigen::Matrix<float, 5, 5> hessian = Eigen::Matrix<float, 5, 5>::Identity() * 1e-3F;
    Unknowns gradient = Unknowns::Zero();
    const Similarity place = placementOf(pose);
    const Light lightOn(*this, pose);
    const float tolerance = this->tolerance(static_cast<float>(pose.light));
    for (const Pixel& pixel : _pixels) {
        if (pixel.weight < kLeastWeight) continue;
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        if (!shown.contains(x, y)) continue;
        const Colour now = shown(x, y);
        if (showsOther(now)) continue;
        const float light = lightOn(pixel.x, pixel.y);
        Colour error = now - pixel.colour * light;
        if (squared(error) >= tolerance) continue;
        const float weight = pixel.weight * now[3] / 3;
        if (weight == 0) continue;
        error /= light;
        const auto turned = static_cast<float>(pixel.x);
        const auto grown = static_cast<float>(pixel.y);
        Eigen::Matrix<float, 5, 3> slopes;
        slopes << pixel.slopeX.head<3>().transpose(), pixel.slopeY.head<3>().transpose(),
            (turned * pixel.slopeY - grown * pixel.slopeX).head<3>().transpose(),
            (turned * pixel.slopeX + grown * pixel.slopeY).head<3>().transpose(),
            pixel.colour.head<3>().transpose();
        hessian.noalias() += weight * slopes * slopes.transpose();
        gradient.noalias() += weight * slopes * error.head<3>().matrix();
    }
    hessian(2, 2) *= 1.1F;
    hessian(3, 3) *= 20;
    hessian(4, 4) *= 1.1F;
    const Unknowns step = hessian.ldlt().solve(gradient);
    pose.centre = {place.x(-step[0], -step[1]), place.y(-step[0], -step[1])};
    pose.angle -= step[2];
    pose.scale *= 1 - std::clamp(step[3], -0.1F, 0.1F);
    pose.light *= 1 + std::clamp(step[4], -0.1F, 0.1F);
    return pose;
}

}  // namespace quarnel::vision
