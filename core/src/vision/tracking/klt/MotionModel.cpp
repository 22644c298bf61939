/*
 * Builds the motions a template can make: shift, turn with shift, turn and zoom with shift, and
 * affine. Each model pairs the velocities of its parameters at zero with a function from
 * parameters to a warp and one that measures a warp's distance from the identity. The velocities
 * must stay the derivatives of that warp function, in the same order, so a change to one calls for
 * a change to the other.
 */
#include "core/src/vision/tracking/klt/MotionModel.h"

#include <cmath>

namespace quarnel::vision {
namespace {

using Parameters = MotionModel::Parameters;
using Derivative = MotionModel::Derivative;

constexpr Derivative kShiftX{{1, 0, 0}, {}};
constexpr Derivative kShiftY{{}, {1, 0, 0}};
// From `makeSimilarity` at angle 0: cos * x + sin * y grows by y, and -sin * x + cos * y by -x.
constexpr Derivative kTurn{{0, 0, 1}, {0, -1, 0}};
constexpr Derivative kZoom{{0, 1, 0}, {0, 0, 1}};
constexpr Derivative kStretchX{{0, 1, 0}, {}};
constexpr Derivative kShearX{{0, 0, 1}, {}};
constexpr Derivative kShearY{{}, {0, 1, 0}};
constexpr Derivative kStretchY{{}, {0, 0, 1}};

Homography makeAffine(double xx, double xy, double yx, double yy, double x, double y) {
    const double rows[2][3] = {{xx, xy, x}, {yx, yy, y}};
    Homography warp;
    warp.setValues(rows, 2);
    return warp;
}

Homography makeSimilarity(const Parameters& p, double scale) {
    const double cosine = scale * std::cos(p[2]);
    const double sine = scale * std::sin(p[2]);
    return makeAffine(cosine, sine, -sine, cosine, p[0], p[1]);
}

MotionModel translation() {
    return {{kShiftX, kShiftY},
            [](const Parameters& p) { return makeTranslation(p[0], p[1]); },
            [](const Homography& h) -> Parameters {
                return {h(0, 2), h(1, 2)};
            }};
}

MotionModel rigid() {
    return {{kShiftX, kShiftY, kTurn},
            [](const Parameters& p) { return makeSimilarity(p, 1); },
            [](const Homography& h) -> Parameters {
                // The third number is the sine of the turn, close to the angle when that is small:
                // 0.1 gives 0.0998.
                return {h(0, 2), h(1, 2), h(0, 1)};
            }};
}

MotionModel similarity() {
    return {{kShiftX, kShiftY, kTurn, kZoom},
            [](const Parameters& p) { return makeSimilarity(p, 1 + p[3]); },
            [](const Homography& h) -> Parameters {
                // The first row is (scale * cos, scale * sin), so its length is the scale, and
                // dividing by it leaves the sine.
                const double scale = std::hypot(h(0, 0), h(0, 1));
                return {h(0, 2), h(1, 2), h(0, 1) / scale, scale - 1};
            }};
}

MotionModel affine() {
    return {
        {kShiftX, kShiftY, kStretchX, kShearX, kShearY, kStretchY},
        [](const Parameters& p) { return makeAffine(1 + p[2], p[3], p[4], 1 + p[5], p[0], p[1]); },
        [](const Homography& h) -> Parameters {
            return {h(0, 0) - 1, h(0, 1), h(0, 2), h(1, 0), h(1, 1) - 1, h(1, 2)};
        }};
}

}  // namespace

const MotionModel* MotionModel::find(KLTTracker::MotionModelEnum model) {
    // The enum's values index this array, so the order must follow them. It is built on the first
    // call and then kept, so the returned pointers stay valid.
    static const MotionModel models[] = {translation(), rigid(), similarity(), affine()};
    return model < std::size(models) ? &models[model] : nullptr;
}

Homography makeTranslation(double x, double y) {
    return makeAffine(1, 0, 0, 1, x, y);
}

}  // namespace quarnel::vision
