#pragma once

#include <span>

#include "capture/subject/Subject.h"

// Whether a subject is consistent. Each broken rule is logged as an error in "SubjectCheck".
namespace CorePandrelTypesUtils {

using CorePandrelTypes::VSubject;

/// Checks the markers, the targets, then each segment's joint and place in the tree, and stops at
/// the first that fails.
bool CheckSubject(const VSubject& i_rSubject);

/// Reports every repeated id and name.
bool CheckMarkers(const std::vector<VSubject::VMarker>& i_rMarkers);

bool CheckTarget(const VSubject& i_rSubject, std::size_t i_TargetIndex);

/// Reports every statistic that does not fit the joint's degrees of freedom.
bool CheckJoint(const VSubject::VJoint& i_rJoint);

// The tolerance is a share of the largest value, where that is above 1.

/// Whether nine row-major values are symmetric within the tolerance and have no negative
/// eigenvalue.
bool IsValidCovariance3x3(const double* i_pValues, double i_Tolerance);

/// Whether a row-major matrix is square, symmetric within the tolerance, and has only positive
/// eigenvalues.
bool IsSymmetricPositiveDefinite(std::span<const double> i_Values, std::size_t i_Columns,
                                 double i_Tolerance);

}  // namespace CorePandrelTypesUtils
