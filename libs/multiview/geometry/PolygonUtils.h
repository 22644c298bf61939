#pragma once

#include <array>
#include <vector>

#include "libs/multiview/tmv_homogeneous.h"

/// Planar polygons, as their vertices in order. Counter-clockwise means a positive signed area,
/// which looks clockwise in an image whose y axis points down.
namespace PolygonUtils {

using Polygon = std::vector<tnl_vector_2>;

double SignedArea(tmv_points_2d polygon);
double Area(tmv_points_2d polygon);
/// A polygon without area is clockwise.
bool IsCounterClockwise(tmv_points_2d polygon);
bool IsClockwise(tmv_points_2d polygon);
/// Both return the signed area before any reversal.
double MakeCounterClockwise(Polygon& polygon);
double MakeClockwise(Polygon& polygon);

/// By the first three consecutive vertices that differ; clockwise when there are none.
bool IsCounterClockwiseAtCorner(tmv_points_2d polygon);
bool IsClockwiseAtCorner(tmv_points_2d polygon);
/// True when all corners are left turns, or none is.
bool IsConvex(tmv_points_2d polygon);
/// For a convex polygon. The boundary belongs only to a clockwise one.
bool Contains(tmv_points_2d polygon, const tnl_vector_2& p);

/// The part of `subject` inside the convex `clipPolygon`, of either orientation; true unless it is
/// empty. `result` may be either input.
bool Clip(tmv_points_2d clipPolygon, tmv_points_2d subject, Polygon& result);
bool ClipRectangle(double x, double y, double w, double h, tmv_points_2d clipPolygon,
                   Polygon& result);
/// (x, y), (x + w, y), (x + w, y + h), (x, y + h).
std::array<tnl_vector_2, 4> RectangleCorners(double x, double y, double w, double h);

/// Counter-clockwise from the lexicographically least point, without collinear points.
void ConvexHull(tmv_points_2d points, Polygon& hull);

double Cross2(const tnl_vector_2& a, const tnl_vector_2& b);
tnl_vector_3 Cross3(const tnl_vector_3& a, const tnl_vector_3& b);
/// Three points in a line are neither.
bool IsLeftTurn(const tnl_vector_2& a, const tnl_vector_2& b, const tnl_vector_2& c);
bool IsRightTurn(const tnl_vector_2& a, const tnl_vector_2& b, const tnl_vector_2& c);
/// Of the lines a-b and c-d; not finite when they are parallel.
tnl_vector_2 LineIntersection(const tnl_vector_2& a, const tnl_vector_2& b, const tnl_vector_2& c,
                              const tnl_vector_2& d);
bool LexicographicLess(const tnl_vector_2& p, const tnl_vector_2& q);

}  // namespace PolygonUtils
