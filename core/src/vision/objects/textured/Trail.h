#pragma once

#include <optional>
#include <vector>

#include "core/src/vision/objects/rigid/View.h"
#include "core/src/vision/objects/textured/GeometryMatch.h"
#include "quarnel/image/Image.h"

/// Where what is seen now has come from. Places are on the ground of the first frame.
namespace quarnel::vision::objects {

/// The colours of an object's region, row by row, as if it were upright. Empty if not all was seen.
using Colours = std::vector<Colour>;

/// A small picture of what a frame showed around an object.
class Moment {
public:
    /// Reaches `margin` pixels beyond a region of `size` at `position` in the `YUV420` frame, to
    /// which `ground` takes places.
    Moment(const Image& frame, const Placement& ground, const Vector& position, const Size& size,
           double margin);

    Colours coloursAt(const Vector& place) const;

private:
    Placement _ground;
    Size _size;
    int _shrinkage;
    View _picture;
};

/// Follows what is in an object's region from moment to moment, back in time or on.
class Trail {
public:
    /// `side` is the region's shorter one. `motion` is in a frame, if that is known.
    Trail(const Moment& start, const Vector& place, double side,
          const std::optional<Vector>& motion);

    /// Heeds only what was not always there.
    void ignoreGround(const std::vector<const Moment*>& moments);
    /// Goes on to a moment so many `frames` later, or earlier if they are negative. False if that
    /// does not show it.
    bool follow(const Moment& next, int frames);

    /// Where it was then.
    const Vector& place() const { return _place; }
    const Vector& motion() const { return _motion; }
    /// In squared grey levels: how much it differs from what was around `place` at a moment, within
    /// `reach` sides.
    float difference(const Moment& moment, const Vector& place, double reach) const;
    /// The same between two moments, at the same place.
    float change(const Moment& earlier, const Moment& later) const;

private:
    float compare(const Colours& first, const Colours& second) const;

    Colours _colours;
    Colours _latest;  ///< At the moments that were followed last.
    std::vector<float> _weights;
    Vector _place;
    Vector _motion;
    bool _isMotionKnown;
    double _side;
    int _steps = 0;
};

}  // namespace quarnel::vision::objects
