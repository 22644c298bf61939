#pragma once

#include <initializer_list>
#include <vector>

#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// What a rigid object looks like, however it turns.
///
/// Its first picture is kept for good, since one that is renewed in every frame adds up their
/// errors. A box holds ground too, so each pixel counts by how well it has gone along so far; at
/// first, those around the middle do.
class Look {
public:
    struct Pose {
        Point<double> centre;
        double angle = 0;  ///< In radians, since the first picture.
        double scale = 1;
        double light = 1;      ///< The brightness, relative to the first picture's.
        double agreement = 0;  ///< From 0 to 1, where nothing differs.
    };

    /// Frames are `GREYSCALE`.
    Look(const Image& frame, const Rectangle& region, const Point<double>& centre);

    /// Searches the few pixels around each of `starts`. The agreement is 0 if nothing is there.
    Pose find(const Image& frame, std::initializer_list<Point<double>> starts) const;
    /// From 0 to 1: unlike the agreement, it is low where both are plain.
    double correlate(const Image& frame, const Pose& pose) const;
    /// Takes the object to be at `pose`.
    void learn(const Image& frame, const Pose& pose);

private:
    struct Pixel {
        double x, y;  ///< From the centre.
        double grey;
        double slopeX, slopeY;
        double error;  ///< The average square of what the frames differed by.
    };

    double mostError() const;
    double weightOf(const Pixel& pixel) const;
    /// Squared, where the frame shows `grey`.
    static double errorOf(const Pixel& pixel, double grey, const Pose& pose);
    Pose find(const Image& frame, const Point<double>& start) const;
    double agreementAt(const Image& frame, const Pose& pose) const;
    /// Takes one Gauss-Newton step.
    Pose refine(const Image& frame, Pose pose) const;

    std::vector<Pixel> _pixels;
    double _contrast = 0;  ///< The variance of the grey levels.
    double _reach = 0;
    Pose _pose;
    double _turn = 0;          ///< In a frame, averaged over the last few.
    unsigned int _frames = 0;  ///< That were learnt from.
};

}  // namespace quarnel::vision
