#pragma once

#include <span>

#include "capture/project/Rows.h"

namespace Fenra {

struct VCorrespondence {
    TVector3 m_Source;
    TVector3 m_Destination;
};

/// Where `point` goes under the thin-plate spline that takes every source to its destination: an
/// affine map plus a kernel r^2 ln r around each source.
///
/// Sources in one plane or on one line say nothing about the other directions, along which the
/// affine part is then the identity. Coincident sources are fitted by least squares.
TVector3 WarpByThinPlateSpline(std::span<const VCorrespondence> correspondences,
                               const TVector3& point);

}  // namespace Fenra
