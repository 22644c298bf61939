#pragma once

#include <optional>
#include <vector>

#include "capture/tracking/reconstruction/Geometry.h"

namespace Fenra {

/// Where around `i_Face` at least two cameras agree on a detection of `i_Frame`. With `i_OnlyFree`
/// only detections count that no point is linked to.
std::vector<TVector3> FindPlaces(const VDataManager& i_Project, FrameId i_Frame,
                                 const std::vector<TVector3>& i_Face, bool i_OnlyFree);

/// The median distance from a point to its nearest neighbour; 0 without points.
double FindSpacing(const std::vector<TVector3>& i_Points);

/// Where a face's markers are once its expression has changed, even by more than their spacing.
///
/// All markers are assigned together: a smooth bend of `i_Face` lays it onto the places where at
/// least two cameras agree on a detection of `i_Frame`, and no two markers onto the same place.
/// The result has a position for each marker, also for hidden ones. It is empty when less than half
/// of them come to lie on such a place.
std::optional<std::vector<TVector3>> FitExpression(const VDataManager& i_Project, FrameId i_Frame,
                                                   const std::vector<TVector3>& i_Face);

/// That bend, onto `i_Places`.
std::vector<TVector3> BendOnto(const std::vector<TVector3>& i_Face,
                               const std::vector<TVector3>& i_Places);

}  // namespace Fenra
