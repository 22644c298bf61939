/*
 * Turns gradients into lengths and angles, as many at a time as the processor's vectors hold.
 * Highway's foreach_target compiles the first part once for each instruction set, and `to_polar`
 * picks the best one at run time. `convert_lanes` folds a gradient into the first eighth of the
 * circle, takes a polynomial arc tangent there and unfolds the result.
 */
#include "libs/imagecore/ops/Polar.h"

#undef HWY_TARGET_INCLUDE
// Must name this very file, which foreach_target includes again for each target.
#define HWY_TARGET_INCLUDE "libs/imagecore/ops/Polar.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace tic_detail::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

/// Abramowitz and Stegun 4.4.49, for 0 <= t <= 1.
template <class D, class V>
HWY_INLINE V arc_tangent(D d, V t) {
    constexpr float kTerms[] = {-0.0161657367F, 0.0429096138F, -0.0752896400F, 0.1065626393F,
                                -0.1420889944F, 0.1999355085F, -0.3333314528F, 1};
    const V square = hn::Mul(t, t);
    V sum = hn::Set(d, 0.0028662257F);
    // Horner's scheme in t squared, from the highest power down to the constant 1.
    for (const float term : kTerms) sum = hn::MulAdd(sum, square, hn::Set(d, term));
    return hn::Mul(sum, t);
}

template <class D>
HWY_INLINE void convert_lanes(D d, const float* dx, const float* dy, float* magnitude,
                              float* angle) {
    constexpr float kPi = 3.14159265F;
    const auto x = hn::LoadU(d, dx), y = hn::LoadU(d, dy), zero = hn::Zero(d);
    const auto across = hn::Abs(x), down = hn::Abs(y), larger = hn::Max(across, down);
    // A zero gradient is divided by 1 and so gets the angle 0 instead of NaN.
    const auto divisor = hn::IfThenElse(hn::Gt(larger, zero), larger, hn::Set(d, 1.0F));
    auto a = arc_tangent(d, hn::Div(hn::Min(across, down), divisor));
    // The folds are undone in this order. For (-1, 2), t is 0.5 and the angle 0.464; it becomes
    // 1.107 as y is the larger, then 2.034 as x is negative. With y = -2 the sign flips last.
    a = hn::IfThenElse(hn::Gt(down, across), hn::Sub(hn::Set(d, kPi / 2), a), a);
    a = hn::IfThenElse(hn::Lt(x, zero), hn::Sub(hn::Set(d, kPi), a), a);
    hn::StoreU(hn::IfThenElse(hn::Lt(y, zero), hn::Neg(a), a), d, angle);
    hn::StoreU(hn::Sqrt(hn::MulAdd(x, x, hn::Mul(y, y))), d, magnitude);
}

void convert_all(const float* dx, const float* dy, float* magnitude, float* angle, int count) {
    const hn::ScalableTag<float> wide;
    const int lanes = static_cast<int>(hn::Lanes(wide));
    int i = 0;
    for (; i + lanes <= count; i += lanes) {
        convert_lanes(wide, dx + i, dy + i, magnitude + i, angle + i);
    }
    // The rest goes one by one, so nothing past `count` is read or written. With 8 lanes and 19
    // gradients, these are the last 3.
    for (; i < count; ++i) {
        convert_lanes(hn::CappedTag<float, 1>(), dx + i, dy + i, magnitude + i, angle + i);
    }
}

}  // namespace tic_detail::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace tic_detail {

HWY_EXPORT(convert_all);

void to_polar(const float* dx, const float* dy, float* magnitude, float* angle, int count) {
    HWY_DYNAMIC_DISPATCH(convert_all)(dx, dy, magnitude, angle, count);
}

}  // namespace tic_detail
#endif
