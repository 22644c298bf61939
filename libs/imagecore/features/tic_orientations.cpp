/*
 * Gives keypoints their dominant gradient directions. For each keypoint, `OrientationFinder`
 * copies an unturned patch of its level, computes the gradients, collects weighted votes in a
 * circular histogram, smooths it and takes the peaks. The finder holds the disc's weights and the
 * patch buffers, and is built once per call because they depend on the radius alone.
 */
#include <algorithm>
#include <cmath>

#include "libs/imagecore/features/PatchGradients.h"
#include "libs/imagecore/features/tic_descriptors.h"

using namespace tic_detail;

namespace {

constexpr int kBins = 36;
// Slightly fewer than 36 to the circle. Stored features depend on these values.
constexpr float kBinsPerRadian = 5.6969366F;
// The inverse of `kBinsPerRadian`. The two must change together, or peaks would turn into wrong
// angles.
constexpr float kRadiansPerBin = 0.17553294F;

using Histogram = std::array<float, kBins>;

float before(const Histogram& bins, int j) {
    return bins[(j + kBins - 1) % kBins];
}

float after(const Histogram& bins, int j) {
    return bins[(j + 1) % kBins];
}

Histogram smoothed(Histogram bins) {
    for (int pass = 0; pass < 6; ++pass) {
        // The copy makes each pass read only values of the pass before. A lone bin of 100 becomes
        // 25, 50, 25 after one pass, and the sum is kept.
        const Histogram old = bins;
        for (int j = 0; j < kBins; ++j) {
            bins[j] = 0.25F * (before(old, j) + after(old, j)) + 0.5F * old[j];
        }
    }
    return bins;
}

void take_peaks(const Histogram& bins, tic_keypoint& keypoint) {
    const float least = 0.8F * std::ranges::max(bins);
    int count = 0;
    for (int j = 0; j < kBins; ++j) {
        const float left = before(bins, j), right = after(bins, j);
        if (bins[j] < least || bins[j] <= left || bins[j] <= right) continue;
        // The vertex of a parabola through three bins. Heights 6, 10 and 8 give 0.5 * -2 / (-4 -
        // 2) = 0.17, towards the higher neighbour. The denominator is negative, since both
        // neighbours are strictly lower.
        const float offset = 0.5F * (left - right) / ((left - bins[j]) + (right - bins[j]));
        const float angle = (j + offset) * kRadiansPerBin - kPi;
        if (count < tic_max_orientations) {
            keypoint.orientations[count] = angle < -kPi ? angle + 2 * kPi : angle;
        }
        // Goes on counting beyond the array's four places, so that too many peaks can be told from
        // exactly four. In that case, or with no peak, the keypoint gets the single direction 0.
        ++count;
    }
    const bool is_clear = count >= 1 && count <= tic_max_orientations;
    keypoint.n_orientations = is_clear ? count : 1;
    if (!is_clear) keypoint.orientations = {};
}

class OrientationFinder {
public:
    // `_reach` must stay declared before `_gradients`, whose size depends on it. The weights fall
    // from 1 at the centre to exp(-0.5), about 0.61, at the rim.
    explicit OrientationFinder(int radius)
        : _reach(radius + PatchGradients::kMargin), _gradients(2 * _reach + 1) {
        for (int b = -radius; b <= radius; ++b) {
            for (int a = -radius; a <= radius; ++a) {
                const int square = a * a + b * b;
                if (square > radius * radius) continue;
                _disc.push_back({(_reach + b) * (2 * _reach + 1) + _reach + a,
                                 std::exp(-square / (2.0F * radius * radius))});
            }
        }
    }

    void assign(const tic_grey_image& image, tic_keypoint& keypoint) {
        if (!cut_patch(image, static_cast<float>(keypoint.level_x),
                       static_cast<float>(keypoint.level_y))) {
            return;
        }
        _gradients.compute();
        take_peaks(smoothed(count_directions()), keypoint);
    }

private:
    struct WeightedPixel {
        int index;
        float weight;
    };

    bool cut_patch(const tic_grey_image& image, float x, float y) {
        const float reach = _reach + 1;
        const auto fits = [&](float position, int extent) {
            // Truncation towards zero turns a left edge between -1 and 0 into column 0, so the
            // indices don't become negative. A NaN position fails the comparisons.
            return position - reach > -1 && position + reach + 0.999F < extent;
        };
        if (!fits(x, image.width()) || !fits(y, image.height())) return false;
        const int left = static_cast<int>(x - reach), top = static_cast<int>(y - reach);
        tic_float_image& patch = _gradients.patch;
        for (int v = 0; v < patch.height(); ++v) {
            for (int u = 0; u < patch.width(); ++u) patch.row(v)[u] = image(left + u, top + v);
        }
        return true;
    }

    Histogram count_directions() const {
        const float *magnitudes = _gradients.magnitude.data(), *angles = _gradients.angle.data();
        Histogram bins{};
        for (const auto& [index, weight] : _disc) {
            const float vote = weight * magnitudes[index];
            // Splits a vote between two neighbouring bins in proportion to nearness. Angle pi
            // gives 35.79, so `bin` stays below 36 and only its successor wraps to 0.
            const float position = (angles[index] + kPi) * kBinsPerRadian;
            const int bin = static_cast<int>(position);
            bins[bin] += (1 - (position - bin)) * vote;
            bins[(bin + 1) % kBins] += (position - bin) * vote;
        }
        return bins;
    }

    int _reach;
    PatchGradients _gradients;
    std::vector<WeightedPixel> _disc;
};

}  // namespace

void tic_assign_orientations(const tic_grey_pyramid& pyramid, int radius,
                             std::vector<tic_keypoint>& keypoints) {
    // Radius 0 would make the weight of the centre 0 / 0.
    if (radius < 1) throw tic_exception("The radius must be positive");
    OrientationFinder finder(radius);
    for (tic_keypoint& keypoint : keypoints) {
        if (keypoint.level < 0 || keypoint.level >= pyramid.n_levels()) continue;
        // A keypoint whose patch doesn't fit its level keeps this count of 0. Those on levels the
        // pyramid lacks are skipped above and stay unchanged.
        keypoint.n_orientations = 0;
        keypoint.orientations = {};
        finder.assign(pyramid[keypoint.level], keypoint);
    }
}
