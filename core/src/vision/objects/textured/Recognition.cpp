// How a textured object is recognised by its look on the whole, where it shows too few corners.

#include <algorithm>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/rigid/Look.h"
#include "core/src/vision/objects/textured/GeometryMatch.h"
#include "core/src/vision/objects/textured/View.h"

namespace quarnel::vision {

using namespace objects;

namespace {

// How far around its expected place it is sought, in shares of its shorter side.
constexpr double kReach = 0.4;
constexpr double kLostReach = 0.6;
/// For each frame in which it was lost.
constexpr double kReachGrowth = 0.05;
/// How far a lost object may have left its way, as a share of that.
constexpr double kVeer = 0.5;
/// How far off its expected place may well be, as a share of that reach.
constexpr double kDoubt = 0.4;

/// How surely it must be seen.
constexpr double kLeastConfidence = 0.56;
/// The same for what moves and has not left its first place yet: the ground in its first box stays
/// behind, so that its look fits less and less before it fits better.
constexpr double kLeastFirstConfidence = 0.3;
/// How much surer, for each of its sides that it is off its way, and at the most.
constexpr double kStrictness = 0.1;
constexpr double kMostStrictness = 0.22;
/// If less of it is seen, something may hide it, and a lost object is not found with less.
constexpr double kWhole = 0.7;
constexpr double kLeastWhole = 0.65;
/// Of its usual likeness.
constexpr double kLeastLikeness = 0.75;
/// In its first step, what is seen so well is the object, whatever stays behind in its box.
constexpr double kSureFirstLikeness = 0.8;
/// Otherwise it is sought so far, in shares of its shorter side, and must look that much liker.
constexpr double kSwiftReach = 2;
constexpr double kClearlyLiker = 0.1;
/// To the last view, as long as nothing else tells.
constexpr double kLeastFirstLikeness = 0.4;
/// The same for what moves, or may do so, for it may be the smaller part of its view.
constexpr double kLeastMovingLikeness = 0.2;
/// To the last view, where what stands is seen again after something has passed.
constexpr double kUnchanged = 0.8;
/// To the mean view, where its points find it again.
constexpr double kUnmistakable = 0.9;
/// Below, it is not there at all.
constexpr double kAbsent = 0.2;

/// For how many frames it is sought before it is known well.
constexpr unsigned int kShortMemory = 10;
/// A lost object is found once it was seen again: in another frame for each so many without it, up
/// to a few.
constexpr unsigned int kMissesPerSighting = 7;
constexpr unsigned int kMostSightings = 6;
/// How far it may drift between them, in shares of its shorter side.
constexpr double kDrift = 0.1;
constexpr int kFewestProven = 4;
/// How far what its look and its points say may differ, in shares of its shorter side.
constexpr double kAgreement = 0.25;
/// How fast the trust in its look follows what its points say.
constexpr double kTrustGain = 0.03;

/// Something swift may be farther off than `reach` when it is first looked for. `likenessAt` a pose
/// tells it from the ground in its box, which may have gone as far in the picture.
template <typename Likeness>
Look::Found findAtFirst(Look& look, const std::vector<Vector>& starts, double reach,
                        double farthest, const Likeness& likenessAt) {
    Look unsought(look);
    const Look::Found near = look.find(starts, reach);
    if (near.likeness >= kSureFirstLikeness) return near;
    const Look::Found far = unsought.find(starts, farthest);
    const bool isLiker = far.likeness > near.likeness + kClearlyLiker &&
                         likenessAt(far.pose) > likenessAt(near.pose) + kClearlyLiker;
    return isLiker ? far : near;
}

}  // namespace

void TexturedObject::rememberLook(const std::shared_ptr<const Image>& colours) {
    if (planes::contains(*colours, _region)) {
        _look = std::make_shared<Look>(colours, _region, _position, Look::Fit::Loose);
    }
}

std::optional<Placement> TexturedObject::recognise(const std::optional<GeometryMatch>& match,
                                                   const Placement& ground, const Image& frame,
                                                   const std::shared_ptr<const Image>& colours) {
    const auto byPoints = match ? std::optional(match->placement) : std::nullopt;
    if (!_look || _status == HYPOTHESIS) return byPoints;
    if (_look.use_count() > 1) _look = std::make_shared<Look>(*_look);
    const Similarity camera({}, -ground.angle, ground.scale);
    _look->follow(colours, camera.taking(ground.centre - _groundMotion, ground.centre));

    const Vector expected = expectedPosition();
    std::vector<Vector> places{expected};
    if (!isMotionKnown()) {
        // It may as well have stood or turned back: its first steps are as inexact as they are few.
        const Vector still = expected - _ownMotion * _frames;
        places.insert(places.end(), {still, still - _ownMotion * _frames});
    }
    // A camera may follow something swift from the start.
    const bool isFirstStep = isTracked() && _displacements.empty();
    if (isFirstStep) places.push_back(_position);
    _look->lookBack(places, kDoubt * searchReach());
    std::vector<Vector> starts{_sighting.count > 0 ? expected + _sighting.last : expected};
    if (byPoints) starts.push_back(byPoints->centre);
    if (isFirstStep) starts.push_back(_position);
    const auto likenessOf = [&](const Look::Pose& pose) {
        return likenessAt({pose.centre}, frame, _view);
    };
    const Look::Found found = isFirstStep ? findAtFirst(*_look, starts, searchReach(),
                                                        kSwiftReach * shorterSide(), likenessOf)
                                          : _look->find(starts, searchReach());
    const Placement byLook{found.pose.centre, -found.pose.angle - _angle,
                           found.pose.scale / _scale};
    const Vector astray = byLook.centre - expected;
    // Until it has moved, its look holds the ground in its box as well, which stays behind.
    const bool hasMoved = found.wholeness > 0;
    const double confidence = found.presence * (hasMoved ? found.likeness : 1);
    const double needed =
        isMoving() && !hasMoved ? kLeastFirstConfidence : neededConfidence(astray);
    const bool isSeen =
        confidence >= needed && isWhole(found.wholeness, byLook, frame) && !isPasser(byLook, frame);
    const bool agrees =
        byPoints && (byLook.centre - byPoints->centre).getLength() < kAgreement * shorterSide();

    if (isTracked() && byPoints) {
        _lookTrust += ((isSeen && agrees) - _lookTrust) * kTrustGain;
        if (isSure(*match) && (agrees || !hasMoved)) {
            Look::Pose pose = found.pose;
            pose.centre = byPoints->centre;
            pose.angle = -_angle - byPoints->angle;
            _look->leaveGroundBehind(pose);
            _look->learn(pose);
            return byPoints;
        }
        const bool isSwift = isFirstStep && isSeen && found.likeness >= kSureFirstLikeness;
        if (!agrees && _lookTrust <= 0.5 && !isSwift) return byPoints;
    }
    if (!isSeen) _sighting = {};
    if (isSeen && (isTracked() || isCertain(astray))) {
        _sighting = {};
        _look->leaveGroundBehind(found.pose);
        _look->learn(found.pose);
        return byLook;
    }
    if (!byPoints) _look->wait(starts[0]);
    const bool isThere = _lookTrust <= 0.5 || (agrees && confidence >= kAbsent);
    if (byPoints && (isThere || isFoundAgain(*byPoints, frame))) return byPoints;
    const Placement still{expected};
    const bool isUncovered = stands() && likenessAt(still, frame, _view) > kUnchanged;
    return isUncovered ? std::optional(still) : std::nullopt;
}

/// Whether enough points that have moved with the object agree.
bool TexturedObject::isSure(const GeometryMatch& match) {
    return std::ranges::count_if(match.pairs, [](const GeometryMatch::Pair& pair) {
               return pair.point->isProven;
           }) >= kFewestProven;
}

/// Without its look, for points may stay behind on what hides the object.
bool TexturedObject::isFoundAgain(const Placement& byPoints, const Image& frame) const {
    return !isTracked() && likenessAt(byPoints, frame, _meanView) > kUnmistakable;
}

double TexturedObject::shorterSide() const {
    return std::min(_region.getWidth(), _region.getHeight());
}

bool TexturedObject::isMotionKnown() const {
    return isTracked() && _displacements.size() > 2;
}

double TexturedObject::searchReach() const {
    const double reach = (isMotionKnown() ? kReach : kLostReach) * shorterSide();
    // Every other time, a lost object is also sought far off its way.
    if (_sighting.count > 0 || _searchingCount % 2 == 0) return reach;
    const double growth = kVeer * _ownMotion.getLength() + kReachGrowth * shorterSide();
    return std::min<double>(reach + growth * _searchingCount,
                            std::max(_imageSize.getWidth(), _imageSize.getHeight()));
}

/// The farther `astray`, the more places there are that may look like it by chance.
double TexturedObject::neededConfidence(const Vector& astray) const {
    if (isTracked()) return kLeastConfidence;
    // What was seen for a moment only is soon no longer known.
    if (_viewCount < kFewestViews && _searchingCount >= kShortMemory) return 2;
    return kLeastConfidence +
           std::min(kMostStrictness, kStrictness * astray.getLength() / shorterSide());
}

bool TexturedObject::isWhole(double seen, const Placement& placement, const Image& frame) const {
    if (seen > kWhole) return true;
    if (_viewCount < kFewestViews || seen == 0) {
        return likenessAt(placement, frame, _view) >
               (stands() ? kLeastFirstLikeness : kLeastMovingLikeness);
    }
    if (!isTracked() && seen < kLeastWhole) return false;
    return likenessAt(placement, frame, _meanView) > kLeastLikeness * _usualLikeness;
}

bool TexturedObject::isCertain(const Vector& astray) {
    const double drift = kVeer * _ownMotion.getLength() * _sighting.count + kDrift * shorterSide();
    if (_sighting.count == 0 || (astray - _sighting.first).getLength() > drift) {
        _sighting = {.first = astray};
    }
    _sighting.last = astray;
    return ++_sighting.count >= std::min(kMostSightings, 1 + _searchingCount / kMissesPerSighting);
}

}  // namespace quarnel::vision
