#include "core/src/vision/objects/rigid/Look.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/rigid/Outline.h"

namespace quarnel::vision {
namespace {

using namespace objects;

/// The side of a square as large as the largest pictures of objects.
constexpr double kSide = 36;
constexpr double kInitialEvidence = 0.15;
/// In pixels around the box: where a plain object would show that it is not all in it.
constexpr int kOutside = 3;
/// The share of the object that must have been seen on known ground to tell how much is there.
constexpr float kLeastTold = 0.25;
/// The share of what is beside the object. A colour that more of it shows may be that of the ground
/// below the object, too.
constexpr float kMostBeside = 0.05;
/// In frames: over how many a pixel's weight is averaged.
constexpr int kMostSeen = 15;
/// The same, for the lasting weight.
constexpr int kMostLasting = 60;

Size shrunk(const Size& size, int shrinkage) {
    return Size(std::ceil(size.getWidth() / static_cast<double>(shrinkage)),
                std::ceil(size.getHeight() / static_cast<double>(shrinkage)));
}

}  // namespace

/// Leaves at least a row and a column of the object.
int Look::shrinkageFor(const Size& size) {
    const double width = size.getWidth();
    const double height = size.getHeight();
    const double shrinkage = std::ceil(std::sqrt(width * height) / kSide);
    return truncateTo<int>(std::max(1.0, std::min({shrinkage, width, height})));
}

Look::Look(std::shared_ptr<const Image> frame, const Rectangle& region, const Vector& centre,
           Fit fit)
    : _fit(fit),
      _shrinkage(shrinkageFor(region.getSize())),
      _tone(fit == Fit::Tight ? toneFor(*frame, region, _shrinkage) : Tone()),
      _frame(std::move(frame)),
      _size(shrunk(region.getSize(), _shrinkage)),
      _ground(_frame, Box(centredOn(centre * (1.0 / _shrinkage), _size)), _shrinkage, _tone,
              fit == Fit::Tight),
      _usualEvidence(kInitialEvidence) {
    _firstPlace = _start.centre = _pose.centre = centre * (1.0 / _shrinkage);
    Rectangle area = boxOf(_pose).bounds();
    area.grow(kSurroundings);
    View shown = View::of(*_frame, area, _shrinkage, _tone);
    const double width = region.getWidth() / static_cast<double>(_shrinkage);
    const double height = region.getHeight() / static_cast<double>(_shrinkage);
    const Box box(placementOf(_pose), width / 2, height / 2);
    _firstRim = coloursAround(shown, _pose);
    if (fit == Fit::Tight) {
        outline(shown, box);
        _edge = ShadeEdge::find(shown, box);
    }
    if (_edge) {
        _isAtEdge = true;
        _edge->removeFrom(shown);
        outline(shown, box);
    }
    Colour sum = Colour::Zero();
    for (double y = (1 - height) / 2; y < height / 2; ++y) {
        for (double x = (1 - width) / 2; x < width / 2; ++x) {
            const double u = _pose.centre.getX() + x;
            const double v = _pose.centre.getY() + y;
            if (!shown.contains(u - 1, v - 1) || !shown.contains(u + 1, v + 1)) continue;
            Colour colour = shown(u, v);
            const float weight = fit == Fit::Tight ? colour[3] : box.likelihood(u, v);
            colour[3] = 0;
            _pixels.push_back({x, y, colour, colour, (shown(u + 1, v) - shown(u - 1, v)) / 2,
                               (shown(u, v + 1) - shown(u, v - 1)) / 2, weight});
            sum += colour;
        }
    }
    if (_pixels.empty()) return;
    const Colour mean = sum / _pixels.size();
    double variance = 0;
    for (const Pixel& pixel : _pixels) variance += squared(pixel.colour - mean) / _pixels.size();
    _variance = static_cast<float>(variance);
    for (double y = (1 - height) / 2 - kOutside; y < height / 2 + kOutside; ++y) {
        for (double x = (1 - width) / 2 - kOutside; x < width / 2 + kOutside; ++x) {
            if (std::abs(x) > width / 2 || std::abs(y) > height / 2) _outside.emplace_back(x, y);
        }
    }
    leaveOutText();
    weighColours();
    _contrast = _firstContrast = contrastOf(shown, _pose);
    if (_firstRim.empty() || fit == Fit::Loose) return;
    for (Pixel& pixel : _pixels) {
        float beside = 0;
        for (const Colour& colour : _firstRim) beside += likeness(pixel, colour, 1);
        pixel.distinct = std::max(0.0F, 1 - beside / (kMostBeside * _firstRim.size()));
    }
}

Similarity Look::placementOf(const Pose& pose) {
    return {pose.centre, pose.angle, pose.scale};
}

Box Look::boxOf(const Pose& pose) const {
    return {placementOf(pose), _size.getWidth() / 2.0, _size.getHeight() / 2.0};
}

Look::Pose Look::moved(const Pose& pose, const Similarity& motion) {
    return {motion(pose.centre), pose.angle + motion.angle(), pose.scale * motion.scale(),
            pose.light};
}

Similarity Look::follow(std::shared_ptr<const Image> frame, const Similarity& camera,
                        const Tone& tone) {
    _frame = std::move(frame);
    _others.clear();
    _lightChange = tone;
    _tone = _tone.after(tone);
    _groundMotion = _ground.follow(*_frame, camera.zoomed(1.0 / _shrinkage), _tone);
    _start = moved(_start, _groundMotion);
    _pose = moved(_pose, _groundMotion);
    leaveOutText();
    return _groundMotion.zoomed(_shrinkage);
}

void Look::leaveOutText() {
    if (!Image::hasAlpha(_frame->getColorSpace())) return;
    const View place = View::of(*_frame, Box(centredOn(_firstPlace, _size)).bounds(), _shrinkage);
    for (Pixel& pixel : _pixels) {
        const double x = _firstPlace.getX() + pixel.x;
        const double y = _firstPlace.getY() + pixel.y;
        if (place.contains(x, y) && !place.showsScene(x, y)) pixel.weight = pixel.lasting = 0;
    }
}

void Look::learn(const Pose& found) {
    Pose pose = found;
    pose.centre = pose.centre * (1.0 / _shrinkage);
    // Where the ground is known, what has changed and looks like the object belongs to it.
    Rectangle area = boxOf(pose).bounds();
    area.grow(3);
    const View shown = compare(area, pose);
    if (_isAtEdge) judgeEdge(shown, pose);
    if (_fit == Fit::Tight && !_isAtEdge) learnShades(shown, pose);
    _turn = (_turn + pose.angle - _pose.angle) / 2;
    _pose = pose;
    _missed = 0;
    if (_fit == Fit::Tight) _roundness = roundnessOf(shown);
    const Similarity place = placementOf(pose);
    const Light lightOn(*this, pose);
    const float tolerance = this->tolerance(static_cast<float>(pose.light));
    for (Pixel& pixel : _pixels) {
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        if (!shown.contains(x, y) || !_ground.isKnownAt(x, y)) continue;
        const Colour now = shown(x, y);
        if (showsOther(now)) continue;
        const float light = lightOn(pixel.x, pixel.y);
        // An object that stands out may differ much from its first look. Dull ground that changes a
        // little would pass for a part of it, but looks more like the ground. So may limbs that
        // swing in a loose box.
        const float most = _fit == Fit::Loose
                               ? tolerance
                               : std::clamp(_ground.differenceAt(x, y, now),
                                            std::min(_ground.change(), tolerance), tolerance);
        const float evidence = now[3] * (1 - difference(pixel, now, light, most, Memory::First));
        pixel.latest += (now / light - pixel.latest) * (kRenewal * now[3]);
        pixel.lasting += (evidence - pixel.lasting) / (std::min(pixel.seen, kMostLasting) + 1);
        ++pixel.seen;
        pixel.weight += (evidence - pixel.weight) / (std::min(pixel.seen, kMostSeen) + 1);
    }
    weighColours();
    if (_fit == Fit::Tight) {
        // A white lorry that has left the shade hardly differs from a bright road.
        _contrast += (std::min(_firstContrast, contrastOf(shown, pose)) - _contrast) * kRenewal;
        const float change = meanOf(shown, pose, [&](const Pixel& pixel, const Colour& now) {
            return showsOther(now) ? 0 : squared(now / lightOn(pixel.x, pixel.y) - pixel.colour);
        });
        _usualChange += (change - _usualChange) * kRenewal;
    }
    _usualDistinction += (_distinction - _usualDistinction) * kRenewal;
    _usualChangeAround += (rimOf(shown, pose)[3] - _usualChangeAround) / 3;
    _usualLasting = 0;
    float told = 0, all = 0;
    for (const Pixel& pixel : _pixels) {
        _usualLasting += pixel.lasting * pixel.lasting;
        all += pixel.weight * pixel.weight;
        if (pixel.seen > 0) told += pixel.weight * pixel.weight;
    }
    if (told < kLeastTold * all) _usualLasting = 0;
    _start.light *= _ground.light();
    _ground.learn(_frame, boxOf(pose));
    if (_ground.known() == 1) leaveFirstPlace();
    // They fall slowly, or an object that is slowly covered would seem to be all there, and not at
    // all for one that leaves the picture.
    const double fall = shown.area() == area ? 0.03 : 0;
    const auto renew = [&](double& usual, double now) {
        usual += (now - usual) * (now > usual ? 0.3 : fall);
    };
    renew(_usualEvidence, _evidence);
    renew(_usualLikeness, _likeness);
}

void Look::weighColours() {
    _mean = Colour::Zero();
    float weights = 0;
    for (const Pixel& pixel : _pixels) {
        _mean += pixel.weight * pixel.colour;
        weights += pixel.weight;
    }
    if (weights == 0) return;
    _mean /= weights;
    // A loose box is known to hold much else.
    if (_fit == Fit::Loose) return;
    _variance = 0;
    for (const Pixel& pixel : _pixels) {
        _variance += pixel.weight / weights * squared(pixel.colour - _mean);
    }
}

void Look::wait(const Vector& centre) {
    Pose pose = _pose;
    pose.centre = centre * (1.0 / _shrinkage);
    _ground.learn(_frame, boxOf(pose));
}

}  // namespace quarnel::vision
