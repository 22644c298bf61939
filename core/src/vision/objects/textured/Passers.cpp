// How a textured object is told from those that cross its way.
//
// Once two have met, their looks hardly tell them apart, and each may turn. But whoever was seen
// elsewhere while the object was seen is not the object. So what has turned off in the object's
// region, or what a lost object is taken for, is followed back in time to before they met.
//
// Others that are tracked themselves need not be followed: where one of them is seen, the object is
// hidden at best.

#include <algorithm>

#include "core/src/vision/objects/textured/GeometryMatch.h"
#include "core/src/vision/objects/textured/Trail.h"
#include "quarnel/vision/TexturedObject.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// How far around the object others are seen, in shares of its shorter side.
constexpr double kMargin = 3;
/// What is remembered: the longer ago, the more frames lie between two memories.
constexpr std::size_t kMostPast = 24;
constexpr unsigned int kLeastInterval = 2;
constexpr unsigned int kAgesPerInterval = 5;
/// Over which the present motion is measured.
constexpr std::size_t kMotionSteps = 3;
/// The same for the way that it went before someone else took its region along.
constexpr std::size_t kWaySteps = 7;

/// In sides: how far off a straight way the object has turned, how near two are that may be taken
/// for one another, and how far apart two are that surely are two.
constexpr double kTurned = 0.5;
constexpr double kNear = 0.4;
constexpr double kApart = 1;
/// The same: how far off the middle of its region the object may be, and what is followed back.
constexpr double kObjectReach = 0.3;
constexpr double kTrailReach = 0.1;

/// In squared grey levels, which hardly tell anything.
constexpr float kNoise = 100;
/// What each moment must say, from 0 to 1, to count.
constexpr float kLeastEvidence = 0.1F;
/// What all must say, to lose the object and not to find it.
constexpr float kEnoughToLose = 0.8F;
constexpr float kEnoughToReject = 0.5F;
/// By how much the evidence falls once the trail is lost.
constexpr float kLostTrail = 0.7F;
/// How much larger one of two regions may be if they hold objects that may be taken for one
/// another.
constexpr double kLikeSize = 2;
/// In sides: how much farther than the other one of two that are in one place is off its way, if it
/// was taken along.
constexpr double kTakenAlong = 0.5;
/// If the two never met, who was elsewhere need not look otherwise than the object did.
constexpr float kUnmetShare = 2.5F;

}  // namespace

void TexturedObject::heedPassers(const std::shared_ptr<const Image>& colours) {
    if (_status == HYPOTHESIS || !_look) return;
    const auto now = std::make_shared<Moment>(*colours, groundPath(), _position, _region.getSize(),
                                              kMargin * shorterSide());
    if (isTracked() && _past.size() > kMotionSteps && _past[kMotionSteps].isSeen) {
        const Past& before = _past[kMotionSteps];
        const Vector place = groundPath().inverse()(_position);
        const Vector motion = (place - before.place) * (1.0 / before.age);
        if (hasTurned(motion)) {
            if (const auto parting = findParting(*now, place, motion)) loseSince(*parting, *now);
        }
    }

    _past.push_front({0, groundPath().inverse()(_position), isTracked(), now});
    for (std::size_t i = 1; i + 1 < _past.size(); ++i) {
        const unsigned int interval = _past[i + 1].age - _past[i - 1].age;
        if (interval > std::max(kLeastInterval, _past[i].age / kAgesPerInterval)) continue;
        _past.erase(_past.begin() + i);
        break;
    }
    if (_past.size() > kMostPast) _past.pop_back();
}

bool TexturedObject::hasTurned(const Vector& motion) const {
    const Vector place = groundPath().inverse()(_position);
    return std::ranges::any_of(_past, [&](const Past& past) {
        const Vector straight = place - motion * past.age;
        return past.isSeen && (straight - past.place).getLength() > kTurned * shorterSide();
    });
}

bool TexturedObject::isOthers(const Vector& position) const {
    return std::ranges::any_of(_others, [&](const Vector& other) {
        return (other - position).getLength() < kNear * shorterSide();
    });
}

bool TexturedObject::isSomeoneElse(const Vector& position, const Image& colours) const {
    if (isOthers(position)) return true;
    if (_past.empty()) return false;
    const Moment now(colours, groundPath(), position, _region.getSize(), shorterSide());
    return findParting(now, groundPath().inverse()(position), std::nullopt).has_value();
}

std::optional<std::size_t> TexturedObject::findParting(const Moment& now, const Vector& place,
                                                       const std::optional<Vector>& motion) const {
    const double side = shorterSide();
    Trail trail(now, place, side, motion);
    trail.ignoreGround(moments());

    std::optional<std::size_t> parting;
    bool haveMet = isTracked();
    float evidence = 0;
    float most = 0;
    for (std::size_t i = 0; i < _past.size() && evidence >= most - kLostTrail; ++i) {
        const Past& past = _past[i];
        const unsigned int age = i > 0 ? _past[i - 1].age : 0;
        if (!trail.follow(*past.moment, truncateTo<int>(1.0 * age - past.age))) break;
        if (!past.isSeen) continue;
        const double distance = (trail.place() - past.place).getLength() / side;
        if (distance < kNear) {
            haveMet = true;
            parting.reset();
        } else if (!parting) {
            parting = i;
        }
        if (distance < kApart) continue;

        const float there = trail.difference(*past.moment, trail.place(), kTrailReach);
        const float then = trail.difference(*past.moment, past.place, kObjectReach);
        // What is still seen there has not come from there.
        const float other = std::min(haveMet ? then : kUnmetShare * then,
                                     trail.change(*past.moment, *_past.front().moment));
        evidence += (other - there) / (other + there + kNoise) - kLeastEvidence;
        most = std::max(most, evidence);
    }
    return most > (isTracked() ? kEnoughToLose : kEnoughToReject) ? parting : std::nullopt;
}

std::vector<const Moment*> TexturedObject::moments() const {
    std::vector<const Moment*> moments;
    for (std::size_t i = 0; i < _past.size(); i += 2) moments.push_back(_past[i].moment.get());
    return moments;
}

void TexturedObject::disownPast(unsigned int age) {
    for (Past& past : _past) {
        if (past.age < age) past.isSeen = false;
    }
}

std::optional<Vector> TexturedObject::placeBefore(unsigned int age) const {
    const auto earlier = std::ranges::lower_bound(_past, age, {}, &Past::age);
    if (earlier == _past.end() || !earlier->isSeen) return std::nullopt;
    if (earlier->age == age) return groundPath()(earlier->place);
    if (earlier == _past.begin() || !std::prev(earlier)->isSeen) return std::nullopt;
    const Past& later = *std::prev(earlier);
    const double share = (1.0 * age - later.age) / (earlier->age - later.age);
    return groundPath()(later.place + (earlier->place - later.place) * share);
}

std::optional<std::size_t> TexturedObject::lastApartFrom(const TexturedObject& other) const {
    const double area = areaOf(_region);
    const double othersArea = areaOf(other._region);
    if (std::max(area, othersArea) > kLikeSize * std::min(area, othersArea)) return std::nullopt;
    const double apart = kApart * std::max(shorterSide(), other.shorterSide());
    for (std::size_t i = 0; i < _past.size(); ++i) {
        const std::optional<Vector> there = other.placeBefore(_past[i].age);
        if (_past[i].isSeen && there &&
            (groundPath()(_past[i].place) - *there).getLength() > apart) {
            return i;
        }
    }
    return std::nullopt;
}

void TexturedObject::heedOthers(const std::vector<TexturedObject*>& objects) {
    _others.clear();
    for (const TexturedObject* other : objects) {
        if (other->isTracked() && lastApartFrom(*other)) _others.push_back(other->_position);
    }
}

Vector TexturedObject::wayOnSince(std::size_t parting) const {
    const Past& last = _past[parting];
    const Past& before = _past[std::min(parting + kWaySteps, _past.size() - 1)];
    const Vector motion = (last.place - before.place) * (1.0 / std::max(1U, before.age - last.age));
    return groundPath()(last.place + motion * last.age);
}

/// One place shows one object: of two that are both taken to be there, the one that has left its
/// way was taken along by the other.
void TexturedObject::partFrom(const TexturedObject& other) {
    const double side = std::min(shorterSide(), other.shorterSide());
    if (!isTracked() || !other.isTracked() ||
        (_position - other._position).getLength() > kNear * side) {
        return;
    }
    const std::optional<std::size_t> parting = lastApartFrom(other);
    const std::optional<std::size_t> othersParting = other.lastApartFrom(*this);
    if (!parting || !othersParting || *parting == 0) return;
    const Vector expected = wayOnSince(*parting);
    const double astray = (expected - _position).getLength();
    const double othersAstray = (other.wayOnSince(*othersParting) - other._position).getLength();
    // Where it has turned by itself, only the ground is left on its way.
    if (astray < othersAstray + kTakenAlong * side || !mayBeAt(expected)) return;
    Past now = _past.front();
    _past.pop_front();
    loseSince(*parting - 1, *now.moment);
    now.isSeen = false;
    _past.push_front(now);
    _trackConfidence = 0;
}

/// Forgets what was learnt since the object and someone else were last seen apart.
void TexturedObject::loseSince(std::size_t parting, const Moment& now) {
    const Past& last = _past[parting];
    const Past& before = _past[std::min(parting + kWaySteps, _past.size() - 1)];
    Vector motion = (last.place - before.place) * (1.0 / std::max(1U, before.age - last.age));
    Vector place = last.place + motion * last.age;

    // It may be seen where it went on.
    const Vector taken = groundPath().inverse()(_position);
    Trail trail(*last.moment, last.place, shorterSide(), motion);
    trail.ignoreGround(moments());
    bool isFollowed = true;
    for (std::size_t i = parting; i > 0 && isFollowed; --i) {
        isFollowed = trail.follow(*_past[i - 1].moment,
                                  truncateTo<int>(1.0 * _past[i].age - _past[i - 1].age));
    }
    if (isFollowed && trail.follow(now, truncateTo<int>(_past.front().age)) &&
        (trail.place() - taken).getLength() > kNear * shorterSide() &&
        trail.difference(now, trail.place(), kTrailReach) <
            trail.difference(now, taken, kObjectReach)) {
        place = trail.place();
        motion = trail.motion();
    }

    disownPast(last.age);
    std::erase_if(_memories, [&](const Memory& memory) { return memory.age < last.age; });
    if (!_memories.empty()) recall(_memories.front());
    loseAt(groundPath()(place), groundPath()(place + motion) - groundPath()(place));
}

}  // namespace quarnel::vision
