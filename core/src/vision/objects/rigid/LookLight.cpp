// How light falls on the object.

#include "core/src/vision/objects/rigid/Look.h"

#include <algorithm>
#include <utility>

#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision {
namespace {

using namespace objects;

/// How many times better it must explain what is seen that an edge goes along with the object than
/// that it stays on the ground.
constexpr double kGoesAlong = 2;

/// Compares colours with what is seen, in the light that suits them best.
class LitColours {
public:
    void add(const Colour& colour, const Colour& now, float weight) {
        _weights += weight;
        _own += weight * squared(colour);
        _seen += weight * squared(now);
        // The fourth component serves elsewhere as a weight, not as colour, so it stays out of the
        // product.
        _both += weight * (colour * now).head<3>().mean();
    }
    // The least-squares factor from the object's colours to the seen ones: seen at half their
    // brightness, they give 0.5. Without any colour to compare it is 1.
    double light() const { return _own > 0 ? _both / _own : 1; }
    /// In squared grey levels.
    double error() const { return _weights > 0 ? (_seen - _both * light()) / _weights : 0; }

private:
    double _weights = 0, _own = 0, _seen = 0, _both = 0;
};

}  // namespace

// Keeps pointers into the look, so it must not be used once the edge is reset or the look is gone.
// The edge goes before the shades.
Look::Light::Light(const Look& look, const Pose& pose) : _mean(static_cast<float>(pose.light)) {
    if (look._isAtEdge) {
        _edge = &*look._edge;
        // Leads from the object in this pose back to its first place, so the edge stays on the
        // ground while poses are tried.
        _toShades = placementOf(look._start).inverse().after(placementOf(pose));
        return;
    }
    if (look._shades.areEven() || look.isLost()) return;
    const Pixel& first = look._pixels.front();
    _shades = &look._shades;
    // Shades were learnt at the look's own pose and are counted from its first pixel, hence the
    // shift after the way back to that pose.
    _toShades = Similarity({-first.x, -first.y})
                    .after(placementOf(look._pose).inverse().after(placementOf(pose)));
}

// Turns the edge's light, as it falls at the current pose, into shades that later frames can go on
// from.
void Look::leaveFirstPlace() {
    if (!_isAtEdge) return;
    const Light lightOn(*this, _pose);
    std::vector<float> lights;
    float sum = 0, weights = 0;
    for (const Pixel& pixel : _pixels) {
        lights.push_back(lightOn(pixel.x, pixel.y));
        sum += pixel.weight * lights.back();
        weights += pixel.weight;
    }
    _isAtEdge = false;
    if (weights == 0) return;
    _pose.light = sum / weights;
    // Shades are relative to the mean: with equal weights, lights of 0.5 and 1 give a mean of 0.75
    // and shades of about 0.67 and 1.33.
    for (float& light : lights) light /= static_cast<float>(_pose.light);
    if (columns() > 0) _shades.set(std::move(lights), columns());
}

void Look::judgeEdge(const View& shown, Pose& pose) {
    const Similarity place = placementOf(pose);
    const Light lightOn(*this, pose);
    LitColours onGround, onObject;
    for (const Pixel& pixel : _pixels) {
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        if (!shown.contains(x, y)) continue;
        const Colour now = shown(x, y);
        if (showsOther(now)) continue;
        onGround.add(pixel.colour * lightOn(pixel.x, pixel.y), now, pixel.weight);
        onObject.add(pixel.colour * firstShadeOn(pixel), now, pixel.weight);
    }
    // With an error of 30 on the object, the ground's must exceed 60, and the noise in any case,
    // before the edge is taken along.
    if (onGround.error() <= std::max<double>(kNoise, kGoesAlong * onObject.error())) return;
    // This light was fitted to colours already multiplied by the first shade, which is what the
    // next call makes of them.
    pose.light = onObject.light();
    takeEdgeForOwn();
}

void Look::takeEdgeForOwn() {
    for (Pixel& pixel : _pixels) {
        const auto lightBeside = [&](double x, double y) {
            return _edge->lightAt(pixel.x + x, pixel.y + y);
        };
        const float light = firstShadeOn(pixel);
        const float slopeX = (lightBeside(1, 0) - lightBeside(-1, 0)) / 2;
        const float slopeY = (lightBeside(0, 1) - lightBeside(0, -1)) / 2;
        // The product rule, which needs the colour from before the shade is multiplied in below.
        pixel.slopeX = pixel.slopeX * light + pixel.colour * slopeX;
        pixel.slopeY = pixel.slopeY * light + pixel.colour * slopeY;
        pixel.latest = pixel.colour *= light;
    }
    _edge.reset();
    _isAtEdge = false;
}

void Look::learnShades(const View& shown, Pose& pose) {
    const int columns = this->columns();
    if (columns == 0) return;
    const Similarity place = placementOf(pose);
    const Light light(*this, pose);
    std::vector<Shades::Part> parts;
    for (const Pixel& pixel : _pixels) {
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        const Colour now = shown.contains(x, y) ? shown(x, y) : Colour::Zero();
        // Pixels that can't tell still get a part, with no weight, since the parts must fill the
        // grid row by row.
        parts.push_back(
            {.own = pixel.colour,
             .now = now,
             .weight = _ground.isKnownAt(x, y) && !showsOther(now) ? pixel.weight * now[3] : 0,
             .expected = light(pixel.x, pixel.y)});
    }
    const float mean = _shades.learn(parts, columns);
    if (!_shades.areEven()) pose.light = mean;
}

}  // namespace quarnel::vision
