#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "core/src/vision/objects/rigid/Ground.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// What a rigid object looks like, however it turns.
///
/// Its first picture is kept for good, since one that is renewed in every frame adds up their
/// errors. Only what differs from the ground speaks for the object, so that neither the ground in
/// its box nor a similar piece of ground is taken for it. Large objects are looked at in smaller
/// pictures of the frames, which are `RGB24`.
class Look {
public:
    struct Pose {
        Point<double> centre;
        double angle = 0;  ///< In radians, since the first picture.
        double scale = 1;
        double light = 1;  ///< The brightness, relative to the first picture's.
    };

    struct Found {
        Pose pose;
        double likeness = 0;  ///< From 0 to 1: how much of what is new there suits the object.
        double presence = 0;  ///< From 0 to 1: the evidence, compared with the last frames'.
    };

    Look(const Image& frame, const Rectangle& region, const Point<double>& centre);
    Look(const Look& other);

    /// Searches `reach` pixels around each of `starts`. One call for each frame.
    Found find(const Image& frame, const std::vector<Point<double>>& starts, double reach);
    /// Takes the object to be at `pose` in that frame.
    void learn(const Pose& pose);

private:
    struct Pixel {
        double x, y;  ///< From the centre.
        objects::Colour colour;
        objects::Colour slopeX, slopeY;
        double weight;  ///< From 0 to 1: how surely it belongs to the object.
        int seen = 0;   ///< In how many frames that could be told.
    };

    struct Sight {
        objects::Colour error;  ///< Relative to the pixel's own light.
        double difference;      ///< From 0 to 1: from the pixel.
        double change;          ///< From 0 to 1: from the ground.
    };

    struct Match {
        double evidence = 0;  ///< Up to 1; below 0 if more speaks against the object.
        double likeness = 0;
        double change = 1;  ///< From 0 to 1: of the ground.
    };

    // From here on, all is in pixels of `_frame`.

    void shrink(const Image& frame);
    Rectangle around(const Pose& pose) const;
    Pose search(const Point<double>& start, double reach) const;
    /// Takes one Gauss-Newton step.
    Pose refine(Pose pose) const;
    /// Looks at each `stride`th pixel.
    Match match(const Pose& pose, std::size_t stride = 1) const;
    /// What the frame shows where it should show `pixel`. Nothing outside the frame.
    std::optional<Sight> sightOf(const Pixel& pixel, const Point<double>& at, double light) const;
    /// From 0 to 1: of the ground right next to the object's box.
    double changeAround(const Pose& pose) const;
    void weigh(const Pose& pose);

    int _shrinkage;
    Image _frame;
    std::vector<Pixel> _pixels;
    Size _size;
    double _tolerance = 0;  ///< Squared grey levels; more just says that a pixel differs.
    std::optional<Ground> _ground;
    Pose _pose;
    double _turn = 0;  ///< In a frame, averaged over the last few.
    int _missed = 0;   ///< The frames since it was last found.
    bool _hasMoved = false;
    double _evidence = 0;  ///< In the last frame.
    double _usualEvidence;
};

}  // namespace quarnel::vision
