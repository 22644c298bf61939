// How well what a frame shows suits the object.

#include "core/src/vision/objects/rigid/Look.h"

#include <algorithm>
#include <cmath>

#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision {
namespace {

using namespace objects;

/// What coding and blur make of a small object, as a multiple of its usual change.
constexpr float kNoisePerChange = 3;
/// What lies within the object's contrast, its own or with the ground, differs from it less than
/// the ground does.
constexpr float kVarianceShare = 0.5;
/// The same for a plain object that stands out: strong compression blurs it and its colours.
constexpr float kContrastShare = 0.2;
/// What a pixel that differs from both the object and the ground takes from the evidence. One that
/// shows the ground takes all.
constexpr float kPenalty = 0.3;
/// What one that is out of the picture takes: so little that an object that leaves the picture does
/// not slide back into it.
constexpr float kUnseenPenalty = 0.15;
/// In squared grey levels: what differs by less from the object looks just like it.
constexpr float kSameLook = 12;
/// How far what has stayed where the object was at first is taken for the ground.
constexpr float kStaying = 0.9;

}  // namespace

float Look::noise() const {
    return std::max(kNoise, kNoisePerChange * _usualChange);
}

float Look::tolerance(float light) const {
    const float own =
        std::max({kVarianceShare * _variance, std::min(noise(), kVarianceShare * _contrast),
                  kContrastShare * _contrast});
    // In brighter light, a dark object would look like anything, whereas the ground in a loose box
    // really differs by more.
    const float most = _fit == Fit::Loose ? light : std::min(1.0F, light);
    return std::max(own * most * most, std::min(kNoise, _ground.change()));
}

float Look::likeness(const Pixel& pixel, const Colour& now, double light) {
    const float change = squared(now - pixel.colour * static_cast<float>(light));
    return 1 - std::min(1.0F, change / static_cast<float>(kNoise));
}

float Look::difference(const Pixel& pixel, const Colour& now, float light, float tolerance,
                       Memory memory) {
    float least = squared(now - pixel.colour * light);
    if (memory == Memory::All) least = std::min(least, squared(now - pixel.latest * light));
    return std::min(1.0F, least / tolerance);
}

const Look::Pixel* Look::pixelAt(double x, double y) const {
    const Pixel& first = _pixels.front();
    const int columns = this->columns();
    const double column = x - first.x + 0.5;
    const double row = y - first.y + 0.5;
    if (column < 0 || row < 0 || column >= columns) return nullptr;
    const std::size_t index =
        static_cast<std::size_t>(row) * columns + static_cast<std::size_t>(column);
    return index < _pixels.size() ? &_pixels[index] : nullptr;
}

const Look::Pixel* Look::ownPixelAt(double x, double y) const {
    const Pixel* pixel = pixelAt(x, y);
    return pixel && pixel->seen > 0 && pixel->weight >= 0.5F ? pixel : nullptr;
}

int Look::columns() const {
    const Pixel& first = _pixels.front();
    const int columns = truncateTo<int>(_pixels.back().x - first.x + 1.5);
    const int rows = truncateTo<int>(_pixels.back().y - first.y + 1.5);
    return static_cast<std::size_t>(columns) * rows == _pixels.size() ? columns : 0;
}

float Look::coverOf(const Pixel& pixel, const Similarity& fromStart) const {
    const Pixel* own = pixelAt(fromStart.x(pixel.x, pixel.y), fromStart.y(pixel.x, pixel.y));
    return own && squared(own->colour - pixel.colour) < kNoise ? own->weight : 0;
}

Look::Match Look::match(const View& shown, const Pose& pose, std::size_t stride,
                        Memory memory) const {
    const Similarity place = placementOf(pose);
    const Light light(*this, pose);
    const float tolerance = this->tolerance(static_cast<float>(pose.light));
    float weights = 0, all = 0, hidden = 0;
    float changed = 0, alike = 0, different = 0, lasting = 0;
    const Similarity fromStart = place.inverse().after(placementOf(_start));
    const float staying = this->staying();
    for (std::size_t i = 0; i < _pixels.size(); i += stride) {
        const Pixel& pixel = _pixels[i];
        float stayed = pixel.stayed;
        // Wherever it is sought, it hides nothing far from where it is expected.
        if (stayed > 0) stayed *= 1 - std::min(pixel.covered, coverOf(pixel, fromStart));
        const float weight = pixel.weight * (1 - staying * stayed);
        if (weight < kLeastWeight) continue;
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        const bool isInside = shown.contains(x, y);
        const Colour now = isInside ? shown(x, y) : Colour::Zero();
        const bool isHidden = showsText(now);
        all += weight;
        if (isHidden) hidden += weight;
        // An object that leaves the picture must not slide back into it, nor below text there.
        if (!isInside || (isHidden && _isLeaving)) {
            weights += weight;
            different += weight * kUnseenPenalty;
            continue;
        }
        // If it counted, the object would seem to be wherever text hides the same parts of it as in
        // its first box.
        if (isHidden) continue;
        weights += weight;
        // What another object hides tells nothing.
        if (showsOther(now)) continue;
        const float unlike = difference(pixel, now, light(pixel.x, pixel.y), tolerance, memory);
        lasting += pixel.lasting * now[3] * (1 - unlike);
        changed += weight * now[3];
        alike += weight * now[3] * (1 - unlike);
        // Slight differences do not tell ground that has never been seen without the object, unless
        // there is much of it.
        const float most = _fit == Fit::Loose || _ground.isKnownAt(x, y) ? 1 : unlike;
        different += weight * unlike * std::lerp(most, kPenalty, now[3]);
    }
    if (weights == 0) return {};
    return {(alike - different) / weights, changed > 0 ? alike / changed : 0,
            _usualLasting > 0 ? lasting / _usualLasting : 0, 1 - hidden / all};
}

float Look::overhang(const View& shown, const Pose& pose, std::size_t stride) const {
    const Similarity place = placementOf(pose);
    const Light light(*this, pose);
    const float tolerance = this->tolerance(static_cast<float>(pose.light));
    float sum = 0, weights = 0;
    // Known ground itself tells where the object ends, once most of it is.
    const auto unknown = static_cast<float>(1 - _ground.known());
    const Similarity toStart = placementOf(_start).inverse();
    const auto add = [&](double left, double up, float share) {
        const double x = place.x(left, up);
        const double y = place.y(left, up);
        if (!shown.contains(x, y)) return;
        const Colour now = shown(x, y);
        if (showsOther(now)) return;
        const float alike = 1 - std::min(1.0F, squared(now - _mean * light(left, up)) / tolerance);
        if (_ground.isKnownAt(x, y)) {
            sum += unknown * share * alike * now[3];
            return;
        }
        // The ground may have looked like that from the start, but where the object stood.
        const Pixel* before = pixelAt(toStart.x(x, y), toStart.y(x, y));
        sum += share * alike * std::max(now[3], before ? before->weight : 0);
    };
    for (std::size_t i = 0; i < _pixels.size(); i += stride) {
        const Pixel& pixel = _pixels[i];
        weights += pixel.weight;
        // Below a half, it is rather the ground in the object's box.
        if (pixel.seen > 0 && pixel.weight < 0.5F) add(pixel.x, pixel.y, 1 - 2 * pixel.weight);
    }
    for (std::size_t i = 0; i < _outside.size(); i += stride) {
        add(_outside[i].getX(), _outside[i].getY(), 1);
    }
    return weights > 0 ? sum / weights : 0;
}

/// Dull ground that stays behind does not mislead.
float Look::staying() const {
    return kStaying * std::min(1.0F, _ground.change() / kNoise);
}

float Look::knownBelow(const View& shown, const Pose& pose) const {
    const Similarity place = placementOf(pose);
    const float staying = this->staying();
    float weights = 0, known = 0;
    for (const Pixel& pixel : _pixels) {
        const float weight = pixel.weight * (1 - staying * pixel.stayed);
        if (weight < kLeastWeight) continue;
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        weights += weight;
        if (shown.contains(x, y)) known += weight * _ground.isKnownAt(x, y);
    }
    return weights > 0 ? known / weights : 0;
}

std::vector<Colour> Look::coloursAround(const View& shown, const Pose& pose) const {
    std::vector<Colour> colours;
    const Similarity place = placementOf(pose);
    const double right = _size.getWidth() / 2.0 + kMargin;
    const double down = _size.getHeight() / 2.0 + kMargin;
    const auto add = [&](double x, double y) {
        const double u = place.x(x, y);
        const double v = place.y(x, y);
        if (shown.contains(u, v)) colours.push_back(shown(u, v));
    };
    for (double x = -right; x <= right; ++x) {
        add(x, -down);
        add(x, down);
    }
    for (double y = -down; y <= down; ++y) {
        add(-right, y);
        add(right, y);
    }
    return colours;
}

Colour Look::rimOf(const View& shown, const Pose& pose) const {
    Colour sum = Colour::Zero();
    const std::vector<Colour> colours = coloursAround(shown, pose);
    for (const Colour& colour : colours) {
        sum += colour;
        // Beside another object, it still ends there.
        if (showsOther(colour)) sum[3] -= colour[3];
    }
    return sum / std::max<std::size_t>(1, colours.size());
}

/// Where nothing does, some light makes dull ground look like any plain object.
bool Look::standsOut(const View& shown, const Pose& pose) const {
    return contrastOf(shown, pose) >= std::min(kDull, _ground.change());
}

float Look::contrastOf(const View& shown, const Pose& pose) const {
    const Colour rim = rimOf(shown, pose);
    return meanOf(shown, pose, [&](const Pixel&, const Colour& now) { return squared(now - rim); });
}

/// Where the ground below has not been seen, any colour right next to the object may be its own.
float Look::distinctionOf(const View& shown, const Pose& pose) const {
    const std::vector<Colour> rim = coloursAround(shown, pose);
    const Similarity place = placementOf(pose);
    const Light lightOn(*this, pose);
    const float same = std::min(kSameLook, _ground.change() / 2);
    float distinct = 0, weights = 0;
    for (const Pixel& pixel : _pixels) {
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        if (pixel.weight < kLeastWeight || !shown.contains(x, y)) continue;
        const Colour now = shown(x, y);
        if (showsOther(now)) continue;
        const float light = lightOn(pixel.x, pixel.y);
        const float change =
            std::min(squared(now - pixel.colour * light), squared(now - pixel.latest * light));
        const bool looksLikeGround = _ground.isKnownAt(x, y)
                                         ? _ground.differenceAt(x, y, now) <= change
                                         : std::ranges::any_of(rim, [&](const Colour& colour) {
                                               return squared(now - colour) <= change;
                                           });
        if (change < same || !looksLikeGround) distinct += pixel.weight;
        weights += pixel.weight;
    }
    return weights > 0 ? distinct / weights : 1;
}

}  // namespace quarnel::vision
