#include "core/src/vision/objects/rigid/Look.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <utility>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/rigid/Outline.h"
#include "core/src/vision/objects/rigid/Palette.h"

namespace quarnel::vision {
namespace {

using namespace objects;

/// The side of a square as large as the largest pictures of objects.
constexpr double kSide = 36;
/// Squared grey levels, which the noise in a plain object stays below.
constexpr float kNoise = 150;
/// The same for what coding and blur make of a small one, as a multiple of its usual change.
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
/// The share of the usual evidence that leaves no doubt.
constexpr double kOrdinaryEvidence = 0.5;
constexpr double kInitialEvidence = 0.15;
/// The share of the usual likeness below which the object may be farther away: one that slowly
/// leaves the ground in its first box can be taken for still standing there.
constexpr double kFading = 0.9;
/// In pixels from the box to the ground that is looked at there.
constexpr double kMargin = 2.5;
/// In pixels around the box: where a plain object would show that it is not all in it.
constexpr int kOutside = 3;
constexpr double kMostChangeAround = 0.5;
/// In pixels a frame: what moves less over the ground may be a part of it.
constexpr double kStanding = 1;
/// In pixels, after which the ground in its first box can be told from the object.
constexpr double kLeastMotion = 1.5;
/// An object has not moved if more of what that would have uncovered still shows it. Some of that
/// may be ground in its box, which always stays.
constexpr float kLeastStanding = 0.67;
/// How many times better it must explain what is seen that an edge goes along with the object than
/// that it stays on the ground.
constexpr double kGoesAlong = 2;
/// The share of an object that may look otherwise than at first while it stands where it was.
constexpr float kMostChanged = 0.25;
/// The share of an object that must look more like itself than like the ground: over the last few
/// frames, and when it is found again.
constexpr float kLeastDistinction = 0.25;
constexpr float kSureDistinction = 0.5;
/// An object that was less distinct may still be there when it is no longer found.
constexpr float kFaint = 0.5;
/// In squared grey levels: what differs by less from the object looks just like it.
constexpr float kSameLook = 12;
/// The share of the object that must have been seen on known ground to tell how much is there.
constexpr float kLeastTold = 0.25;
/// How far what has stayed where the object was at first is taken for the ground.
constexpr float kStaying = 0.9;
/// The share of what is beside the object. A colour that more of it shows may be that of the ground
/// below the object, too.
constexpr float kMostBeside = 0.05;
/// Squared grey levels, which the details of dull ground and of plain objects stay below.
constexpr float kDull = 50;
constexpr float kLeastWeight = 0.02;
constexpr int kMostSeen = 15;
/// The same, for the lasting weight.
constexpr int kMostLasting = 60;
/// How fast the latest look follows what is seen.
constexpr float kRenewal = 0.2;
/// After fewer frames without the object, it may have changed and may have others beside it. Later,
/// that would rather be something else.
constexpr int kLost = 4;
/// After so many, it has left the place where it was last seen.
constexpr int kLongLost = 10;

/// The share of what two objects have in common that must differ more from the other to tell that
/// this one is on top.
constexpr float kOnTop = 0.1F;
/// The share of an object that another must newly cover to cross it. Neighbours in a dense row just
/// touch, as their places and outlines are not exact to the pixel.
constexpr float kLeastCrossing = 0.05F;
/// The share of an object that may seem to lie on another one, as that is not exact either.
constexpr float kMostShared = 0.3F;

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

Size shrunk(const Size& size, int shrinkage) {
    return Size(std::ceil(size.getWidth() / static_cast<double>(shrinkage)),
                std::ceil(size.getHeight() / static_cast<double>(shrinkage)));
}

/// Compares colours with what is seen, in the light that suits them best.
class LitColours {
public:
    void add(const Colour& colour, const Colour& now, float weight) {
        _weights += weight;
        _own += weight * squared(colour);
        _seen += weight * squared(now);
        _both += weight * (colour * now).head<3>().mean();
    }
    double light() const { return _own > 0 ? _both / _own : 1; }
    /// In squared grey levels.
    double error() const { return _weights > 0 ? (_seen - _both * light()) / _weights : 0; }

private:
    double _weights = 0, _own = 0, _seen = 0, _both = 0;
};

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
    visitRim(shown, _pose, [&](const Colour& colour) { _firstRim.push_back(colour); });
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

float Look::tolerance(float light) const {
    const float noise = std::max(kNoise, kNoisePerChange * _usualChange);
    const float own =
        std::max({kVarianceShare * _variance, std::min(noise, kVarianceShare * _contrast),
                  kContrastShare * _contrast});
    // In brighter light, a dark object would look like anything, whereas the ground in a loose box
    // really differs by more.
    const float most = _fit == Fit::Loose ? light : std::min(1.0F, light);
    return std::max(own * most * most, std::min(kNoise, _ground.change()));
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
            const float usual = std::max(kNoise, kNoisePerChange * _look._usualChange) +
                                squared(pixel->slopeX) + squared(pixel->slopeY);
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

Look::Found Look::find(const std::vector<Vector>& starts, double reach, double farthest) {
    reach = std::max(kLeastReach, reach / _shrinkage);
    Pose pose;
    Match best{-1};
    float known = 0;
    const bool isLost = _missed >= kLost;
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

template <typename Measure>
float Look::meanOf(const View& shown, const Pose& pose, const Measure& measure) const {
    const Similarity place = placementOf(pose);
    float sum = 0, weights = 0;
    for (const Pixel& pixel : _pixels) {
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        if (!shown.contains(x, y)) continue;
        sum += pixel.weight * measure(pixel, shown(x, y));
        weights += pixel.weight;
    }
    return weights > 0 ? sum / weights : 0;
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
    visitRim(shown, pose, [&](const Colour& colour) {
        if (!showsOther(colour)) rim.add(colour, 1);
    });
    return !rim.isEmpty() && distance(here, rim) < distance(here, own);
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
    float changedAround = 0;
    std::size_t count = 0;
    visitRim(shown, _start, [&](const Colour& now) {
        if (count < _firstRim.size()) {
            changedAround += squared(now - _firstRim[count] * light) > kNoise;
        }
        ++count;
    });
    return count == _firstRim.size() && count > 0 && changed > kMostChanged + changedAround / count;
}

void Look::wait(const Vector& centre) {
    Pose pose = _pose;
    pose.centre = centre * (1.0 / _shrinkage);
    _ground.learn(_frame, boxOf(pose));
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

Look::Light::Light(const Look& look, const Pose& pose) : _mean(static_cast<float>(pose.light)) {
    if (look._isAtEdge) {
        _edge = &*look._edge;
        _toShades = placementOf(look._start).inverse().after(placementOf(pose));
        return;
    }
    if (look._shades.areEven() || look._missed >= kLost) return;
    const Pixel& first = look._pixels.front();
    _shades = &look._shades;
    _toShades = Similarity({-first.x, -first.y})
                    .after(placementOf(look._pose).inverse().after(placementOf(pose)));
}

int Look::columns() const {
    const Pixel& first = _pixels.front();
    const int columns = truncateTo<int>(_pixels.back().x - first.x + 1.5);
    const int rows = truncateTo<int>(_pixels.back().y - first.y + 1.5);
    return static_cast<std::size_t>(columns) * rows == _pixels.size() ? columns : 0;
}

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
    if (onGround.error() <= std::max<double>(kNoise, kGoesAlong * onObject.error())) return;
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
        parts.push_back(
            {.own = pixel.colour,
             .now = now,
             .weight = _ground.isKnownAt(x, y) && !showsOther(now) ? pixel.weight * now[3] : 0,
             .expected = light(pixel.x, pixel.y)});
    }
    const float mean = _shades.learn(parts, columns);
    if (!_shades.areEven()) pose.light = mean;
}

float Look::coverOf(const Pixel& pixel, const Similarity& fromStart) const {
    const Pixel* own = pixelAt(fromStart.x(pixel.x, pixel.y), fromStart.y(pixel.x, pixel.y));
    return own && squared(own->colour - pixel.colour) < kNoise ? own->weight : 0;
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

template <typename Visit>
void Look::visitRim(const View& shown, const Pose& pose, const Visit& visit) const {
    const Similarity place = placementOf(pose);
    const double right = _size.getWidth() / 2.0 + kMargin;
    const double down = _size.getHeight() / 2.0 + kMargin;
    const auto visitAt = [&](double x, double y) {
        const double u = place.x(x, y);
        const double v = place.y(x, y);
        if (shown.contains(u, v)) visit(shown(u, v));
    };
    for (double x = -right; x <= right; ++x) {
        visitAt(x, -down);
        visitAt(x, down);
    }
    for (double y = -down; y <= down; ++y) {
        visitAt(-right, y);
        visitAt(right, y);
    }
}

Colour Look::rimOf(const View& shown, const Pose& pose) const {
    Colour sum = Colour::Zero();
    int count = 0;
    visitRim(shown, pose, [&](const Colour& colour) {
        sum += colour;
        // Beside another object, it still ends there.
        if (showsOther(colour)) sum[3] -= colour[3];
        ++count;
    });
    return sum / std::max(1, count);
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
    std::vector<Colour> rim;
    visitRim(shown, pose, [&](const Colour& colour) { rim.push_back(colour); });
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
    if (_missed < kLost &&
        match(shown, best, stride).evidence < kOrdinaryEvidence * _usualEvidence) {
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
