/*
 * Matches the brightness of a frame to a reference with one straight line per channel, and fuses
 * frames by a median per pixel. The fit pairs the two images' values by position, so they have to
 * be registered beforehand. Its gains and offsets are then applied through lookup tables, and the
 * corrected images can go to the median. Nothing is kept between calls, and the random generator
 * starts afresh in each fit.
 */
#include "core/src/vision/superresolution/lorim/PhotoCorrection.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "libs/checks/Check.h"
#include "libs/imagecore/ops/tic_tone.h"
#include "libs/numerics/tnl_matrix.h"
#include "libs/numerics/tnl_median.h"
#include "libs/numerics/tnl_random.h"

namespace Lorim {
namespace {

constexpr std::uint32_t kSeed = 428207;
constexpr int kCandidates = 250;

using Samples = Eigen::Map<const Eigen::ArrayXd>;

/// a x + b y + c = 0, where x is the reference's value and y the frame's.
struct Line {
    double a, b, c;

    // The mean perpendicular distance. Dividing by the length of (a, b) makes candidates
    // comparable, because their coefficients grow with the distance between the two samples drawn.
    // The line must not have a = b = 0.
    double MeanDistance(const Samples& x, const Samples& y) const {
        return x.size() == 0 ? 0 : (a * x + b * y + c).abs().mean() / std::hypot(a, b);
    }
};

constexpr Line kIdentity{-1, 1, 0};

// Needs at least three samples. Truncation yields the last index only if the generator returns its
// upper bound itself, so with two samples the search for a second index might not end.
Line BestSampledLine(const Samples& x, const Samples& y) {
    tnl_sample_uniform uniform(kSeed);
    const auto draw = [&] { return static_cast<Eigen::Index>(uniform(0, x.size() - 1.0)); };
    Line best = kIdentity;
    double leastError = 1e15;
    for (int candidate = 0; candidate < kCandidates; ++candidate) {
        const Eigen::Index i = draw();
        Eigen::Index j = draw();
        while (j == i) j = draw();
        // The samples (10, 25) and (20, 45) give a = -20, b = 10 and c = -50, which is a gain of
        // 0.5 and an offset of -2.5: 0.5 * 25 - 2.5 = 10.
        const Line line{y[i] - y[j], x[j] - x[i], x[i] * y[j] - x[j] * y[i]};
        // Two samples with equal values define no line, and their distance would be 0 / 0. If no
        // pair defines one, the identity remains.
        if (line.a == 0 && line.b == 0) continue;
        if (const double error = line.MeanDistance(x, y); error < leastError) {
            best = line;
            leastError = error;
        }
    }
    return best;
}

// Goes row by row, so that equal indices mean equal positions in images of one size.
std::vector<double> Gather(const tic_colour_image& image, int channel) {
    std::vector<double> values;
    values.reserve(image.size() / 3);
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) values.push_back(image(x, y, channel));
    }
    return values;
}

}  // namespace

void FitIntensityLine(std::span<const double> reference, std::span<const double> frame,
                      double& gain, double& offset, double& identityError, double& fitError) {
    // Surplus values of the longer side are ignored.
    const Eigen::Index count = std::min(reference.size(), frame.size());
    const Samples x(reference.data(), count), y(frame.data(), count);
    Line line = count >= 3 ? BestSampledLine(x, y) : kIdentity;
    // With a = 0 the frame's two samples are equal and the gain would be infinite; with b = 0 the
    // reference's are, and a gain of 0 would wipe out the frame.
    if (line.a == 0 || line.b == 0) line = kIdentity;

    // Solves the line for x, the reference's value.
    gain = -line.b / line.a;
    offset = -line.c / line.a;
    if (std::abs(offset) < 1e-6) offset = 0;
    identityError = kIdentity.MeanDistance(x, y);
    fitError = line.MeanDistance(x, y);
}

void EstimatePhotoCorrection(const tic_colour_image& reference, const tic_colour_image& frame,
                             PhotoCorrection& correction, ChannelValues& identityErrors,
                             ChannelValues& fitErrors) {
    // Comes before the checks, so that an early return leaves the identity and errors of 0.
    correction = {};
    identityErrors = fitErrors = {};
    if (reference.empty() || frame.empty() ||
        !QUARNEL_CHECK_AS(frame.width() == reference.width(), "Img.width() == W") ||
        !QUARNEL_CHECK_AS(frame.height() == reference.height(), "Img.height() == H")) {
        return;
    }
    for (int c = 0; c < 3; ++c) {
        FitIntensityLine(Gather(reference, c), Gather(frame, c), correction.gains[c],
                         correction.offsets[c], identityErrors[c], fitErrors[c]);
    }
}

void ApplyPhotoCorrection(const ChannelValues& gains, const ChannelValues& offsets,
                          tic_colour_image& image) {
    std::vector<tic_lut> tables;
    for (int c = 0; c < 3; ++c) tables.push_back(tic_gain_offset_lut(gains[c], offsets[c]));
    tic_apply_luts_8u_C3(tables, image, image, image.bounds());
}

void TemporalMedian(const std::vector<tic_colour_image>& images, tic_colour_image& median) {
    std::vector<tic_colour_image> frames = images;
    std::erase_if(frames, [](const tic_colour_image& image) { return image.empty(); });
    const auto fits = [&](const auto& image) { return image.bounds() == frames[0].bounds(); };
    // Released ahead of the check, so that images of different sizes leave an empty result.
    median.release();
    if (frames.empty() || !QUARNEL_CHECK(std::ranges::all_of(frames, fits))) return;

    median.resize(frames[0].width(), frames[0].height());
    std::vector<std::uint8_t> values(frames.size());
    for (int y = 0; y < median.height(); ++y) {
        for (int x = 0; x < median.width(); ++x) {
            for (int c = 0; c < 3; ++c) {
                // Refilled for each channel, as `Median` reorders the values.
                for (std::size_t k = 0; k < frames.size(); ++k) values[k] = frames[k](x, y, c);
                median(x, y, c) = Median(values);
            }
        }
    }
}

std::uint8_t Median(std::span<std::uint8_t> values) {
    if (values.empty()) return 0;
    const auto middle = values.begin() + values.size() / 2;
    std::ranges::nth_element(values, middle);
    return *middle;
}

std::uint8_t RoundedMean(std::span<const std::uint8_t> values) {
    const double sum = std::accumulate(values.begin(), values.end(), 0.0);
    // Adding 0.5 before the cut rounds to the nearest: 1 and 2 give 2. The largest sum, 255.5,
    // still becomes 255.
    return values.empty() ? 0 : static_cast<std::uint8_t>(sum / values.size() + 0.5);
}

double MedianOfSquares(std::span<const double> values) {
    std::vector<double> squares;
    for (double value : values) squares.push_back(value * value);
    return squares.empty() ? 0 : tnl_median(std::move(squares));
}

double MeanAbsoluteValue(std::span<const double> values) {
    return values.empty() ? 0 : Samples(values.data(), std::ssize(values)).abs().mean();
}

}  // namespace Lorim
