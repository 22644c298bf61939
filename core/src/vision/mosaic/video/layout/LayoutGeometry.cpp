/*
 * Measures what a homography does to the active area by mapping its four corners and the pixel (0,
 * 0) in homogeneous form. The division by the third coordinate waits until corners(), so
 * crossesHorizon() can still read its sign, and callers should ask that first: across the horizon,
 * the divided corners no longer outline the image.
 */
#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "libs/multiview/geometry/PolygonUtils.h"

namespace Tarrow {
namespace {

double coveredShare(const MappedFrame& image, const FrameRect& rect) {
    PolygonUtils::Polygon shared;
    PolygonUtils::ClipRectangle(rect.x0, rect.y0, rect.width(), rect.height(), image.corners(),
                                shared);
    return PolygonUtils::Area(shared) / areaOf(rect);
}

}  // namespace

MappedFrame::MappedFrame(const Homography& H, const FrameRect& rect)
    : _corners{H * tnl_vector_3(rect.x0, rect.y0, 1), H * tnl_vector_3(rect.x1, rect.y0, 1),
               H * tnl_vector_3(rect.x1, rect.y1, 1), H * tnl_vector_3(rect.x0, rect.y1, 1)},
      _origin(H.col(2)) {}

MappedFrame MappedFrame::mappedBy(const Homography& M) const {
    MappedFrame result;
    for (std::size_t i = 0; i < _corners.size(); ++i) result._corners[i] = M * _corners[i];
    result._origin = M * _origin;
    return result;
}

bool MappedFrame::crossesHorizon() const {
    // H and -H are the same map, so only signs relative to the origin count. Comparisons with NaN
    // are false, which makes all_of fail and reports a crossing.
    const double sign = _origin.z() < 0 ? -1 : 1;
    return !std::ranges::all_of(_corners, [&](const auto& p) { return sign * p.z() >= 0; });
}

std::array<tnl_vector_2, 4> MappedFrame::corners() const {
    std::array<tnl_vector_2, 4> points;
    std::ranges::transform(_corners, points.begin(),
                           [](const tnl_vector_3& p) { return tmv_dehomogenize(p); });
    return points;
}

// Half the cross product of the diagonals is the shoelace sum, and stays exact far from the origin.
double MappedFrame::area() const {
    const auto p = corners();
    // For a rectangle of 4 by 3 the diagonals are (4, 3) and (-4, 3), their cross product is 24
    // and the area 12. The absolute value admits mirrored images.
    return std::abs(PolygonUtils::Cross2(p[2] - p[0], p[3] - p[1])) / 2;
}

bool CrossesHorizon(const Homography& H, const FrameRect& rect) {
    return MappedFrame(H, rect).crossesHorizon();
}

double MappedArea(const Homography& H, const FrameRect& rect) {
    return MappedFrame(H, rect).area();
}

double FrameOverlap(const Homography& H, const FrameRect& rect) {
    const MappedFrame forward(H, rect), backward(H.inverse(), rect);
    if (forward.crossesHorizon() || backward.crossesHorizon()) return 0;
    // The larger share makes a zoom count as full overlap: if the image under H fills a quarter of
    // the rectangle about its centre, the image under the inverse covers all of it.
    return std::max(coveredShare(forward, rect), coveredShare(backward, rect));
}

Box MosaicBoundingBox(const FrameRect& rect, const Homographies& set) {
    Box box;
    for (const Homography& H : set) {
        const Box frame = tic_rectangle_bounding_box(tic_rectangle_to_double(rect), H);
        box = box.valid ? Box(std::min(box.x0, frame.x0), std::min(box.y0, frame.y0),
                              std::max(box.x1, frame.x1), std::max(box.y1, frame.y1))
                        : frame;
    }
    return box;
}

double MeanScale(const FrameRect& rect, const Homographies& set) {
    double sum = 0;
    // Halving the logarithm turns a factor of area into one of length: areas scaled by 4 and by
    // 1/4 give lengths of 2 and 1/2, whose mean is 1. An empty set gives 0 / 0, hence NaN.
    for (const Homography& H : set) sum += std::log(MappedArea(H, rect) / areaOf(rect)) / 2;
    return std::exp(sum / set.size());
}

}  // namespace Tarrow
