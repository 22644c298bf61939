// How a textured object comes back from what has slid over it and taken its region along.
//
// While something as large and as dark hides an object, the two can hardly be told apart. Once it
// has passed, though, there are two of them: one in the region, and one where the object would be
// if it had gone on as before. Where an object has really turned or stopped, only the ground is
// seen there.
//
// What crosses its way may also take the region along at once. If something is still seen on the
// old way then, the object is lost, and sought there.

#include <algorithm>

#include "core/src/vision/objects/rigid/Look.h"
#include "core/src/vision/objects/textured/GeometryMatch.h"
#include "core/src/vision/objects/textured/View.h"
#include "quarnel/vision/TexturedObject.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// Between two memories, at the most: in frames, and how far the object goes in shares of its
/// shorter side.
constexpr unsigned int kInterval = 8;
constexpr double kStride = 0.5;
/// A slow cover takes that many to pass.
constexpr std::size_t kMostMemories = 16;
/// Over which the speed is measured.
constexpr std::size_t kSpeedMemories = 3;

/// How far the region must have left the object's way, in shares of its shorter side, and how far
/// it may have: what is farther off has not just parted from it, and is someone else.
constexpr double kAstray = 0.5;
constexpr double kFarthest = 2.2;
/// How far around that way the object is sought, and how well two memories must agree on it.
constexpr double kReach = 0.3;
constexpr int kFewestAgreeing = 2;
constexpr std::size_t kMostPlaces = 3;

/// What leaves no doubt: the likeness of what stands to its view, and how surely its look is found
/// and how much of it.
constexpr double kUnchanged = 0.8;
constexpr double kLeastConfidence = 0.56;
constexpr double kWhole = 0.7;
/// Compared with what is in the region: that too looks like the object, whose look learns from it.
constexpr double kAsConfident = 0.8;
/// The frames in a row that must show it, and those that suffice if nothing moves.
constexpr unsigned int kFewestGlimpses = 2;
constexpr unsigned int kMostGlimpses = 30;
/// How far, in shares of its shorter side, the object would have gone meanwhile, or its region off
/// that way, to tell whether what they show goes its way.
constexpr double kTellingWay = 0.15;

/// The last steps, and those before them, which tell the object's way.
constexpr std::size_t kLastSteps = 5;
constexpr std::size_t kStepsBefore = 6;
/// In shares of its shorter side: how far it goes in the last steps, at least, and how far off its
/// way nothing gets in them by itself.
constexpr double kLeastWay = 0.25;
constexpr double kSharpestTurn = 1.2;
/// The share of it that hides the ground there, at least, if it is still on its way.
constexpr float kLeastCover = 0.15F;

}  // namespace

void TexturedObject::lookBehind(const Image& frame) {
    if (_status == HYPOTHESIS || !_look) return;
    for (Memory& memory : _memories) memory.age += _frames;
    for (Step& step : _way) step.age += _frames;
    if (!isTracked()) return _way.clear();
    _way.push_front({0, groundPath().inverse()(_position)});
    if (_way.size() > kLastSteps + kStepsBefore + 1) _way.pop_back();
    if (const auto expected = leftWay(frame)) {
        const Step& turn = _way[kLastSteps];
        disownPast(turn.age);
        return loseAt(*expected, (*expected - groundPath()(turn.place)) * (1.0 / turn.age));
    }

    const std::optional<Glimpse> found = findBehind(frame);
    _glimpses = found ? _glimpses + 1 : 0;
    _firstGlimpse.age += _frames;
    if (_glimpses == 1) {
        _firstGlimpse = {0, groundPath().inverse()(found->position)};
        _takenThen = groundPath().inverse()(_position);
    }
    if (_glimpses >= kFewestGlimpses) {
        const std::optional<bool> isItself = goesItsWay(*found);
        if (isItself == true) return comeBackTo(found->position);
        if (isItself == false) _glimpses = 0;
    }

    if (_memories.empty() || _memories.front().age >= kInterval ||
        (groundPath()(_memories.front().place) - _position).getLength() > kStride * shorterSide()) {
        _memories.push_front({0, groundPath().inverse()(_position), _angle - _groundTurn,
                              _scale / _groundGrowth, _view});
        if (_memories.size() > kMostMemories) _memories.pop_back();
    }
}

bool TexturedObject::mayBeAt(const Vector& position) const {
    return _look->coverAt(position) >= kLeastCover;
}

std::optional<Vector> TexturedObject::leftWay(const Image& frame) const {
    if (_way.size() <= kLastSteps + kStepsBefore) return std::nullopt;
    const Step& turn = _way[kLastSteps];
    const Step& before = _way.back();
    const Vector speed = (turn.place - before.place) * (1.0 / (before.age - turn.age));
    const Vector expected = groundPath()(turn.place + speed * turn.age);
    const double way = (expected - groundPath()(turn.place)).getLength();
    const double astray = (expected - _position).getLength();
    if (way < kLeastWay * shorterSide() || astray < kSharpestTurn * shorterSide()) {
        return std::nullopt;
    }
    // Where it has turned or stopped by itself, only the ground is left there.
    if (!mayBeAt(expected)) return std::nullopt;
    // A jerk of the camera over dull ground looks like a turn, too.
    const bool isItself = std::ranges::any_of(_memories, [&](const Memory& memory) {
        return memory.age > turn.age && likenessAt({_position}, frame, memory.view) > kUnchanged;
    });
    return isItself ? std::nullopt : std::optional(expected);
}

/// Forgets the points, which may be those of what took the region along.
void TexturedObject::loseAt(const Vector& position, const Vector& ownMotion) {
    _ownMotion = ownMotion;
    startCoasting(position);
    _status = SEARCHING;
    _searchingCount = 1;
    _blobPoints.clear();
    _cornerPoints.clear();
    _hypothesis.reset();
    moveTo(position);
    _way.clear();
    _glimpses = 0;
}

Vector TexturedObject::speedAt(std::size_t index) const {
    const Memory& memory = _memories[index];
    const Memory& earlier = _memories[std::min(index + kSpeedMemories, _memories.size() - 1)];
    return (memory.place - earlier.place) * (1.0 / std::max(1U, earlier.age - memory.age));
}

Vector TexturedObject::placeSince(std::size_t index) const {
    const Memory& memory = _memories[index];
    return groundPath()(memory.place + speedAt(index) * memory.age);
}

auto TexturedObject::findBehind(const Image& frame) const -> std::optional<Glimpse> {
    const auto isApart = [&](const Vector& place) {
        const double distance = (place - _position).getLength() / shorterSide();
        return distance >= kAstray && distance <= kFarthest;
    };
    std::vector<Vector> expected;
    for (std::size_t i = 0; i + 1 < _memories.size(); ++i) expected.push_back(placeSince(i));

    std::vector<Glimpse> places;
    for (std::size_t i = 0; i < expected.size(); ++i) {
        const Vector& place = expected[i];
        const auto isNear = [&](const Vector& other) {
            return (place - other).getLength() < kReach * shorterSide();
        };
        if (!isApart(place) || isOthers(place) || !Rectangle(0, 0, _imageSize).contains(place) ||
            std::ranges::count_if(expected, isNear) < kFewestAgreeing) {
            continue;
        }
        const Memory& memory = _memories[i];
        const Placement then{place, memory.angle + _groundTurn - _angle,
                             memory.scale * _groundGrowth / _scale};
        if (likenessAt(then, frame, memory.view) > kUnchanged) {
            return Glimpse{place, speedAt(i)};
        }
        if (places.size() < kMostPlaces &&
            std::ranges::none_of(places, isNear, &Glimpse::position) && mayBeAt(place)) {
            places.push_back({place, speedAt(i)});
        }
    }
    if (places.empty()) return std::nullopt;

    Look look(*_look);
    const Look::Found here = look.find({_position}, kReach * shorterSide());
    const double least = std::max(kLeastConfidence, kAsConfident * here.presence * here.likeness);
    for (const auto& [place, way] : places) {
        const Look::Found found = look.find({place}, kReach * shorterSide());
        if (found.presence * found.likeness > least && found.wholeness > kWhole &&
            isApart(found.pose.centre) && !isOthers(found.pose.centre)) {
            return Glimpse{found.pose.centre, way};
        }
    }
    return std::nullopt;
}

/// What comes towards the object may look like it, too, once the two have passed. Only once the
/// object or what has its region has gone some way, whatever the frame rate, does it show whether
/// what was seen goes on as the object did.
std::optional<bool> TexturedObject::goesItsWay(const Glimpse& glimpse) const {
    const auto toGround = groundPath().inverse();
    const Vector way = glimpse.way * _firstGlimpse.age;
    const Vector parted = toGround(_position) - _takenThen - way;
    const double telling = std::max(way.getLength(), parted.getLength());
    if (telling < kTellingWay * shorterSide() && _glimpses < kMostGlimpses) return std::nullopt;
    const Vector gone = toGround(glimpse.position) - _firstGlimpse.place;
    return (gone - way).getLength() < std::max(telling, kTellingWay * shorterSide()) / 2;
}

/// Forgets all that may have been learnt from the cover.
void TexturedObject::comeBackTo(const Vector& position) {
    const auto isFromCover = [&] {
        return (placeSince(0) - position).getLength() > kAstray * shorterSide();
    };
    while (_memories.size() > 1 && isFromCover()) _memories.pop_front();
    const Memory& memory = _memories.front();
    recall(memory);
    disownPast(memory.age);
    _ownMotion = (position - groundPath()(memory.place)) * (1.0 / std::max(1U, memory.age));
    _blobPoints.clear();
    _cornerPoints.clear();
    _hypothesis.reset();
    moveTo(position);
    _viewGround = position;
    _glimpses = 0;
    _way.clear();
}

void TexturedObject::recall(const Memory& memory) {
    _angle = memory.angle + _groundTurn;
    _scale = memory.scale * _groundGrowth;
    _meanView = _view = memory.view;
}

}  // namespace quarnel::vision
