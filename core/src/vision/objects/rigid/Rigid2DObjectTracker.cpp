#include "quarnel/vision/Rigid2DObjectTracker.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/rigid/BurnedInText.h"
#include "core/src/vision/objects/rigid/CameraPath.h"
#include "core/src/vision/objects/rigid/GroundMotion.h"
#include "core/src/vision/objects/rigid/LightChange.h"
#include "core/src/vision/objects/rigid/Look.h"
#include "core/src/vision/objects/rigid/Outline.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// The side of the search for an object whose speed is unknown, in object sizes.
constexpr double kBlindSearch = 16;
// Around the places where it may be, in shares of the shorter side.
constexpr double kReach = 0.08;
constexpr double kBlindReach = 0.6;
/// How much farther for each frame in which it was missed, and at the most.
constexpr double kReachGrowth = 0.2;
constexpr double kMostReach = 3;
/// The same while its speed is known well: what else is near may look like it.
constexpr double kSurerReachGrowth = 0.25;
/// How far it may leave its way, as a share of that.
constexpr double kVeer = 0.3;
/// How far the confidence that is asked for rises to 1 in each frame without the object, and at the
/// most.
constexpr double kStrictness = 0.1;
constexpr double kMostStrictness = 0.5;

/// A lost object is reported once it was seen again: in another frame for each so many without it,
/// up to a few.
constexpr unsigned int kMissesPerSighting = 7;
constexpr unsigned int kMostSightings = 4;
// How far it may have left its way meanwhile: as a share of that, and of the shorter side.
constexpr double kMostVeer = 0.7;
constexpr double kMostDrift = 0.5;
/// In shorter sides, however long it was lost: the farther, the more there is that looks like it.
constexpr double kFarthest = 3;
/// What else looks like a lost object is a rival unless it is so many times as far from where the
/// object is expected.
constexpr double kRivalry = 3;
/// The share of the likeness that makes a rival.
constexpr double kAlike = 0.7;
/// How far they are sought to each side, in double sides of the object.
constexpr int kNeighbours = 2;

/// In usual steps, beyond which the time between two frames may be wrong.
constexpr double kLongStep = 4;
/// The same after a standstill.
constexpr double kFrameStep = 1.5;

/// The overlap of the regions of one thing that is tracked twice, or of a part of it.
constexpr double kSameThing = 0.8;

/// The share of an object that tells something of its speed.
constexpr double kLeastSeen = 0.1;

/// Nothing if it fails.
std::shared_ptr<Image> converted(const Image& frame, Image::ColorSpaceEnum space) {
    const auto copy = std::make_shared<Image>();
    return !planes::isEmpty(frame) && frame.convert(*copy, space) ? copy : nullptr;
}

/// Of the same shape.
bool areSame(const Image& a, const Image& b) {
    for (unsigned int y = 0; y < a.getHeight(); ++y) {
        if (std::memcmp(planes::row(a, y), planes::row(b, y), planes::rowLength(a)) != 0) {
            return false;
        }
    }
    return true;
}

double sideOf(const TrackedObject& object) {
    return std::min(object.getRegion().getWidth(), object.getRegion().getHeight());
}

double areaOf(const Rectangle& region) {
    return static_cast<double>(region.getWidth()) * region.getHeight();
}

/// As a share of the smaller one.
double overlap(const Rectangle& a, const Rectangle& b) {
    return areaOf(a.intersection(b)) / std::min(areaOf(a), areaOf(b));
}

Rectangle around(const Vector& centre, double width, double height) {
    return {truncateTo<int>(centre.getX() - width / 2), truncateTo<int>(centre.getY() - height / 2),
            Size(truncateTo<unsigned int>(width), truncateTo<unsigned int>(height))};
}

}  // namespace

bool Rigid2DObjectTracker::initialize(const Image& firstFrame) {
    _frame = _previousFrame = converted(firstFrame, Image::RGB24);
    _greyFrame = _frame ? converted(*_frame, Image::GREYSCALE) : nullptr;
    _camera = std::make_shared<CameraPath>();
    _text = std::make_shared<BurnedInText>();
    _initialized =
        _correlator.initialize(ImageCorrelator::CORRELATION_COEFFICIENT, ImageCorrelator::SAME) &&
        _greyFrame;
    _isReversed = false;
    if (_initialized) _settings = {};
    return _initialized;
}

void Rigid2DObjectTracker::setConfidenceThreshold(double threshold) {
    _settings.confidenceThreshold = std::clamp(threshold, 0.0, 1.0);
}

bool Rigid2DObjectTracker::track(Rigid2DObject& object, const Image& frame, double deltaT) {
    if (!_initialized || !object.isInitialized()) return false;
    return deltaT == 0 || checks::guarded([&] { return track(std::list{&object}, frame, deltaT); });
}

bool Rigid2DObjectTracker::track(const std::list<Rigid2DObject*>& objects, const Image& frame,
                                 double deltaT) {
    return checks::guarded(
        [&] { return track(objects, frame, std::list(objects.size(), deltaT)); });
}

bool Rigid2DObjectTracker::track(const std::list<Rigid2DObject*>& objects, const Image& frame,
                                 const std::list<double>& deltaTs) {
    if (!_initialized || objects.size() != deltaTs.size()) return false;
    return checks::guarded([&] {
        if (!turnTo(frame, objects)) return false;
        auto deltaT = deltaTs.begin();
        for (auto object = objects.begin(); object != objects.end(); ++object, ++deltaT) {
            const bool isDone = std::find(objects.begin(), object, *object) != object;
            if (*object && !isDone && !trackOne(**object, *deltaT, objects)) return false;
        }
        return true;
    });
}

/// The same frame may come again, with objects that have calls of their own, or while a stream
/// stands still.
bool Rigid2DObjectTracker::turnTo(const Image& picture, const std::list<Rigid2DObject*>& objects) {
    const auto frame = converted(picture, Image::RGB24);
    if (!frame || frame->getSize() != _frame->getSize()) return false;
    if (_isReversed) reverse(*frame);
    const auto grey = converted(*frame, Image::GREYSCALE);
    if (!grey) return false;
    if (areSame(*grey, *_greyFrame)) {
        const bool isRepeated = std::ranges::any_of(objects, [&](const Rigid2DObject* object) {
            return object && object->_look && object->_look->frame() == _frame;
        });
        // New objects have been marked in it since.
        if (isRepeated) _previousFrame = _frame;
        return true;
    }
    if (isReversed(*_greyFrame, *grey)) {
        _isReversed = !_isReversed;
        reverse(*frame);
        reverse(*grey);
    }
    const Similarity motion = groundMotion(*_greyFrame, *grey);
    _camera = std::make_shared<CameraPath>(
        *_camera, _frame, CameraChange{motion, lightChange(*_frame, *frame, motion)});
    _text = std::make_shared<BurnedInText>(*_text, *grey, motion);
    std::vector<Rectangle> places;
    for (const Rigid2DObject* object : objects) {
        if (object) places.push_back(object->getRegion());
    }
    _previousFrame = std::exchange(_frame, _text->cutFrom(frame, places));
    _greyFrame = grey;
    return true;
}

/// Where two of them cross, the one below would go along with the one on top.
void Rigid2DObjectTracker::separate(Rigid2DObject& object, double deltaT,
                                    const std::list<Rigid2DObject*>& objects) const {
    std::vector<Look::Other> others;
    for (const Rigid2DObject* other : objects) {
        if (!other || other == &object || !other->_look) continue;
        if (object._course.moveCount == 0 && overlap(object._region, other->_region) > kSameThing) {
            object._look->join(*other->_look);
        }
        if (other->_course.searchingCount > 0 || object._look->isJoined(*other->_look)) continue;
        Vector place = other->_position;
        if (other->_look->frame() != _frame) {
            if (other->_course.correction == Vector()) place = cameraFor(*other).motion(place);
            place = place + other->_course.velocity * deltaT;
        }
        others.push_back({other->_look.get(), place});
    }
    object._look->setOthers(std::move(others));
}

CameraChange Rigid2DObjectTracker::cameraFor(const Rigid2DObject& object) const {
    const std::shared_ptr<const Image>& frame = object._look->frame();
    return frame == _frame ? CameraChange() : _camera->since(frame);
}

bool Rigid2DObjectTracker::trackOne(Rigid2DObject& object, double deltaT,
                                    const std::list<Rigid2DObject*>& objects) {
    if (!object.isInitialized() || !std::isfinite(deltaT)) return false;
    if (!object._template.captured) {
        object._templateImage = converted(*_previousFrame, Image::GREYSCALE);
        if (!object._templateImage) return false;
        const Rectangle& region = object._template.region;
        BurnedInText::restore(*_previousFrame, region);
        object._look = std::make_unique<Look>(
            _previousFrame,
            completed(*_previousFrame, region, Look::shrinkageFor(region.getSize())),
            object._template.anchor);
        object._template.captured = true;
    }
    if (deltaT == 0) return true;
    Rigid2DObject::Course& course = object._course;
    const Vector correction = course.correction;
    const bool isCorrected = correction != Vector();
    if (object._look->frame() == _frame && course.wasMeasured() && course.searchingCount == 0 &&
        !isCorrected) {
        course.standstill += deltaT;
        return true;
    }
    const auto [camera, tone] = cameraFor(object);
    object.moveWithGround(object._look->follow(
        _frame,
        isCorrected ? camera.taking(object._position - correction, object._position) : camera,
        tone));
    deltaT = likelyStep(object, deltaT);
    course.standstill = 0;
    object.predict(deltaT);
    separate(object, deltaT, objects);

    const Search search = planSearch(object, deltaT);
    object._searchRegion = visiblePart(search.region, object);
    if (object._searchRegion.getWidth() < object._template.region.getWidth() ||
        object._searchRegion.getHeight() < object._template.region.getHeight()) {
        object._trackConfidence = 0;
        object.movePosition(object._expectedPosition, /*seen=*/0);
        return true;
    }

    const std::optional<Candidate> peak = choosePeak(object, *_greyFrame, search);
    if (!peak) return false;
    place(object, *peak, search);
    return true;
}

/// Where recordings are joined or begin anew, the times jump, but the objects go on as before. A
/// stream that has stood still may do so, too, or leave out what it has missed.
double Rigid2DObjectTracker::likelyStep(const Rigid2DObject& object, double deltaT) const {
    const Rigid2DObject::Course& course = object._course;
    const double usual = course.usualStep;
    const double longest = (course.standstill > 0 ? kFrameStep : kLongStep) * usual;
    deltaT += course.standstill;
    if (!course.isSpeedKnown() || std::abs(deltaT) <= longest) return deltaT;
    const double side = sideOf(object);
    const auto placeAfter = [&](double time) { return object._position + course.velocity * time; };
    const Vector expected = placeAfter(deltaT);
    const Vector usually = placeAfter(usual);
    const double doubt = std::min(kFarthest * side, kVeer * (expected - usually).getLength());
    for (const auto& [start, reach] : {std::pair(expected, doubt), std::pair(usually, 0.0)}) {
        Look look(*object._look);
        look.lookBack();
        const Look::Found found = look.find({start}, kBlindReach * side + reach);
        if (found.presence * found.usualLikeness < _settings.confidenceThreshold) continue;
        const bool isUsual = squaredDistance(found.pose.centre, usually) <=
                             squaredDistance(found.pose.centre, expected);
        return isUsual ? usual : deltaT;
    }
    return deltaT;
}

/// An object that is expected in the frame is sought there even if a part of it sticks out.
Rectangle Rigid2DObjectTracker::visiblePart(const Rectangle& region,
                                            const Rigid2DObject& object) const {
    const Rectangle frame = planes::bounds(*_frame);
    const Rectangle part = region.intersection(frame);
    const Rectangle box = centredOn(object._expectedPosition, object._template.region.getSize());
    if (!frame.contains(object._expectedPosition) || box.getWidth() > frame.getWidth() ||
        box.getHeight() > frame.getHeight()) {
        return part;
    }
    const int right = static_cast<int>(frame.getWidth() - box.getWidth());
    const int top = static_cast<int>(frame.getHeight() - box.getHeight());
    return part.union_(
        {std::clamp(box.getX(), 0, right), std::clamp(box.getY(), 0, top), box.getSize()});
}

/// How far it may be from where it is expected.
double Rigid2DObjectTracker::reachFor(const Rigid2DObject& object) {
    const Rigid2DObject::Course& course = object._course;
    const unsigned int missed = course.searchingCount;
    double reach = std::min(kMostReach, kBlindReach * (1 + kReachGrowth * missed));
    if (course.isSpeedKnown()) reach = std::min(reach, kReach + kSurerReachGrowth * missed);
    return reach * sideOf(object);
}

/// It cannot have gone much farther from there than its speed allows.
double Rigid2DObjectTracker::farthestFor(const Rigid2DObject& object) {
    const Rigid2DObject::Course& course = object._course;
    return kVeer * course.velocity.getLength() * course.elapsedTime + 1.5 * reachFor(object);
}

/// The template finds the object again, and its lasting look says exactly where.
void Rigid2DObjectTracker::place(Rigid2DObject& object, const Candidate& peak,
                                 const Search& search) const {
    const Rigid2DObject::Course& course = object._course;
    const double reach = reachFor(object);
    std::vector<Vector> starts{object._expectedPosition};
    const double farthest = std::min(farthestFor(object), kFarthest * sideOf(object));
    if (!course.wasMeasured() || (peak.position - starts[0]).getLength() < farthest) {
        starts.push_back(peak.position);
    }
    if (object._sighting.count > 0) starts.push_back(object._sighting.expected);
    object._look->lookBack();
    const Look::Found found = object._look->find(starts, reach, sideOf(object) / 2);

    Rigid2DObject::Scores& scores = object._scores;
    scores = assess(object, found.pose.centre, found.presence, search).scores;
    scores.forwardBackward = peak.scores.forwardBackward;
    scores.tracking = found.usualLikeness;
    object._trackConfidence = scores.product();
    // Of many places that are searched for a lost object, one may look like it by chance.
    const double least = std::lerp(_settings.confidenceThreshold, 1.0,
                                   std::min(kMostStrictness, kStrictness * course.searchingCount));
    const bool isSeen = object._trackConfidence >= least && !object._look->isGround(found.pose);
    if (isSeen) {
        addSighting(object, found.pose.centre);
    } else {
        object._sighting = {};
    }
    bool isFound = isSeen && isCertain(object);
    if (isFound && hasRival(object, found.pose.centre)) {
        isFound = false;
        object._course.hasRivals = true;
        object._sighting = {};
    }
    if (isFound) {
        object._sighting = {};
        object._look->learn(found.pose);
        // What is left of an object that is being hidden hardly tells its speed.
        const double seen = found.wholeness > 0 ? found.wholeness : 1;
        accept(object, found.pose.centre, std::clamp(seen, kLeastSeen, 1.0));
    } else {
        // However well something scores, it was not taken for the object.
        object._trackConfidence =
            std::min(object._trackConfidence, std::nextafter(_settings.confidenceThreshold, 0.0));
        object.movePosition(object._expectedPosition, /*seen=*/0);
        object._bestPosition = peak.position;
    }
}

/// Whether the object may have gone from one place to another in that time, by its speed so far.
bool Rigid2DObjectTracker::isOnItsWay(const Rigid2DObject& object, const Vector& from,
                                      const Vector& to, double time) {
    if (!object._course.isSpeedKnown()) return true;
    const Vector way = object._expectedVelocity * time;
    return (to - from - way).getLength() <=
           kMostVeer * way.getLength() + kMostDrift * sideOf(object);
}

void Rigid2DObjectTracker::addSighting(Rigid2DObject& object, const Vector& position) {
    Rigid2DObject::Sighting& sighting = object._sighting;
    if (sighting.count == 0 ||
        !isOnItsWay(object, sighting.first, position, sighting.elapsedTime)) {
        sighting = {.first = position};
    }
    ++sighting.count;
    sighting.expected = position;
}

/// Something else may look like an object that was lost, but hardly goes on as that went.
bool Rigid2DObjectTracker::isCertain(const Rigid2DObject& object) {
    const Rigid2DObject::Course& course = object._course;
    if (course.searchingCount == 0) return true;
    const unsigned int needed =
        std::min(kMostSightings, 1 + course.searchingCount / kMissesPerSighting);
    const Vector veer = object._sighting.expected - object._expectedPosition;
    if (veer.getLength() > (course.hasRivals ? 1 : kFarthest) * sideOf(object)) return false;
    return object._sighting.count >= needed &&
           isOnItsWay(object, course.lastMeasured, object._sighting.expected, course.elapsedTime);
}

/// Whether a lost object may as well be next to `position`, where something looks as much like it.
bool Rigid2DObjectTracker::hasRival(const Rigid2DObject& object, const Vector& position) {
    if (object._course.searchingCount == 0) return false;
    const double side = sideOf(object);
    const auto isNear = [&, reach = kRivalry * (position - object._expectedPosition).getLength()](
                            const Vector& place, double margin) {
        return (place - object._expectedPosition).getLength() <= reach + margin;
    };
    const double likeness = kAlike * object._scores.tracking * object._scores.correlation;
    for (int y = -kNeighbours; y <= kNeighbours; ++y) {
        for (int x = -kNeighbours; x <= kNeighbours; ++x) {
            const Vector start = position + Vector(x, y) * (2 * side);
            if ((x == 0 && y == 0) || !isNear(start, 1.5 * side)) continue;
            const Look::Found other = Look(*object._look).find({start}, side);
            if ((other.pose.centre - position).getLength() >= side &&
                isNear(other.pose.centre, side) &&
                other.usualLikeness * other.presence >= likeness) {
                return true;
            }
        }
    }
    return false;
}

auto Rigid2DObjectTracker::planSearch(const Rigid2DObject& object, double deltaT) -> Search {
    const double width = object._template.region.getWidth();
    const double height = object._template.region.getHeight();
    if (!object._course.wasMeasured()) {
        const double side = kBlindSearch * std::max(width, height);
        return {around(object._expectedPosition, side, side), 0};
    }
    const Vector& velocity = object._course.velocity;
    const double doubt = 1 + 0.5 * object._course.searchingCount;
    const double most = 2 * (farthestFor(object) + std::max(width, height));
    return {around(object._expectedPosition,
                   std::min(most, (std::abs(velocity.getX()) * deltaT + 1.5 * width) * doubt),
                   std::min(most, (std::abs(velocity.getY()) * deltaT + 1.5 * height) * doubt)),
            8 / (velocity.getLength() * object._course.usualStep) * doubt};
}

void Rigid2DObjectTracker::accept(Rigid2DObject& object, const Vector& position,
                                  double seen) const {
    object.movePosition(position, seen);
    if (!planes::contains(*_greyFrame, object._region)) return;
    object.anchorTemplate();
    object._templateImage = _greyFrame;
}

}  // namespace quarnel::vision
