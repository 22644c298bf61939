#pragma once

#include "libs/multiview/geometry/CameraUtils.h"

namespace quarnel::vision {

/// How the last registered frame's camera differed from its metadata. It stands in for the
/// registration of the frames that follow; at first it changes nothing.
class Correction {
public:
    void learn(const DecomposedP& received, const DecomposedP& registered);
    tmv_camera predict(DecomposedP received) const;

private:
    double _focalScale = 1;
    tnl_matrix_3x3 _rotationOffset = tnl_matrix_3x3::Identity();
};

}  // namespace quarnel::vision
