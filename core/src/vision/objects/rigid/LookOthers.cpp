// What other objects and text hide.

#include "core/src/vision/objects/rigid/Look.h"

#include <algorithm>
#include <optional>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision {
namespace {

using namespace objects;

/// The share of what two objects have in common that must differ more from the other to tell that
/// this one is on top.
constexpr float kOnTop = 0.1F;
/// The share of an object that another must newly cover to cross it. Neighbours in a dense row just
/// touch, as their places and outlines are not exact to the pixel.
constexpr float kLeastCrossing = 0.05F;
/// The share of an object that may seem to lie on another one, as that is not exact either.
constexpr float kMostShared = 0.3F;

}  // namespace

View Look::compare(const Rectangle& area, const Pose& expected) const {
    View shown = _ground.compare(*_frame, area);
    for (const Other& other : _others) markOther(other, expected, shown);
    return shown;
}

Look::Pose Look::poseOf(const Other& other) const {
    Pose pose = other.look->_pose;
    pose.centre = other.centre * (1.0 / other.look->_shrinkage);
    if (other.look->_frame != _frame) pose.angle += other.look->expectedTurn();
    return pose;
}

void Look::markOther(const Other& other, const Pose& expected, View& shown) const {
    /// An object as it should look at a pose.
    class Sight {
    public:
        Sight(const Look& look, const Pose& pose, Memory memory)
            : _look(look),
              _light(look, pose),
              _toLook(placementOf(pose).inverse()),
              _memory(memory) {}
        /// From 0 to 1: how far `now` differs from what is there; nothing beside the object.
        std::optional<float> operator()(double x, double y, const Colour& now) const {
            const double u = _toLook.x(x, y);
            const double v = _toLook.y(x, y);
            const Pixel* pixel = _look.ownPixelAt(u, v);
            if (!pixel) return std::nullopt;
            const float usual = _look.noise() + squared(pixel->slopeX) + squared(pixel->slopeY);
            return difference(*pixel, now, _light(u, v), usual, _memory);
        }

    private:
        const Look& _look;
        Light _light;
        Similarity _toLook;
        Memory _memory;
    };

    const double zoom = static_cast<double>(_shrinkage) / other.look->_shrinkage;
    const Pose pose = poseOf(other);
    Pose start = other.look->_start;
    Tone tone = other.look->_tone;
    if (other.look->_frame != _frame) {
        start = moved(start, _groundMotion.zoomed(zoom));
        tone = tone.after(_lightChange);
    }
    const Box box(Similarity(pose.centre * (1 / zoom), pose.angle, pose.scale / zoom),
                  other.look->_size.getWidth() / 2.0, other.look->_size.getHeight() / 2.0);
    const Rectangle area = box.bounds().intersection(shown.area());
    if (planes::isEmpty(area.getSize())) return;
    // Its details look otherwise in pictures of another size.
    Rectangle othersArea = other.look->boxOf(pose).bounds();
    othersArea.grow(1);
    const View shownToOther = View::of(*_frame, othersArea, other.look->_shrinkage, tone);
    const Sight own(*this, expected, Memory::First);
    const Sight others(*other.look, pose, Memory::All);
    // What both have had since the start, such as the gap between neighbours in a row, goes along
    // with both.
    const Similarity toStart = placementOf(_start).after(placementOf(expected).inverse());
    const Similarity toOthersStart = placementOf(start).inverse();
    const auto isShared = [&](double x, double y) {
        const Vector first = toOthersStart(toStart({x, y}) * zoom);
        return other.look->ownPixelAt(first.getX(), first.getY()) != nullptr;
    };
    std::vector<Colour*> marked;
    float both = 0, unlikeOwn = 0, unlikeOther = 0;
    for (int y = area.getY(); y < area.getTop(); ++y) {
        for (int x = area.getX(); x < area.getRight(); ++x) {
            Colour& now = shown.pixel(x, y);
            const double u = (x + 0.5) * zoom;
            const double v = (y + 0.5) * zoom;
            if (!shownToOther.contains(u, v)) continue;
            const auto theirs = others(u, v, shownToOther(u, v));
            if (!theirs) continue;
            // What is on top hides all below it, however the light changes its colours.
            marked.push_back(&now);
            const auto ours = own(x + 0.5, y + 0.5, now);
            if (!ours || isShared(x + 0.5, y + 0.5)) continue;
            ++both;
            unlikeOwn += *ours;
            unlikeOther += *theirs;
        }
    }
    if (both < kLeastCrossing * _pixels.size()) return;
    if (unlikeOther > unlikeOwn + kOnTop * both) return;
    for (Colour* now : marked) (*now)[3] = 2;
}

bool Look::isTaken(const View& shown, const Pose& pose) const {
    return std::ranges::any_of(
        _others, [&](const Other& other) { return shareOn(other, shown, pose) > kMostShared; });
}

float Look::shareOn(const Other& other, const View& shown, const Pose& pose) const {
    const float usual = other.look->usualWeight();
    if (usual == 0) return 0;
    const double zoom = static_cast<double>(_shrinkage) / other.look->_shrinkage;
    const Similarity place = placementOf(pose);
    const Similarity toOther = placementOf(poseOf(other)).inverse();
    float shared = 0, weights = 0;
    for (const Pixel& pixel : _pixels) {
        weights += pixel.weight;
        const Vector there = place({pixel.x, pixel.y});
        const Vector onOther = toOther(there * zoom);
        const Pixel* theirs = other.look->pixelAt(onOther.getX(), onOther.getY());
        if (!theirs || !shown.contains(there.getX(), there.getY())) continue;
        // What the other one hides does not speak for this one anyway.
        if (showsOther(shown(there.getX(), there.getY()))) continue;
        shared += pixel.weight * std::min(1.0F, theirs->weight / usual);
    }
    return weights > 0 ? shared / weights : 0;
}

float Look::usualWeight() const {
    float squares = 0, weights = 0;
    for (const Pixel& pixel : _pixels) {
        squares += pixel.weight * pixel.weight;
        weights += pixel.weight;
    }
    return weights > 0 ? squares / weights : 0;
}

float Look::coverAt(const Vector& centre) const {
    Pose pose = _pose;
    pose.centre = centre * (1.0 / _shrinkage);
    const View shown = _ground.compare(*_frame, boxOf(pose).bounds());
    const Similarity place = placementOf(pose);
    return meanOf(shown, pose, [&](const Pixel& pixel, const Colour& now) {
        const bool isKnown =
            _ground.isKnownAt(place.x(pixel.x, pixel.y), place.y(pixel.x, pixel.y));
        if (showsText(now)) return 0.0F;
        return isKnown ? now[3] : likeness(pixel, now, pose.light);
    });
}

}  // namespace quarnel::vision
