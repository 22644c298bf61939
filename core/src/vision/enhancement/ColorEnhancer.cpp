/*
 * Stretches the contrast of an image region and shifts its brightness towards a target, with one
 * lookup table per colour channel. `enhance` checks its arguments, converts YUV input to BGR,
 * measures histograms or reuses the kept ones, derives a table from each and applies the tables to
 * the region. Histograms last from call to call, so a sequence of frames can share one
 * measurement.
 */
#include "quarnel/vision/ColorEnhancer.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/src/vision/enhancement/ColorEnhancerSupplement.h"
#include "libs/checks/Guarded.h"
#include "libs/imagecore/ops/tic_histogram_cleaning.h"

namespace quarnel::vision {
namespace {

using namespace enhancement;
using Histogram = ColorEnhancer::Histogram;

constexpr int kWhite = 255;

// Leaves out a margin of 5 percent on each side: 1920 x 1080 gives a region of 1728 x 972 at (96,
// 54).
Rectangle centralRegion(const Image& image) {
    const double width = image.getWidth(), height = image.getHeight();
    return {static_cast<int>(0.05 * width), static_cast<int>(0.05 * height),
            Size(static_cast<unsigned int>(0.9 * width), static_cast<unsigned int>(0.9 * height))};
}

double clampFraction(double fraction) {
    // NaN fails the comparison and becomes 0 as well.
    return fraction > 0 ? std::min(fraction, 1.0) : 0.0;
}

/// A few hundred rows tell the histogram well enough.
unsigned int samplingStep(const Rectangle& region) {
    // 1080 rows give a step of 5; anything below 400 rows is read in full.
    return std::max(region.getHeight() / 200, 1U);
}

int firstLevelExceeding(const Histogram& bins, double count, int otherwise) {
    double sum = 0;
    for (int level = 0; level <= kWhite; ++level) {
        sum += bins[level];
        // The comparison is strict, so an empty histogram yields the fallback, and the range then
        // covers 0 to 255.
        if (sum > count) return level;
    }
    return otherwise;
}

LookupTable getLookupTable(const Histogram& histogram, double lowFraction, double highFraction,
                           double targetLevel) {
    constexpr int kNarrowest = 16;
    // The cleaning alters the bins, while the caller's histogram has to stay as measured for later
    // calls.
    Histogram bins = histogram;
    tic_clear_extremes_and_peak(bins);
    const double total = std::accumulate(bins.begin(), bins.end(), 0.0);
    int low = firstLevelExceeding(bins, total * lowFraction, 0);
    int high = firstLevelExceeding(bins, total * highFraction, kWhite);

    double moment = 0;
    for (int level = low; level <= high; ++level) moment += 1.0 * level * bins[level];
    const int mean = total > 0 ? static_cast<int>(moment / total) : 0;

    // Widens a narrow range around its middle, so that noise in a flat image isn't blown up and
    // the divisor below isn't 0: 100 to 100 becomes 92 to 108. At the limits it stays narrower, 0
    // to 8 for instance.
    if (high - low < kNarrowest) {
        const int middle = (low + high) / 2;
        low = std::max(middle - kNarrowest / 2, 0);
        high = std::min(middle + kNarrowest / 2, kWhite);
    }
    const auto stretched = [&](int level) {
        return std::clamp(static_cast<double>(level - low) / (high - low), 0.0, 1.0);
    };
    // Chosen so that the mean lands on the target: a mean stretched to 0.25 and a target of 0.5
    // give log 0.5 / log 0.25 = 0.5, and 0.25 to the power of 0.5 is 0.5. A mean at or below the
    // low end would need the logarithm of 0, so the target itself serves as exponent there. The
    // limits keep the curve moderate.
    const double gamma = std::clamp(
        mean > low ? std::log(targetLevel) / std::log(stretched(mean)) : targetLevel, 0.2, 1.5);

    LookupTable table;
    for (int level = 0; level <= kWhite; ++level) {
        table[level] = static_cast<std::uint8_t>(std::pow(stretched(level), gamma) * kWhite + 0.5);
    }
    return table;
}

}  // namespace

bool ColorEnhancer::initialize() {
    _initialized = true;
    return true;
}

bool ColorEnhancer::enhance(Image& output, Rectangle region, const Image& input,
                            Rectangle measuredRegion, double lowFraction, double highFraction,
                            double targetLevel, bool updateHistograms) {
    lowFraction = clampFraction(lowFraction);
    highFraction = clampFraction(highFraction);
    // The target is tested in this negated form so that NaN is refused too.
    if (!_initialized || planes::isEmpty(input) || !planes::contains(input, region) ||
        !planes::contains(input, measuredRegion) || lowFraction >= highFraction ||
        !(targetLevel > 0)) {
        return false;
    }
    // A width of 0 asks for the default: the central part for measuring, the whole image for the
    // output.
    if (measuredRegion.getWidth() == 0) measuredRegion = centralRegion(input);
    if (region.getWidth() == 0) region = planes::bounds(input);

    if (input.isYUV() && !input.convert(_converted, Image::BGR24)) return false;
    const Image& frame = input.isYUV() ? _converted : input;
    if (!prepareOutput(output, frame, region)) return false;

    return checks::guarded([&] {
        // Kept histograms fit only a frame with as many channels in the same order; otherwise red
        // would be corrected by the table for blue. A mismatch forces a new measurement even if no
        // update was asked for.
        const bool histogramsFit = _histograms.size() == colorChannels(frame.getBytesPerPixel()) &&
                                   _measuredRedOffset == frame.getRedOffset();
        if (updateHistograms || !histogramsFit) {
            _histograms = ColorEnhancerSupplement::getHistogram(frame, measuredRegion,
                                                                samplingStep(measuredRegion));
            _measuredRedOffset = frame.getRedOffset();
        }
        std::vector<LookupTable> tables;
        for (const Histogram& histogram : _histograms) {
            tables.push_back(getLookupTable(histogram, lowFraction, highFraction, targetLevel));
        }
        ColorEnhancerSupplement::applyLookupTables(output, frame, region, tables);
        return true;
    });
}

}  // namespace quarnel::vision
