/*
 * Judges a homography by what it does to a rectangle: whether the horizon cuts it, how much of it
 * the images cover and how large its image is. The corners pass through Mapped, and PolygonUtils
 * clips or measures the result. The horizon test comes before any overlap is measured, since only
 * then do the mapped corners bound the image.
 */
#include "libs/multiview/geometry/HomographyErrorMetrics.h"

#include <Eigen/LU>
#include <algorithm>
#include <iostream>
#include <sstream>

#include "libs/multiview/geometry/PolygonUtils.h"
#include "libs/multiview/tmv_sampson_metrics.h"

namespace MultiView {
namespace {

using Corners = std::array<tnl_vector_2, 4>;

Corners Mapped(const tnl_matrix_3x3& H, Corners corners) {
    for (tnl_vector_2& corner : corners) corner = tmv_transfer(H, corner);
    return corners;
}

double CoveredArea(const tnl_matrix_3x3& H, const Corners& rectangle) {
    PolygonUtils::Polygon common;
    PolygonUtils::Clip(rectangle, Mapped(H, rectangle), common);
    return PolygonUtils::Area(common);
}

}  // namespace

HomographyTransferDistance::HomographyTransferDistance(const tnl_matrix_3x3& H)
    : m_H(H), m_inverse(H.inverse()) {}

bool HomographyCrossesHorizon(const tnl_matrix_3x3& H, double x, double y, double width,
                              double height) {
    // The origin's third coordinate is H(2, 2), so its sign picks the side that every corner must
    // share. With a last row of (-0.01, 0, 1), a corner at x = 200 gets 1 - 2 = -1 and crosses,
    // while one at x = 100 gets 0 and does not.
    const double side = H(2, 2) < 0 ? -1 : 1;
    return !std::ranges::all_of(PolygonUtils::RectangleCorners(x, y, width, height),
                                [&](const tnl_vector_2& corner) {
                                    return side * H.row(2).dot(tmv_homogenize(corner)) >= 0;
                                });
}

double HomographyOverlap(const tnl_matrix_3x3& H, double x, double y, double width, double height) {
    const tnl_matrix_3x3 inverse = H.inverse();
    if (!inverse.allFinite() || HomographyCrossesHorizon(H, x, y, width, height) ||
        HomographyCrossesHorizon(inverse, x, y, width, height)) {
        return 0;
    }
    const Corners rectangle = PolygonUtils::RectangleCorners(x, y, width, height);
    // Halving the unit square about the origin covers 0.25 of it while the inverse covers it all,
    // so the minimum, 0.25, keeps one direction from hiding the change of scale.
    return std::min(CoveredArea(H, rectangle), CoveredArea(inverse, rectangle)) / (width * height);
}

double HomographyArea(const tnl_matrix_3x3& H, double x, double y, double width, double height) {
    return PolygonUtils::Area(Mapped(H, PolygonUtils::RectangleCorners(x, y, width, height)));
}

void HomographySampsonDiagnostic(const tnl_matrix_3x3& H, tnl_vector_2& x0, tnl_vector_2& x1) {
    const tmv_H_sampson_metric metric(H);
    // Reads the points by reference, so the second call measures the corrected ones.
    const auto algebraicError = [&]() -> tnl_vector_2 {
        return metric.linearise(tmv_homogenize(x0), tmv_homogenize(x1)).epsilon;
    };
    const tnl_vector_2 before = algebraicError();
    const tnl_vector_4 correction = metric.correction(tmv_homogenize(x0), tmv_homogenize(x1));
    x0 -= correction.head<2>();
    x1 -= correction.tail<2>();
    const tnl_vector_2 after = algebraicError();

    std::ostringstream line;
    line.imbue(std::locale::classic());
    line << before.x() << ' ' << before.y() << '\t' << after.x() << ' ' << after.y() << '\n';
    std::cerr << line.str();
}

}  // namespace MultiView
