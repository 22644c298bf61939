/*
 * Turns the gradients around one point into a histogram of unit length. The constructor works out
 * once which four cells each pixel of a disc feeds, and with what weight. `compute` then cuts a
 * patch turned by the orientation, has `PatchGradients` filter it and adds up the disc's votes. It
 * overwrites the object's buffers, so two threads cannot share one object. It doesn't check the
 * position, so callers ask `fits` first.
 */
#include "libs/imagecore/features/LogPolarHistogram.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace tic_detail {
namespace {

constexpr int kRadius = 15;
constexpr int kReach = kRadius + PatchGradients::kMargin;
constexpr int kSide = 2 * kReach + 1;
constexpr int kSectors = 8;
// Slightly fewer than 8 and 16 to the circle. Stored features depend on these values.
constexpr float kSectorsPerRadian = 1.2716204F;
constexpr float kDirectionsPerRadian = 2.540011F;

/// The centre is ring 0. A pixel is shared between `ring` and the next, which gets `outer_share`.
struct RingPosition {
    // `ring` must stay declared before `outer_share`, which is computed from it. The share climbs
    // from 0 at radius 3 to 1 at 8.5, and for the next pair from 0 at 8.5 to 1 at 13. Radius 10
    // gives ring 1 and 1.5 / 4.5, so a third goes to ring 2.
    explicit RingPosition(float radius)
        : ring(radius < 8.5F ? 0 : 1),
          outer_share(std::clamp(
              ring == 0 ? (radius - 3) * 0.18181819F : (radius - 8.5F) * 0.22222222F, 0.0F, 1.0F)) {
    }

    int ring;
    float outer_share;
};

// Cell 0 is the centre, 1 to 8 the inner ring, 9 to 16 the outer. Sector 8 wraps to 0, so callers
// may pass `sector + 1` as it is.
int cell_of(int ring, int sector) {
    return ring == 0 ? 0 : 1 + (ring - 1) * kSectors + sector % kSectors;
}

int ring_of(int cell) {
    return (cell + kSectors - 1) / kSectors;
}

}  // namespace

LogPolarHistogram::LogPolarHistogram() : _gradients(kSide), _half_widths(kSide) {
    std::array<float, 3> cell_areas{};
    for (int dy = -kRadius; dy <= kRadius; ++dy) {
        for (int dx = -kRadius; dx <= kRadius; ++dx) {
            const auto square = static_cast<float>(dx * dx + dy * dy);
            if (square > kRadius * kRadius) continue;
            const float around =
                (std::atan2(static_cast<float>(dy), static_cast<float>(dx)) + kPi) *
                kSectorsPerRadian;
            const int sector = static_cast<int>(around);
            const RingPosition position(std::sqrt(square));
            const float falloff = std::exp(-square * 0.008888889F);

            Sample& sample = _disc.emplace_back(Sample{(kReach + dy) * kSide + kReach + dx});
            for (int i = 0; i < 4; ++i) {
                const int outer = i / 2, next = i % 2, ring = position.ring + outer;
                const float share = (outer ? position.outer_share : 1 - position.outer_share) *
                                    (next ? around - sector : 1 - (around - sector));
                sample.cells[i] = cell_of(ring, sector + next);
                sample.weights[i] = share * falloff;
                // Sums the shares that one cell of the ring receives, without the falloff. The
                // weights are divided by it once the disc is complete, so that large cells don't
                // outweigh small ones.
                cell_areas[ring] += ring == 0 ? share : share / kSectors;
            }
            // The filters read up to 3 rows above and below a pixel, so its width counts for 7
            // rows. The disc is symmetric, so the largest `dx` serves both sides.
            for (int row = dy + kRadius; row <= dy + kRadius + 2 * PatchGradients::kMargin; ++row) {
                _half_widths[row] = std::max(_half_widths[row], dx + PatchGradients::kMargin);
            }
        }
    }
    for (Sample& sample : _disc) {
        for (int i = 0; i < 4; ++i) sample.weights[i] /= cell_areas[ring_of(sample.cells[i])];
    }
}

bool LogPolarHistogram::fits(const tic_grey_image& image, double x, double y) {
    const auto inside = [](double position, int extent) {
        // The turned samples lie up to about 19.2 pixels from the centre, and interpolation reads
        // one pixel further right and down. An extent of 100 admits positions from 20 to just
        // under 79.001. NaN fails.
        return position - (kReach + 1) >= 1 && position + (kReach + 1.999) < extent - 1;
    };
    return inside(x, image.width()) && inside(y, image.height());
}

void LogPolarHistogram::sample_patch(const tic_grey_image& image, double x, double y,
                                     double orientation) {
    // Positions count from a nearby pixel, so that floats hold them well in an image of any size.
    constexpr int kLead = kReach + 2;
    const std::uint8_t* corner =
        image.address(static_cast<int>(x) - kLead, static_cast<int>(y) - kLead);
    const auto cx = static_cast<float>(x - std::floor(x) + kLead),
               cy = static_cast<float>(y - std::floor(y) + kLead);
    const auto cosine = static_cast<float>(std::cos(orientation)),
               sine = static_cast<float>(std::sin(orientation));
    const std::ptrdiff_t right = image.pixel_step(), down = image.stride();
    for (int j = -kReach; j <= kReach; ++j) {
        float* row = _gradients.patch.row(kReach + j) + kReach;
        // Leaves out the corners of the square. Turned, they could lie 18 * sqrt(2) = 25.5 pixels
        // out, which is more than `fits` allows for, and the disc's gradients don't depend on
        // them.
        const int half_width = _half_widths[kReach + j];
        for (int k = -half_width; k <= half_width; ++k) {
            const float u = cx - j * sine + k * cosine, v = cy + j * cosine + k * sine;
            const int left = static_cast<int>(u), top = static_cast<int>(v);
            const std::uint8_t* p = corner + top * down + left * right;
            const float upper = p[0] + (u - left) * (p[right] - p[0]);
            const float lower = p[down] + (u - left) * (p[down + right] - p[down]);
            row[k] = upper + (v - top) * (lower - upper);
        }
    }
}

void LogPolarHistogram::compute(const tic_grey_image& image, double x, double y, double orientation,
                                std::span<float, kLength> values) {
    std::ranges::fill(values, 0.0F);
    // A NaN or infinite orientation would give positions that cannot be converted to int.
    if (!std::isfinite(orientation)) return;
    sample_patch(image, x, y, orientation);
    _gradients.compute();

    const float *magnitudes = _gradients.magnitude.data(), *angles = _gradients.angle.data();
    for (const Sample& sample : _disc) {
        // Angles are relative to the turned patch. Angle 0 gives 7.98, so bin 7 gets 0.02 of the
        // magnitude and bin 8 the rest. Angle pi gives 15.96, so `first` stays below 16 and only
        // `second` has to wrap.
        const float position = (angles[sample.index] + kPi) * kDirectionsPerRadian;
        const int first = static_cast<int>(position), second = (first + 1) % kDirections;
        const float second_vote = magnitudes[sample.index] * (position - first);
        const float first_vote = magnitudes[sample.index] - second_vote;
        for (int i = 0; i < 4; ++i) {
            float* cell = &values[sample.cells[i] * kDirections];
            cell[first] += sample.weights[i] * first_vote;
            cell[second] += sample.weights[i] * second_vote;
        }
    }

    const double length =
        std::sqrt(std::inner_product(values.begin(), values.end(), values.begin(), 0.0));
    if (length == 0) return;
    for (float& value : values) value = static_cast<float>(value / length);
}

}  // namespace tic_detail
