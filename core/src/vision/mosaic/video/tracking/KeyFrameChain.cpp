#include "core/src/vision/mosaic/video/tracking/KeyFrameChain.h"

#include <Eigen/LU>
#include <algorithm>
#include <limits>
#include <ranges>

#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"

namespace Tarrow {
namespace {

// In seconds.
constexpr double kLongestGap = 1.0;
constexpr double kLongestInterval = 5.0;
constexpr double kShortRest = 0.5;

/// So many of the last good frames, over `kShortRest` at most, may become the next key frame.
constexpr std::size_t kMostChoices = 8;

// Of where a key frame's corners lie on the one before, in pixels. Sharp pictures have up to 1.
constexpr double kGoodError = 1.5;
/// Beyond this, few are near the truth over dull ground.
constexpr double kMostError = 4.5;
/// Anchors don't mislead, and only noise blurs their place.
constexpr double kMostAnchorError = 7;
constexpr double kNoLimit = std::numeric_limits<double>::infinity();

/// Where the ground could move by so many pixels unseen, its standing still says nothing.
constexpr double kMostHidden = 2;
/// It stands still if it has moved by less than this share of them.
constexpr double kStillShare = 0.75;

}  // namespace

void KeyFrameChain::add(const PreparedFrame& frame) {
    const bool isNewAnchor = isAnchor(frame);
    if (isNewAnchor && leapTo(frame)) return;
    follow(frame);
    if (isNewAnchor) keepAnchor(frame);
}

void KeyFrameChain::finish() {
    closeLastInterval();
    const bool isAllStill = _links.empty() && !_still.empty();
    if (isAllStill) link(_keyFrame, {Homography::Identity()}, 0);
}

bool KeyFrameChain::repeatsMuch() const {
    constexpr double kMuch = 0.05;
    return _usualRepeat > kMuch;
}

/// Whether the frame repeats next to nothing, and changes more than others do, in a video that
/// repeats much.
bool KeyFrameChain::isAnchor(const PreparedFrame& frame) {
    // Shares of what is usual.
    constexpr double kNextToNothing = 0.05;
    constexpr double kNotableChange = 1.5;
    constexpr double kFramesInMean = 10;
    const bool result = repeatsMuch() && frame.repeated < kNextToNothing * _usualRepeat &&
                        frame.change > kNotableChange * _usualChange;
    _usualRepeat += (frame.repeated - _usualRepeat) / kFramesInMean;
    _usualChange += (frame.change - _usualChange) / kFramesInMean;
    return result;
}

/// From the last anchor, in place of what was followed since. False, with nothing done, where the
/// two don't match well, or where much ground may lie between them.
bool KeyFrameChain::leapTo(const PreparedFrame& anchor) {
    const bool replacesLinks = _links.size() > _linksToAnchor;
    if (replacesLinks && secondsBetween(_anchor.timestamp, anchor.timestamp) > kLongestInterval) {
        return false;
    }
    const auto match = _matching.MatchFar(_anchor, anchor);
    if (!match) return false;
    constexpr double kPerUncertainty = 8;  // Nine of ten err by less.
    const double error = kPerUncertainty * _matching.Scale() * match->uncertainty;
    if (error > kMostAnchorError) return false;

    _links.resize(_linksToAnchor);
    beginSegment(_anchor);
    see(anchor, match->H);
    if (replacesLinks || isDue()) {
        link(anchor, *match, error);
        setAnchor();
    }
    return true;
}

/// Makes a key frame, if it can, of an anchor that the last one doesn't lead to.
void KeyFrameChain::keepAnchor(const PreparedFrame& anchor) {
    if (!_lost.empty()) beginSegment(anchor);
    const bool isSeen = !_choices.empty() && _choices.back().frame.timestamp == anchor.timestamp;
    if (isSeen) linkToOneOf({_choices.back()}, kNoLimit);
    if (_keyFrame.timestamp == anchor.timestamp) setAnchor();
}

void KeyFrameChain::setAnchor() {
    _anchor = _keyFrame;
    _linksToAnchor = _links.size();
}

void KeyFrameChain::follow(const PreparedFrame& frame) {
    if (_state == EState::NoFrame) {
        beginSegment(frame);
    } else if (const auto step = _previous.timestamp == frame.stepStart
                                     ? frame.step
                                     : _matching.MatchStep(_previous, frame)) {
        if (mayBeFrozen(frame, step->H)) {
            _lastMatch = frame.timestamp;
            _lost.clear();
            _still.push_back(frame.timestamp);
        } else {
            see(frame, step->H * _accumulated);
            if (isDue()) closeInterval(kNoLimit);
        }
    } else if (_state == EState::FirstFrame) {
        beginSegment(frame);
    } else {
        closeLastInterval();
        _lost.push_back(frame);
        const bool isTooLong = secondsBetween(_lastMatch, frame.timestamp) > kLongestGap;
        if (isTooLong || _state == EState::NoFrame) beginAnew();
    }
}

void KeyFrameChain::beginSegment(const PreparedFrame& frame) {
    _state = EState::FirstFrame;
    _keyFrame = _previous = frame;
    _lastMatch = frame.timestamp;
    _accumulated.setIdentity();
    _choices.clear();
    _lost.clear();
    if (!repeatsMuch()) setAnchor();
}

/// Right after the last good frame.
void KeyFrameChain::beginAnew() {
    _state = EState::NoFrame;
    for (const PreparedFrame& frame : std::exchange(_lost, {})) follow(frame);
}

/// Takes it for the last good frame.
void KeyFrameChain::see(const PreparedFrame& frame, const Homography& fromKeyFrame) {
    _state = EState::Tracking;
    _previous = frame;
    _lastMatch = frame.timestamp;
    _lost.clear();
    _accumulated = normalised(fromKeyFrame);
    std::erase_if(_choices, [&](const Sighting& choice) {
        return secondsBetween(choice.frame.timestamp, frame.timestamp) > kShortRest;
    });
    if (_choices.size() == kMostChoices) _choices.erase(_choices.begin());
    _choices.push_back({frame, _accumulated});
}

/// Whether it is time for a new key frame.
bool KeyFrameChain::isDue() const {
    return secondsBetween(_keyFrame.timestamp, _previous.timestamp) > kLongestInterval ||
           likeness(_accumulated) < _leastOverlap;
}

/// Makes a key frame. The chain of steps has drifted, so it only serves as the guess for a direct
/// match; the segment ends if that fails, or is likely to err by more than `mostError`.
void KeyFrameChain::closeInterval(double mostError) {
    const std::vector<Sighting> choices = std::exchange(_choices, {});
    if (!choices.empty() && !linkToOneOf(choices, mostError)) _state = EState::NoFrame;
}

bool KeyFrameChain::linkToOneOf(const std::vector<Sighting>& choices, double mostError) {
    Registration match;
    const Sighting* chosen = chooseKeyFrame(choices, mostError, match);
    if (!chosen) return false;
    const Homography fromChosen = normalised(_accumulated * chosen->fromKeyFrame.inverse());
    link(chosen->frame, _matching.Refine(_keyFrame, chosen->frame, match), likelyError(match));
    _accumulated = fromChosen;
    if (!repeatsMuch()) setAnchor();
    return true;
}

/// Where frames end or match no longer, they are often coded worst. A rest in doubt is left out if
/// it is short or an anchor may follow.
void KeyFrameChain::closeLastInterval() {
    const bool isShort = secondsBetween(_keyFrame.timestamp, _previous.timestamp) < kShortRest;
    closeInterval(isShort || repeatsMuch() ? kNotableError : kNoLimit);
    // A key frame before the last good frame leaves a rest of its own.
    const bool isRestLeft = _state == EState::Tracking && _keyFrame.timestamp < _previous.timestamp;
    if (isRestLeft) linkToOneOf({{_previous, _accumulated}}, kNotableError);
}

/// The last good frame, or one shortly before it that shows the ground more truly: coders mix
/// pictures from their neighbours, and spare bits at the end. Null if none matches.
const KeyFrameChain::Sighting* KeyFrameChain::chooseKeyFrame(const std::vector<Sighting>& choices,
                                                             double mostError,
                                                             Registration& match) const {
    const Sighting* chosen = nullptr;
    double leastError = mostError;
    for (const Sighting& choice : std::views::reverse(choices)) {
        const auto found = _matching.MatchFrames(_keyFrame, choice.frame, choice.fromKeyFrame);
        if (!found) continue;
        const double error = likelyError(*found);
        if (!(error < leastError) || (isDull(choice.frame) && error > kMostError)) continue;
        chosen = &choice;
        match = *found;
        leastError = error;
        if (leastError <= kGoodError) break;
    }
    return chosen;
}

void KeyFrameChain::link(const PreparedFrame& next, const Registration& match, double error) {
    _links.push_back({_keyFrame.timestamp, next.timestamp,
                      normalised(rescaled(match.H, _matching.Scale())), error});
    _keyFrame = next;
    _accumulated.setIdentity();
    _choices.clear();
}

/// The overlap with the key frame, less what a change of scale takes: a zoom loses no ground, but
/// makes frames just as hard to match.
double KeyFrameChain::likeness(const Homography& H) const {
    const FrameRect area = _matching.ScaledActiveArea();
    const double growth = MappedArea(H, area) / areaOf(area);
    return FrameOverlap(H, area) * std::min(growth, 1 / growth);
}

bool KeyFrameChain::isDull(const PreparedFrame& frame) const {
    return frame.hiddenShift * _matching.Scale() > kMostHidden;
}

/// Whether the frame shows the ground about where the last good one did, and a coder might have
/// left it there although the camera moved.
bool KeyFrameChain::mayBeFrozen(const PreparedFrame& frame, const Homography& step) const {
    return isDull(frame) && lengthOf(step) < kStillShare * frame.hiddenShift;
}

/// In pixels. Four of five key frames err by less. Not for a refined match: at dusk, the detail is
/// noise.
double KeyFrameChain::likelyError(const Registration& match) const {
    constexpr double kPerUncertainty = 5, kPerResidue = 1.8;
    return _matching.Scale() *
           std::max(kPerUncertainty * match.uncertainty, kPerResidue * match.residue);
}

/// How far the farthest corner moves.
double KeyFrameChain::lengthOf(const Homography& step) const {
    const FrameRect area = _matching.ScaledActiveArea();
    const auto before = MappedFrame(Homography::Identity(), area).corners();
    const auto after = MappedFrame(step, area).corners();
    double length = 0;
    for (std::size_t i = 0; i < before.size(); ++i) {
        length = std::max(length, (after[i] - before[i]).norm());
    }
    return length;
}

double KeyFrameChain::secondsBetween(Ticks from, Ticks to) const {
    return ticksBetween(from, to) / _ticksPerSecond;
}

}  // namespace Tarrow
