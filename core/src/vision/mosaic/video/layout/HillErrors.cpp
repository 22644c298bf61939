#include "core/src/vision/mosaic/video/layout/HillErrors.h"

#include <Eigen/LU>
#include <cmath>

namespace Tarrow {

HillErrors::HillErrors(const std::array<tnl_vector_2, 4>& corners) {
    for (int i = 0; i < kPlaces; ++i) {
        const double x = double(i % kColumns) / (kColumns - 1);
        const double y = double(i / kColumns) / (kRows - 1);
        _places[i] = (1 - y) * ((1 - x) * corners[0] + x * corners[1]) +
                     y * ((1 - x) * corners[3] + x * corners[2]);
    }

    tnl_matrix_fixed<2 * kPlaces, EChangeCount> moves;
    for (int i = 0; i < kPlaces; ++i) {
        for (int change = 0; change < EChangeCount; ++change) {
            moves.block<2, 1>(2 * i, change) =
                moveOf(_places[i], Homography::Identity(), generatorOf(FrameChange::Unit(change)));
        }
    }
    _changeByMoves = (moves.transpose() * moves).inverse() * moves.transpose();

    // Hills longer than a frame lift all of it, or let it slope, by as much at half a width from
    // its centre. Of shorter ones, the heights are less alike the farther two places are apart.
    for (int i = 0; i < kPlaces; ++i) {
        for (int j = 0; j < kPlaces; ++j) {
            const double ofLongHills = 1 + 4 * _places[i].dot(_places[j]);
            const double ofShortHills = std::exp(-(_places[i] - _places[j]).norm());
            _heights(i, j) = ofLongHills + ofShortHills;
        }
    }
}

ChangeMap HillErrors::covariance(const Homography& toGround, const tnl_vector_2& way) const {
    const Homography moved = toGround.inverse().leftCols<2>() * way * toGround.row(2);
    tnl_matrix_fixed<EChangeCount, kPlaces> changeByHeights;
    for (int i = 0; i < kPlaces; ++i) {
        changeByHeights.col(i) =
            _changeByMoves.middleCols<2>(2 * i) * moveOf(_places[i], Homography::Identity(), moved);
    }
    return changeByHeights * _heights * changeByHeights.transpose();
}

}  // namespace Tarrow
