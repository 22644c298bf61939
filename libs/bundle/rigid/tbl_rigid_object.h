#pragma once

#include <iosfwd>

#include "libs/bundle/rigid/tbl_rigid_fit.h"
#include "libs/bundle/tbl_types.h"

// First estimates of a rigid object's shape, and of its pose in each frame.
//
// `observed` holds the `n` markers of frame 0, then those of frame 1, and so on. Marker k of frame
// f is predicted at R(rotations[f]) shape[k] + translations[f]. Lists whose lengths do not agree
// throw tnl_exception, as does a fit to markers whose first three are collinear. `debug`, where
// given, receives a line for each intermediate result.

using tbl_rotation_list = std::vector<tbl_R>;

/// The first frame, in the `tbl_canonical_frame` of its first three markers.
void tbl_rigid_object_canonical_shape(tbl_point_span observed, int n, tbl_point_list& shape);
/// The median of each coordinate over the canonical shapes of all frames.
void tbl_rigid_object_median_shape(tbl_point_span observed, int n, tbl_point_list& shape,
                                   std::ostream* debug = nullptr);

/// Returns the RMS residual.
double tbl_rigid_object_poses_from_shape(tbl_point_span observed, int n,
                                         tbl_point_list& translations, tbl_rotation_list& rotations,
                                         const tbl_point_list& shape,
                                         std::ostream* debug = nullptr);
void tbl_rigid_object_shape_from_poses(tbl_point_span observed, int n, tbl_point_list& shape,
                                       const tbl_point_list& translations,
                                       const tbl_rotation_list& rotations);

void tbl_rigid_object_transform(tbl_point_list& points, const tbl_point_list& shape,
                                const tnl_vector_3& translation, const tbl_R& rotation);
void tbl_rigid_object_predict(tbl_point_list& predicted, const tbl_point_list& shape,
                              const tbl_point_list& translations,
                              const tbl_rotation_list& rotations);

/// Alternates between shape and poses, from the canonical shape. Returns the RMS residual; without
/// a whole frame it returns -1 and changes nothing.
double tbl_rigid_object_estimate(tbl_point_span observed, int n, tbl_point_list& shape,
                                 tbl_point_list& translations, tbl_rotation_list& rotations);
/// The median shape and its poses. Without a whole frame it changes nothing.
void tbl_rigid_object_estimate_median(tbl_point_span observed, int n, tbl_point_list& shape,
                                      tbl_point_list& translations, tbl_rotation_list& rotations);

/// As the two estimates, and then replace the observations by their predictions.
double tbl_rigid_object_fit(tbl_point_list& translations, tbl_rotation_list& rotations,
                            tbl_point_list& shape, tbl_point_list& observed, int n);
void tbl_rigid_object_fit_median(tbl_point_list& translations, tbl_rotation_list& rotations,
                                 tbl_point_list& shape, tbl_point_list& observed, int n);
