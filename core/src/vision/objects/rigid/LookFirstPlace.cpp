// The place where the object was first seen, and the ground in its first box.

#include "core/src/vision/objects/rigid/Look.h"

#include <algorithm>
#include <cmath>

#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/rigid/Palette.h"

namespace quarnel::vision {
namespace {

using namespace objects;

/// In pixels a frame: what moves less over the ground may be a part of it.
constexpr double kStanding = 1;
/// In pixels, after which the ground in its first box can be told from the object.
constexpr double kLeastMotion = 1.5;
/// An object has not moved if more of what that would have uncovered still shows it. Some of that
/// may be ground in its box, which always stays.
constexpr float kLeastStanding = 0.67;
/// The share of an object that may look otherwise than at first while it stands where it was.
constexpr float kMostChanged = 0.25;
/// The share of an object that must look more like itself than like the ground: over the last few
/// frames, and when it is found again.
constexpr float kLeastDistinction = 0.25;
constexpr float kSureDistinction = 0.5;

}  // namespace

void Look::lookBack(const std::vector<Vector>& expected, double doubt) {
    const bool isNeeded = _ground.known() < 1;
    const View shown =
        isNeeded ? View::of(*_frame, boxOf(_start).bounds(), _shrinkage, _tone) : View();
    const Similarity place = placementOf(_start);
    _isExpected = !expected.empty();
    std::vector<Vector> errors{Vector()};
    if (_usualLasting > 0) {
        errors.insert(errors.end(), {{doubt, 0}, {-doubt, 0}, {0, doubt}, {0, -doubt}});
    }
    std::vector<Similarity> ways;
    for (const Vector& centre : expected) {
        for (const Vector& error : errors) {
            Pose next = _pose;
            next.centre = (centre + error) * (1.0 / _shrinkage);
            ways.push_back(placementOf(next).inverse().after(place));
        }
    }
    const float plainness = 1 - std::min(1.0F, _variance / kDull);
    const double firstLight = _start.light * _ground.light();
    for (Pixel& pixel : _pixels) {
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        const float shade = firstShadeOn(pixel);
        const bool isSeen = shown.showsScene(x, y);
        pixel.stayed = isSeen ? likeness(pixel, shown(x, y), _pose.light * shade) : 0;
        pixel.stands = isSeen && !_ground.isKnownAt(x, y)
                           ? pixel.distinct * likeness(pixel, shown(x, y), firstLight * shade)
                           : 0;
        // Where a plain object slowly drives off, its other end looks just like what was there.
        if (_fit == Fit::Tight) pixel.stayed *= 1 - pixel.weight * plainness;
        pixel.covered = expected.empty() ? 1 : 0;
        for (const Similarity& fromStart : ways) {
            pixel.covered = std::max(pixel.covered, coverOf(pixel, fromStart));
        }
    }
}

void Look::leaveGroundBehind(const Pose& found) {
    Pose pose = found;
    pose.centre = pose.centre * (1.0 / _shrinkage);
    if (_ground.known() == 1 || (pose.centre - _start.centre).getLength() < kLeastMotion) return;
    const View shown = View::of(*_frame, boxOf(pose).bounds(), _shrinkage, _tone);
    const Similarity place = placementOf(pose);
    for (Pixel& pixel : _pixels) {
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        if (!shown.contains(x, y) || _ground.isKnownAt(x, y)) continue;
        // What is seen at both places, or at neither, does not tell.
        const float went = likeness(pixel, shown(x, y), pose.light);
        const float evidence = std::max(went, pixel.stayed) * std::abs(went - pixel.stayed);
        pixel.weight += ((went > pixel.stayed ? 1 : 0) - pixel.weight) * evidence;
    }
}

bool Look::isGround(const Pose& found) const {
    if (!_ground.isThere()) return true;
    Pose pose = found;
    pose.centre = pose.centre * (1.0 / _shrinkage);
    const bool isDistinct =
        _missed > 1 ? _distinction >= kSureDistinction
                    : std::lerp(_usualDistinction, _distinction, kRenewal) >= kLeastDistinction;
    if (!isDistinct || isLeftBehind(pose)) return true;
    if ((pose.centre - _pose.centre).getLength() >= kStanding) return false;
    Rectangle area = boxOf(pose).bounds();
    area.grow(truncateTo<int>(2 * kMargin));
    const View shown = View::of(*_frame, area, _shrinkage, _tone);
    const Similarity place = placementOf(pose);
    const Light lightOn(*this, pose);
    Palette own, here, rim;
    for (const Pixel& pixel : _pixels) {
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        if (pixel.weight < kLeastWeight || !shown.showsScene(x, y)) continue;
        const float light = lightOn(pixel.x, pixel.y);
        own.add(pixel.colour * light, pixel.weight);
        here.add(shown(x, y), pixel.weight);
    }
    for (const Colour& colour : coloursAround(shown, pose)) {
        if (!showsOther(colour)) rim.add(colour, 1);
    }
    return !rim.isEmpty() && distance(here, rim) < distance(here, own);
}

bool Look::isLeftBehind(const Pose& pose) const {
    if ((pose.centre - _start.centre).getLength() >= kLeastMotion) return false;
    const auto light = static_cast<float>(_start.light * _ground.light());
    Rectangle area = boxOf(pose).bounds();
    area.grow(truncateTo<int>(2 * kMargin));
    const View shown = View::of(*_frame, area, _shrinkage, _tone);
    const float changed = meanOf(shown, pose, [&](const Pixel& pixel, const Colour& now) {
        // Its details may be a pixel off.
        const float usual = kNoise + squared(pixel.slopeX) + squared(pixel.slopeY);
        const bool isChanged =
            !showsOther(now) && squared(now - pixel.colour * (light * firstShadeOn(pixel))) > usual;
        return isChanged ? 1.0F : 0.0F;
    });
    // A shade that moves over a standing object also changes the ground beside it.
    const std::vector<Colour> around = coloursAround(shown, _start);
    if (around.empty() || around.size() != _firstRim.size()) return false;
    float changedAround = 0;
    for (std::size_t i = 0; i < around.size(); ++i) {
        changedAround += squared(around[i] - _firstRim[i] * light) > kNoise;
    }
    return changed > kMostChanged + changedAround / around.size();
}

bool Look::hasStayed(const Pose& pose) const {
    if (_fit == Fit::Loose || _ground.known() == 1 ||
        (pose.centre - _start.centre).getLength() < kLeastMotion) {
        return false;
    }
    const Similarity fromStart = placementOf(pose).inverse().after(placementOf(_start));
    // Below a half, it is rather the ground in the object's box.
    const auto isOwn = [](const Pixel* pixel) { return pixel && pixel->weight >= 0.5F; };
    float uncovered = 0, stands = 0;
    for (const Pixel& pixel : _pixels) {
        const Pixel* cover = pixelAt(fromStart.x(pixel.x, pixel.y), fromStart.y(pixel.x, pixel.y));
        if (!isOwn(&pixel) || isOwn(cover)) continue;
        ++uncovered;
        stands += pixel.stands;
    }
    return stands > kLeastStanding * uncovered;
}

double Look::standing() const {
    float all = 0, stands = 0;
    for (const Pixel& pixel : _pixels) {
        all += pixel.weight * pixel.distinct;
        stands += pixel.weight * pixel.stands;
    }
    return all > 0 ? stands / all : 0;
}

}  // namespace quarnel::vision
