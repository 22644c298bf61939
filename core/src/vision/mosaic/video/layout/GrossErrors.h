#pragma once

#include "core/src/vision/mosaic/video/layout/GeoregisteredFit.h"

namespace Tarrow {

/// Too large to be found in small steps, such as headings of another axis or heights in feet.
struct GrossError {
    double turn = 0;  ///< In radians, about the point below the aircraft.
    double scale = 1;

    bool isNone() const { return turn == 0 && scale == 1; }
};

/// What brings the ways between the footprints closest to those that the registrations give. Both
/// count in widths of a frame about its centre, as do the focal length and what positions scatter.
GrossError findGrossError(const Homographies& footprints, const std::vector<MeasuredPair>& pairs,
                          double focalLength, double scatter);

/// What the footprints would be without an error.
Homographies freeOf(const GrossError& error, double focalLength, const Homographies& footprints);

/// Has the footprints around it place each frame on which they agree against its own.
Homographies withoutWildOnes(const Homographies& footprints,
                             const std::vector<MeasuredPair>& pairs);

}  // namespace Tarrow
