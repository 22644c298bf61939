/*
 * Scales both focal lengths by the ratio learnt from K(0, 0) and applies the learnt rotation from
 * the left, while the received position stays.
 */
#include "core/src/vision/georegistration/keyframes/Correction.h"

namespace quarnel::vision {

void Correction::learn(const DecomposedP& received, const DecomposedP& registered) {
    _focalScale = registered.K(0, 0) / received.K(0, 0);
    _rotationOffset = registered.R * received.R.transpose();
}

tmv_camera Correction::predict(DecomposedP received) const {
    received.K.diagonal().head<2>() *= _focalScale;
    return CameraUtils::ComposeP(received.K, _rotationOffset * received.R, received.C);
}

}  // namespace quarnel::vision
