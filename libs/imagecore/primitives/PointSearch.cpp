/*
 * Follows points from one picture to another by matching the square window around each, from the
 * coarsest pyramid level to the finest. At each level `Template::cut` samples the window in the
 * first picture and its slopes, and `seek` repeats `Template::findStep` in the second until the
 * step is small. The result is the starting place for the next level, and `Template::compare`
 * measures the remaining difference at level 0. `View` supplies the interpolated pixels, and
 * `Patch` stores them in whole vectors whose surplus lanes must not count. `cut` must succeed
 * before `findStep` or `compare` is used.
 */
#include "libs/imagecore/primitives/PointSearch.h"

#include <algorithm>
#include <cmath>
#include <opencv2/core.hpp>
#include <vector>

#undef HWY_TARGET_INCLUDE
// The next header includes this same file once for each instruction set, so the path must keep
// naming this file, and it must come before highway.h.
#define HWY_TARGET_INCLUDE "libs/imagecore/primitives/PointSearch.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace tic_ipp::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

// At most 16 lanes, fewer on narrower targets, so code must ask `countLanes` and not assume a
// width.
constexpr hn::CappedTag<float, 16> kFloats;
using Floats = hn::Vec<decltype(kFloats)>;

int countLanes() {
    return static_cast<int>(hn::Lanes(kFloats));
}

HWY_INLINE Floats splat(float value) {
    return hn::Set(kFloats, value);
}

HWY_INLINE float sum(Floats values) {
    return hn::GetLane(hn::SumOfLanes(kFloats, values));
}

/// Values for each pixel of a square window, in rows of whole vectors.
class Patch {
public:
    // The stride is `side` rounded up to whole vectors: with 8 lanes, a side of 21 gives 24. A
    // load that starts off a vector boundary may run into the next row, or after the last row into
    // the extra values at the end.
    explicit Patch(int side)
        : _side(side),
          _stride((side + countLanes() - 1) / countLanes() * countLanes()),
          // Neighbours of the last vector are read too.
          _values(static_cast<std::size_t>(_stride) * side + countLanes()) {}

    int side() const { return _side; }
    int stride() const { return _stride; }
    HWY_INLINE Floats load(int x, int y) const {
        return hn::LoadU(kFloats, &_values[static_cast<std::size_t>(y) * _stride + x]);
    }
    HWY_INLINE void store(Floats values, int x, int y) {
        hn::StoreU(values, kFloats, &_values[static_cast<std::size_t>(y) * _stride + x]);
    }

private:
    int _side;
    int _stride;
    std::vector<float> _values;
};

/// Where the top left pixel of a window lies, which may be between pixels.
using Corner = tic_ipp_point_32f;

/// The pixels under a window. Beyond its edges the picture is mirrored.
class View {
public:
    // Chooses between reading the picture in place and reading a mirrored copy. In the first case
    // `_pixels` points into `image`, which must stay alive until the next call.
    void look(const tic_grey_image& image, const Corner& corner, const Patch& window) {
        // Rounding down, not towards zero, keeps the fractions in 0..1 for negative corners: -0.25
        // gives pixel -1 and fraction 0.75.
        const int x = static_cast<int>(std::floor(corner.x));
        const int y = static_cast<int>(std::floor(corner.y));
        _across = corner.x - static_cast<float>(x);
        _down = corner.y - static_cast<float>(y);
        // Interpolation needs one more row and column than the window, and whole vectors read up
        // to the stride plus one. A side of 21 with 8 lanes needs 22 columns but reads 25.
        const int side = window.side() + 1, columnsRead = window.stride() + 1;
        // The needed pixels must all lie in the picture. The surplus ones may lie past the end of
        // a row, provided that there is memory behind the last row read.
        if (x >= 0 && y >= 0 && x + side <= image.width() && y + side <= image.height() &&
            (x + columnsRead <= image.width() || hasRowAfter(image, y + side, columnsRead))) {
            _pixels = image.row(y) + x;
            _stride = image.stride();
            return;
        }
        // Only the first `side` bytes of each row are filled below; the rest exist so that
        // whole-vector reads stay inside the buffer.
        _copy.resize(static_cast<std::size_t>(columnsRead) * side);
        _columns.resize(side);
        for (int u = 0; u < side; ++u) _columns[u] = mirror(x + u, image.width());
        for (int v = 0; v < side; ++v) {
            const std::uint8_t* row = image.row(mirror(y + v, image.height()));
            std::uint8_t* copy = &_copy[static_cast<std::size_t>(v) * columnsRead];
            for (const int column : _columns) *copy++ = row[column];
        }
        _pixels = _copy.data();
        _stride = columnsRead;
    }

    /// Calls `use` with each vector of grey levels and its place in the window.
    template <class Use>
    HWY_INLINE void interpolate(const Patch& window, const Use& use) const {
        // Goes down one strip of vectors at a time, so that the row below becomes the row above
        // and each row is interpolated across once. Lanes at or beyond `side` hold arbitrary
        // greys, which `use` has to mask or cancel.
        for (int x = 0; x < window.stride(); x += countLanes()) {
            Floats above = interpolateAcross(x, 0);
            for (int y = 0; y < window.side(); ++y) {
                const Floats below = interpolateAcross(x, y + 1);
                use(hn::MulAdd(hn::Sub(below, above), splat(_down), above), x, y);
                above = below;
            }
        }
    }

private:
    /// Whether what a window's last vectors hold beyond it may come from the next row.
    static bool hasRowAfter(const tic_grey_image& image, int end, int columnsRead) {
        return end < image.height() && image.stride() >= columnsRead;
    }

    // The edge pixel is not repeated: position -1 maps to 1, and position `size` to size - 2.
    static int mirror(int position, int size) {
        if (position >= 0 && position < size) return position;
        return cv::borderInterpolate(position, size, cv::BORDER_REFLECT_101);
    }

    HWY_INLINE Floats interpolateAcross(int x, int y) const {
        const std::uint8_t* pixel = _pixels + y * _stride + x;
        const Floats left = load(pixel);
        return hn::MulAdd(hn::Sub(load(pixel + 1), left), splat(_across), left);
    }

    // Reads one byte for each float lane and widens it through 32-bit integers, so the grey levels
    // keep their range of 0 to 255.
    static HWY_INLINE Floats load(const std::uint8_t* pixels) {
        constexpr hn::Rebind<std::int32_t, decltype(kFloats)> kWords;
        constexpr hn::Rebind<std::uint8_t, decltype(kFloats)> kBytes;
        return hn::ConvertTo(kFloats, hn::PromoteTo(kWords, hn::LoadU(kBytes, pixels)));
    }

    const std::uint8_t* _pixels = nullptr;
    std::ptrdiff_t _stride = 0;
    float _across = 0;
    float _down = 0;
    std::vector<std::uint8_t> _copy;
    std::vector<int> _columns;  ///< Where those of `_copy` come from.
};

/// A window of the first picture, and how its grey levels change when it moves.
class Template {
public:
    explicit Template(int side)
        : _greys(side),
          _across(side),
          _down(side),
          _margined(side + 2),
          _area(static_cast<float>(side) * static_cast<float>(side)) {}

    /// False if the window looks alike wherever it moves along some line.
    bool cut(const tic_grey_image& image, const Corner& corner) {
        // Starts one pixel up and to the left, so that pixel (1, 1) of `_margined` is pixel (0, 0)
        // of the window and the slopes at its edge have neighbours.
        _view.look(image, {corner.x - 1, corner.y - 1}, _margined);
        _view.interpolate(
            _margined, [&](Floats greys, int x, int y) HWY_ATTR { _margined.store(greys, x, y); });
        differentiate(image, corner);
        // The smaller eigenvalue of the matrix of slope products. A diagonal edge with _xx = _yy =
        // _xy = 100 gives (200 - 200) / 2 = 0 and is refused, since sliding along it changes
        // nothing.
        const float leastSlope = (_xx + _yy - std::hypot(_xx - _yy, 2 * _xy)) / 2;
        // For a side of 21 the limit is 0.1 * 441 = 44.1. The determinant is tested separately
        // because `findStep` divides by it and rounding could bring it to 0.
        return leastSlope > kLeastSlope * _area && _determinant > 0;
    }

    /// How far the surroundings of a point must be left behind to look like the template.
    Corner findStep(const tic_grey_image& image, const Corner& corner) {
        Floats x = hn::Zero(kFloats), y = x;
        _view.look(image, corner, _greys);
        _view.interpolate(_greys, [&](Floats greys, int u, int v) HWY_ATTR {
            // No mask is needed here: `differentiate` stored slopes of 0 in the surplus lanes and
            // outside the picture, so their products vanish.
            const Floats change = hn::Sub(greys, _greys.load(u, v));
            x = hn::MulAdd(change, _across.load(u, v), x);
            y = hn::MulAdd(change, _down.load(u, v), y);
        });
        // Solves the two least-squares equations for the step by Cramer's rule, with the sign that
        // reduces the difference. With _xx = _yy = 100, _xy = 0 and alongX = -50, the step is 5000
        // / 10000 = 0.5 to the right.
        const float alongX = sum(x), alongY = sum(y);
        return {(_xy * alongY - _yy * alongX) / _determinant,
                (_xy * alongX - _xx * alongY) / _determinant};
    }

    /// How the surroundings of a point differ from the template.
    void compare(const tic_grey_image& image, const Corner& corner, found_point& point) {
        Floats change = hn::Zero(kFloats), error = change;
        _view.look(image, corner, _greys);
        _view.interpolate(_greys, [&](Floats greys, int x, int y) HWY_ATTR {
            // Greys, unlike slopes, are not 0 in the surplus lanes, so these must be masked out
            // before they enter the sums.
            const auto inside = hn::FirstN(kFloats, std::max(_greys.side() - x, 0));
            const Floats difference = hn::IfThenElseZero(inside, hn::Sub(greys, _greys.load(x, y)));
            change = hn::Add(change, difference);
            error = hn::Add(error, hn::Abs(difference));
        });
        // Means over the window, the first of absolute and the second of signed differences. If
        // half the pixels rise by 3 and half fall by 3, the error is 3 and the brightening 0.
        point.error = sum(error) / _area;
        point.brightening = sum(change) / _area;
    }

private:
    /// In squared grey levels per pixel. Below it noise decides where a window is found.
    static constexpr float kLeastSlope = 0.1F;

    /// Takes the inner pixels of `_margined`, with their slopes by the kernel of Scharr. Beyond the
    /// picture, where its mirror image moves the other way, the slopes are 0.
    void differentiate(const tic_grey_image& image, const Corner& corner) {
        // The weights 3, 10 and 3 add up to 16 / 32, and the differences span two pixels, so a
        // ramp of 1 grey level per pixel gives a slope of exactly 1.
        const auto smooth = [](Floats before, Floats middle, Floats after) HWY_ATTR {
            return hn::MulAdd(hn::Add(before, after), splat(3.0F / 32),
                              hn::Mul(middle, splat(10.0F / 32)));
        };
        const auto isInside = [](Floats positions, int size) HWY_ATTR {
            return hn::And(hn::Ge(positions, splat(0)),
                           hn::Le(positions, splat(static_cast<float>(size - 1))));
        };
        Floats xx = hn::Zero(kFloats), xy = xx, yy = xx;
        for (int x = 0; x < _greys.stride(); x += countLanes()) {
            // Positions in the picture, one per lane. They start from the window's own corner, not
            // from the margin's, because the slope belongs to the middle pixel of each 3 by 3
            // block.
            const Floats columns = hn::Iota(kFloats, corner.x + static_cast<float>(x));
            const auto columnsInside = hn::And(hn::FirstN(kFloats, std::max(_greys.side() - x, 0)),
                                               isInside(columns, image.width()));
            for (int y = 0; y < _greys.side(); ++y) {
                const auto inside =
                    hn::And(columnsInside,
                            isInside(splat(corner.y + static_cast<float>(y)), image.height()));
                const auto at = [&](int u, int v) HWY_ATTR { return _margined.load(x + u, y + v); };
                const Floats across = hn::IfThenElseZero(
                    inside, smooth(hn::Sub(at(2, 0), at(0, 0)), hn::Sub(at(2, 1), at(0, 1)),
                                   hn::Sub(at(2, 2), at(0, 2))));
                const Floats down = hn::IfThenElseZero(
                    inside, smooth(hn::Sub(at(0, 2), at(0, 0)), hn::Sub(at(1, 2), at(1, 0)),
                                   hn::Sub(at(2, 2), at(2, 0))));
                // Stored without the mask, since a mirrored grey level is still compared, while
                // its slope must not steer the step.
                _greys.store(at(1, 1), x, y);
                _across.store(across, x, y);
                _down.store(down, x, y);
                xx = hn::MulAdd(across, across, xx);
                xy = hn::MulAdd(across, down, xy);
                yy = hn::MulAdd(down, down, yy);
            }
        }
        _xx = sum(xx);
        _xy = sum(xy);
        _yy = sum(yy);
        _determinant = _xx * _yy - _xy * _xy;
    }

    // Serves both pictures in turn, so each use begins with a call to `look`.
    View _view;
    Patch _greys;
    Patch _across, _down;
    Patch _margined;  ///< The greys with one more pixel on every side.
    float _area;
    /// The sums of the products of the slopes.
    float _xx = 0, _xy = 0, _yy = 0, _determinant = 0;
};

/// Whether the window covers a part of the picture.
bool isNear(const tic_grey_image& image, const Corner& corner, int side) {
    // A corner that is NaN fails these comparisons. Testing before `look` also keeps its
    // conversion to int within range.
    const auto isWithin = [side](float begin, int size) {
        return begin >= static_cast<float>(-side) && begin < static_cast<float>(size);
    };
    return isWithin(corner.x, image.width()) && isWithin(corner.y, image.height());
}

/// Moves `corner` to where the picture looks like the template. False if that leads away from it.
bool seek(Template& pattern, const tic_grey_image& image, const point_search& search,
          Corner& corner) {
    // Running out of iterations is no failure: the corner reached so far is kept. With none
    // allowed, the corner stays where it was.
    Corner last{};
    for (int i = 0; i < search.max_iterations; ++i) {
        if (!isNear(image, corner, search.window)) return false;
        const Corner step = pattern.findStep(image, corner);
        corner = {corner.x + step.x, corner.y + step.y};
        // Squares are compared, which saves a root. The step has already been applied when the
        // loop ends.
        if (step.x * step.x + step.y * step.y <= search.threshold * search.threshold) break;
        // It goes to and fro.
        constexpr float kSame = 0.01F;
        // Two steps that cancel would repeat until the iterations ran out, so the midpoint is
        // taken: after 10.0 to 10.4 and back to 10.0, the corner becomes 10.2. The first pass is
        // excluded because `last` is still 0.
        if (i > 0 && std::abs(step.x + last.x) < kSame && std::abs(step.y + last.y) < kSame) {
            corner = {corner.x - step.x / 2, corner.y - step.y / 2};
            break;
        }
        last = step;
    }
    // The last step may have led out of the picture after the test at the top of the loop.
    return isNear(image, corner, search.window);
}

found_point followPoint(Template& pattern, const tic_grey_pyramid& first,
                        const tic_grey_pyramid& second, const point_search& search,
                        const tic_ipp_point_32f& start, const tic_ipp_point_32f& guess) {
    // Points mark the centre of a window and corners its top left pixel: a window of 21 puts them
    // 10 apart at every level.
    const float half = static_cast<float>(search.window - 1) / 2;
    found_point point{guess};
    for (int level = search.top_level; level >= 0; --level) {
        // Positions are kept at full resolution between levels. On level 2, x = 100 becomes 25,
        // and a shift of 1 pixel there moves the point by 4.
        const float scale = std::ldexp(1.0F, -level);
        const Corner from{start.x * scale - half, start.y * scale - half};
        Corner to{point.position.x * scale - half, point.position.y * scale - half};
        // The order matters, as `seek` needs the slopes that `cut` computes. A failure does not
        // end the loop: the position reached is carried on, and the finest level alone decides
        // `is_found`.
        point.is_found = isNear(first[level], from, search.window) &&
                         pattern.cut(first[level], from) &&
                         seek(pattern, second[level], search, to);
        point.position = {(to.x + half) / scale, (to.y + half) / scale};
        // Uses the template cut at this same level, so it must run before another `cut`.
        if (level == 0 && point.is_found) pattern.compare(second[level], to, point);
    }
    return point;
}

}  // namespace

std::vector<found_point> follow(const tic_grey_pyramid& first, const tic_grey_pyramid& second,
                                const point_search& search,
                                std::span<const tic_ipp_point_32f> starts,
                                std::span<const tic_ipp_point_32f> guesses) {
    // One template serves all points, which spares allocating its buffers for each. They are
    // overwritten as it goes, so threads must not share it.
    Template pattern(search.window);
    std::vector<found_point> points;
    points.reserve(starts.size());
    // Results keep the order of `starts`. `guesses` is indexed alike without a check and must be
    // at least as long.
    for (std::size_t k = 0; k < starts.size(); ++k) {
        points.push_back(followPoint(pattern, first, second, search, starts[k], guesses[k]));
    }
    return points;
}

}  // namespace tic_ipp::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace tic_ipp {

// Builds the table of the compiled versions of `follow`. It stands under HWY_ONCE because the
// repeated inclusions would otherwise define it again.
HWY_EXPORT(follow);

std::vector<found_point> follow_points(const tic_grey_pyramid& first,
                                       const tic_grey_pyramid& second, const point_search& search,
                                       std::span<const tic_ipp_point_32f> starts,
                                       std::span<const tic_ipp_point_32f> guesses) {
    // Picks the version for the best instruction set that the running processor supports.
    return HWY_DYNAMIC_DISPATCH(follow)(first, second, search, starts, guesses);
}

}  // namespace tic_ipp
#endif
