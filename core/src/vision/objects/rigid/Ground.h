#pragma once

#include "core/src/vision/objects/rigid/Samples.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// The ground around a moving object as it looks without the object, which is what tells the two
/// apart: where the object is, the ground has changed. Frames are `RGB24`.
class Ground {
public:
    Ground(const Image& frame, const Rectangle& object);
    Ground(const Ground& other);

    /// Finds the ground in `frame` by what surrounds `object`.
    void follow(const Image& frame, const Rectangle& object);
    /// Takes the ground from `frame`, except below `object`.
    void update(const Image& frame, const Rectangle& object);

    struct Difference {
        double change = 1;    ///< From 0 to 1: of what the frame shows.
        double contrast = 0;  ///< Of what it might show, in squared grey levels, where known.
    };
    /// Compares two colours with the ground at `position`.
    Difference compare(const Point<double>& position, const objects::Colour& shown,
                       const objects::Colour& expected) const;
    /// False where only the first frame has been seen, with the object on it.
    bool isKnownAt(const Point<double>& position) const;
    /// Of the ground, in the last frame.
    Point<double> motion() const { return _motion; }

private:
    Image _picture;
    Point<double> _shift;   ///< Of the picture, to where the ground is now.
    Point<double> _motion;  ///< In the last frame.
    Rectangle _unknown;     ///< In the picture.
};

}  // namespace quarnel::vision
