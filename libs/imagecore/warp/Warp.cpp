/*
 * Fills a box of the destination by mapping each of its pixels back into the source and
 * interpolating there. `warp` checks the images, inverts the projection, clips both boxes and
 * picks the `warpRows` for the sample type and interpolation. That crops the source and describes
 * each row as linear functions u, v and w, once per sign of w. `RowWarper` narrows the row to the
 * columns that can reach the source, then alternates between the vector code and single pixels.
 * Pixels that get nothing from the source keep their values.
 */
#include "libs/imagecore/warp/Warp.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>
#include <type_traits>

#include "libs/imagecore/warp/InteriorRun.h"

namespace imagecore {
namespace {

using detail::Linear;
using detail::RowMapping;

/// Rounding must not push a position that lies on the source's edge out of it.
constexpr double kEdgeTolerance = 1e-7;
/// How many pixels are done one by one before the vector code is tried again.
constexpr int kScalarStretch = 4;

int elementsOf(const tic_image_base& image) {
    return tic_elements_per_pixel(image.format());
}

// The stride may be negative, hence its absolute value; rows must not overlap. The product is
// taken in 64 bits so that it cannot overflow.
bool isValid(const tic_image_base& image) {
    return !image.empty() && image.width() > 0 && image.height() > 0 &&
           image.has_adjacent_pixels() &&
           std::abs(image.stride()) >= std::int64_t{image.width()} * image.pixel_step();
}

// The inverse is the matrix of cofactors, transposed, over the determinant.
std::optional<Projection> invert(const Projection& m) {
    Projection inverse = {
        m[4] * m[8] - m[5] * m[7], m[2] * m[7] - m[1] * m[8], m[1] * m[5] - m[2] * m[4],
        m[5] * m[6] - m[3] * m[8], m[0] * m[8] - m[2] * m[6], m[2] * m[3] - m[0] * m[5],
        m[3] * m[7] - m[4] * m[6], m[1] * m[6] - m[0] * m[7], m[0] * m[4] - m[1] * m[3]};
    // The first row of `m` times the first column of the cofactors, which are already at hand.
    const double determinant = m[0] * inverse[0] + m[1] * inverse[3] + m[2] * inverse[6];
    // Turns away zero, subnormal, infinite and undefined determinants. The division can still
    // overflow, so each element is checked as well.
    if (!std::isnormal(determinant)) return std::nullopt;
    for (double& element : inverse) {
        element /= determinant;
        if (!std::isfinite(element)) return std::nullopt;
    }
    return inverse;
}

/// The columns begin <= x < end of a destination row.
struct Span {
    int begin;
    int end;

    /// Keeps the columns where `f` is not negative, and one more in case of rounding.
    void keepWherePositive(const Linear& f) {
        if (f.slope == 0) {
            if (f.atZero < 0) end = begin;
            return;
        }
        const double root = -f.atZero / f.slope;
        // The span stays as it is; it is only a first selection, and `coverage` still judges
        // pixels done singly.
        if (std::isnan(root)) return;
        if (f.slope > 0) {
            // For a root at 10.4 the span begins at 9, although column 11 is the first with f >=
            // 0. Clamping before the cast keeps it defined for huge or infinite roots and never
            // lets begin pass end.
            begin = static_cast<int>(std::clamp<double>(root - 1, begin, end));
        } else {
            // `end` is exclusive, hence 2 more: a root at 10.4 gives 12, so column 11 is the last
            // one kept.
            end = static_cast<int>(std::clamp<double>(root + 2, begin, end));
        }
    }

    /// Keeps the columns where low <= position / w <= high, for a positive w.
    void keepBetween(const Linear& position, const Linear& w, double low, double high) {
        // Multiplying low <= position / w by a positive w gives position - low * w >= 0, which is
        // linear again and needs no division.
        keepWherePositive({position.atZero - low * w.atZero, position.slope - low * w.slope});
        keepWherePositive({high * w.atZero - position.atZero, high * w.slope - position.slope});
    }
};

/// The samples along one axis that make up a value, with their weights.
template <int kCount>
struct Taps {
    int index[kCount];
    float weight[kCount];

    Taps(double position, int extent) {
        const double anchor = std::floor(kCount == 1 ? position + 0.5 : position);
        for (int i = 0; i < kCount; ++i) {
            // Two taps start at the anchor and four start one before it. Clamping repeats the edge
            // sample: position 0.25 with four taps reads 0, 0, 1, 2.
            index[i] = std::clamp(static_cast<int>(anchor) + i - (kCount - 1) / 2, 0, extent - 1);
        }
        const auto t = static_cast<float>(position - anchor);
        if constexpr (kCount == 1) {
            weight[0] = 1;
        } else if constexpr (kCount == 2) {
            weight[0] = 1 - t;
            weight[1] = t;
        } else {
            // Catmull-Rom weights, which add up to 1: t = 0.5 gives -0.0625, 0.5625, 0.5625,
            // -0.0625. As the outer ones are negative, a result can overshoot the samples.
            weight[0] = ((2 - t) * t - 1) * t / 2;
            weight[1] = ((3 * t - 5) * t * t + 2) / 2;
            weight[2] = ((4 - 3 * t) * t + 1) * t / 2;
            weight[3] = (t - 1) * t * t / 2;
        }
    }
};

template <typename Sample>
Sample toSample(float value) {
    if constexpr (std::is_floating_point_v<Sample>) {
        return value;
    } else {
        constexpr float kLargest = std::numeric_limits<Sample>::max();
        // Adding a half and cutting off the fraction rounds to nearest. The clamp takes care of
        // cubic overshoot: 255.7 becomes 255 and -3 becomes 0 in a byte.
        return static_cast<Sample>(std::clamp(value + 0.5F, 0.0F, kLargest));
    }
}

/// Fills destination rows from a source that has been cropped to its box.
template <typename Sample, int kTaps>
class RowWarper {
public:
    RowWarper(const tic_image_base& source, Edge edge)
        : _source(source), _channels(elementsOf(source)), _edge(edge) {
        // The vector code has no cubic sampling, holds a pixel in one 32-bit word and adds byte
        // offsets in int. Where a source breaks one of these limits, `_words` stays empty and all
        // pixels are done singly.
        if (kTaps <= 2 && source.pixel_step() <= 4 &&
            std::max(source.width(), source.height()) < detail::WordSource::kSideLimit &&
            std::abs(source.stride()) <= std::numeric_limits<int>::max() / source.height()) {
            _words = {source.address(0, 0), source.width(), source.height(), source.stride(),
                      sizeof(Sample),       _channels,      kTaps == 1};
        }
    }

    /// Fills the pixels of `span` that come from the source with a positive w.
    void warp(Sample* row, Span span, const RowMapping& mapping) const {
        // Must come first, since `keepBetween` holds only for a positive w.
        span.keepWherePositive(mapping.w);
        // Smooth edges reach almost one pixel beyond the outer centres, which lie at 0 and width -
        // 1; hence -1 and width.
        span.keepBetween(mapping.u, mapping.w, -1, _source.width());
        span.keepBetween(mapping.v, mapping.w, -1, _source.height());
        for (int x = span.begin; x < span.end;) {
            if (_words) x = detail::warpInteriorRun(row, x, span.end, mapping, *_words);
            // Does at least one pixel while any are left, so the loop advances even if the vector
            // code declines at once.
            for (const int stop = x + std::min(kScalarStretch, span.end - x); x < stop; ++x) {
                // The span may include spare columns where w is zero or negative.
                if (const double w = mapping.w(x); w > 0) {
                    warpPixel(row + std::ptrdiff_t{x} * _channels, mapping.u(x) / w,
                              mapping.v(x) / w);
                }
            }
        }
    }

private:
    /// The source's share, from 0 to 1, of a pixel that comes from `position` along one axis.
    float coverage(double position, int extent) const {
        // The distance outside the range of pixel centres, negative within it. With extent 100,
        // position 99.25 is 0.25 beyond: the share is 0.75 for `Smooth`, 1 for `Sides` and
        // otherwise 0.
        const double beyond = std::max(-position, position - (extent - 1));
        if (beyond <= kEdgeTolerance) return 1;
        if (_edge == Edge::Sides) return beyond <= 0.5 + kEdgeTolerance ? 1 : 0;
        return _edge == Edge::Smooth && beyond < 1 ? static_cast<float>(1 - beyond) : 0;
    }

    void warpPixel(Sample* pixel, double u, double v) const {
        const float share = coverage(u, _source.width()) * coverage(v, _source.height());
        // Also keeps far-off and undefined positions away from `Taps`, whose cast to int they
        // would break.
        if (share == 0) return;
        const Taps<kTaps> columns(u, _source.width());
        const Taps<kTaps> rows(v, _source.height());
        for (int c = 0; c < _channels; ++c) {
            float value = 0;
            for (int j = 0; j < kTaps; ++j) {
                const Sample* samples =
                    reinterpret_cast<const Sample*>(_source.address(0, rows.index[j])) + c;
                for (int i = 0; i < kTaps; ++i) {
                    value += rows.weight[j] * columns.weight[i] *
                             samples[std::ptrdiff_t{columns.index[i]} * _channels];
                }
            }
            // A partial share blends with what the destination already holds, so its old contents
            // matter along smooth edges.
            pixel[c] = toSample<Sample>(share == 1 ? value : pixel[c] + (value - pixel[c]) * share);
        }
    }

    const tic_image_base& _source;
    int _channels;
    Edge _edge;
    std::optional<detail::WordSource> _words;
};

template <int kTaps, typename Sample>
void warpRows(const tic_image_base& destination, const tic_rectangle<int>& to,
              const tic_image_base& source, const tic_rectangle<int>& from,
              const Projection& inverse, Edge edge) {
    // Not valid means that a box misses its image; there is nothing to fill.
    if (!to.valid || !from.valid) return;
    // Interpolation then repeats the pixels at the box's edge instead of reading those outside it.
    const tic_image_base cropped = source.view(from.x0, from.y0, from.width(), from.height());
    const RowWarper<Sample, kTaps> warper(cropped, edge);

    for (int y = to.y0; y < to.y1; ++y) {
        // A projection's sign is arbitrary, so the source may show on either side of the horizon.
        for (const double sign : {1.0, -1.0}) {
            const Linear w{sign * (inverse[7] * y + inverse[8]), sign * inverse[6]};
            const auto axis = [&](const double* m, int origin) {
                // Makes positions relative to the cropped source, as (u - origin * w) / w = u / w
                // - origin: 25.5 with origin 20 becomes 5.5. Negating u, v and w together leaves
                // the quotients unchanged.
                return Linear{sign * (m[1] * y + m[2]) - origin * w.atZero,
                              sign * m[0] - origin * w.slope};
            };
            warper.warp(reinterpret_cast<Sample*>(destination.address(0, y)), {to.x0, to.x1},
                        {axis(&inverse[0], from.x0), axis(&inverse[3], from.y0), w});
        }
    }
}

using RowsWarp = decltype(&warpRows<1, float>);

template <typename Sample>
RowsWarp chooseWarp(Interpolation interpolation) {
    switch (interpolation) {
        case Interpolation::Nearest: return warpRows<1, Sample>;
        case Interpolation::Linear: return warpRows<2, Sample>;
        case Interpolation::Cubic: return warpRows<4, Sample>;
    }
    // Reached by a value outside the enumeration, which `warp` reports as `BadInterpolation`.
    return nullptr;
}

}  // namespace

WarpResult warp(tic_image_base destination, const tic_rectangle<int>& destinationBox,
                const tic_image_base& source, const tic_rectangle<int>& sourceBox,
                const Projection& sourceToDestination, const WarpOptions& options) {
    const int type = source.pixel_type();
    // All checks precede the first write, so the destination is unchanged when an error is
    // returned.
    if (!isValid(destination) || !isValid(source) ||
        elementsOf(destination) != elementsOf(source) || destination.pixel_type() != type ||
        (type != tic_8u && type != tic_16u && type != tic_32f)) {
        return WarpResult::BadImage;
    }
    const std::optional<Projection> inverse = invert(sourceToDestination);
    if (!inverse) return WarpResult::SingularTransform;

    const RowsWarp warpAll = type == tic_8u    ? chooseWarp<std::uint8_t>(options.interpolation)
                             : type == tic_16u ? chooseWarp<std::uint16_t>(options.interpolation)
                                               : chooseWarp<float>(options.interpolation);
    if (!warpAll) return WarpResult::BadInterpolation;
    // Boxes may extend past their images. If either shares no area with its image, nothing is
    // drawn and the result is still `Done`.
    warpAll(destination, tic_rectangle<int>::shared_area(destinationBox, destination.bounds()),
            source, tic_rectangle<int>::shared_area(sourceBox, source.bounds()), *inverse,
            options.edge);
    return WarpResult::Done;
}

// Turns about the origin, then shifts. By 90 degrees, (1, 0) goes to (0, -1) before the shift,
// which is anticlockwise where y grows downwards.
Projection rotationProjection(double degrees, double xShift, double yShift) {
    const double radians = degrees * std::numbers::pi / 180;
    const double cosine = std::cos(radians);
    const double sine = std::sin(radians);
    return {cosine, sine, xShift, -sine, cosine, yShift, 0, 0, 1};
}

}  // namespace imagecore
