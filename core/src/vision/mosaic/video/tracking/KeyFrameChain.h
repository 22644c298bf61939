#pragma once

#include <vector>

#include "core/src/vision/mosaic/video/tracking/MatchingBase.h"

namespace Tarrow {

/// Follows the motion from frame to frame, and records it from key frame to key frame.
///
/// In poor light and under strong compression, coders leave much of the last picture where it was,
/// whatever the camera does, until they code one by itself. Such pictures are anchors: each is
/// matched with the one before it, and the frames between them count only where that fails.
class KeyFrameChain {
public:
    /// Where a key frame shows the ground of the one before it.
    struct Link {
        Ticks from, to;
        Homography H;  ///< In full-resolution pixels.
        double error;  ///< The greatest that is likely for a corner, in pixels.
    };

    /// In pixels. Greater errors are worth a warning.
    static constexpr double kNotableError = 3;

    /// A new key frame is due when less than `leastOverlap` of the last one is still seen.
    KeyFrameChain(const MatchingBase& matching, double ticksPerSecond, double leastOverlap)
        : _matching(matching), _ticksPerSecond(ticksPerSecond), _leastOverlap(leastOverlap) {}

    void add(const PreparedFrame& frame);
    /// Call after the last frame. Ground that stood still all the time is linked to itself.
    void finish();

    const std::vector<Link>& links() const { return _links; }
    /// The frames left out because the ground may be frozen in them, in order.
    const std::vector<Ticks>& still() const { return _still; }

private:
    enum class EState { NoFrame, FirstFrame, Tracking };

    struct Sighting {
        PreparedFrame frame;
        Homography fromKeyFrame;
    };

    bool repeatsMuch() const;
    bool isAnchor(const PreparedFrame& frame);
    bool leapTo(const PreparedFrame& anchor);
    void keepAnchor(const PreparedFrame& anchor);
    void setAnchor();

    void follow(const PreparedFrame& frame);
    void beginSegment(const PreparedFrame& frame);
    void beginAnew();
    void see(const PreparedFrame& frame, const Homography& fromKeyFrame);
    bool isDue() const;

    void closeInterval(double mostError);
    void closeLastInterval();
    bool linkToOneOf(const std::vector<Sighting>& choices, double mostError);
    const Sighting* chooseKeyFrame(const std::vector<Sighting>& choices, double mostError,
                                   Registration& match) const;
    void link(const PreparedFrame& next, const Registration& match, double error);

    double likeness(const Homography& H) const;
    bool isDull(const PreparedFrame& frame) const;
    bool mayBeFrozen(const PreparedFrame& frame, const Homography& step) const;
    double likelyError(const Registration& match) const;
    double lengthOf(const Homography& step) const;
    double secondsBetween(Ticks from, Ticks to) const;

    const MatchingBase& _matching;
    double _ticksPerSecond;
    double _leastOverlap;
    std::vector<Link> _links;
    std::vector<Ticks> _still;

    EState _state = EState::NoFrame;
    PreparedFrame _keyFrame;
    PreparedFrame _previous;           ///< The last good frame.
    Ticks _lastMatch = 0;              ///< When that was last seen, be it in still frames.
    std::vector<PreparedFrame> _lost;  ///< Those since.
    Homography _accumulated;           ///< From the key frame to the last good frame.
    std::vector<Sighting> _choices;    ///< What may become the next key frame, in order.

    // Means over the last frames.
    double _usualRepeat = 0;
    double _usualChange = 0;
    PreparedFrame _anchor;           ///< The last one, or the last key frame where none is needed.
    std::size_t _linksToAnchor = 0;  ///< How many links there were then.
};

}  // namespace Tarrow
