#include "quarnel/vision/ColorEnhancer.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>

#include "core/src/vision/enhancement/ColorEnhancerSupplement.h"
#include "libs/checks/Guarded.h"
#include "libs/imagecore/ops/tic_histogram_cleaning.h"

namespace quarnel::vision {
namespace {

using namespace enhancement;
using Histogram = ColorEnhancer::Histogram;
using Curve = ColorEnhancer::Curve;

constexpr int kWhite = 255;

Rectangle centralRegion(const Image& image) {
    const double width = image.getWidth(), height = image.getHeight();
    return {static_cast<int>(0.05 * width), static_cast<int>(0.05 * height),
            Size(static_cast<unsigned int>(0.9 * width), static_cast<unsigned int>(0.9 * height))};
}

double clampFraction(double fraction) {
    return fraction > 0 ? std::min(fraction, 1.0) : 0.0;
}

/// A few hundred rows tell the histogram well enough.
unsigned int samplingStep(const Rectangle& region) {
    return std::max(region.getHeight() / 200, 1U);
}

int firstLevelExceeding(const Histogram& bins, double count, int otherwise) {
    double sum = 0;
    for (int level = 0; level <= kWhite; ++level) {
        sum += bins[level];
        if (sum > count) return level;
    }
    return otherwise;
}

Curve getCurve(const Histogram& histogram, double lowFraction, double highFraction,
               double targetLevel) {
    constexpr int kNarrowest = 16;
    Histogram bins = histogram;
    tic_clear_extremes_and_peak(bins);
    const double total = std::accumulate(bins.begin(), bins.end(), 0.0);
    int low = firstLevelExceeding(bins, total * lowFraction, 0);
    int high = firstLevelExceeding(bins, total * highFraction, kWhite);

    double moment = 0;
    for (int level = low; level <= high; ++level) moment += 1.0 * level * bins[level];
    const int mean = total > 0 ? static_cast<int>(moment / total) : 0;

    if (high - low < kNarrowest) {
        const int middle = (low + high) / 2;
        low = std::max(middle - kNarrowest / 2, 0);
        high = std::min(middle + kNarrowest / 2, kWhite);
    }
    const auto stretched = [&](int level) {
        return std::clamp(static_cast<double>(level - low) / (high - low), 0.0, 1.0);
    };
    const double gamma = std::clamp(
        mean > low ? std::log(targetLevel) / std::log(stretched(mean)) : targetLevel, 0.2, 1.5);

    Curve curve;
    for (int level = 0; level <= kWhite; ++level) {
        curve[level] = static_cast<float>(std::pow(stretched(level), gamma) * kWhite);
    }
    return curve;
}

LookupTable rounded(const Curve& curve) {
    LookupTable table;
    std::ranges::transform(curve, table.begin(),
                           [](float level) { return static_cast<std::uint8_t>(level + 0.5F); });
    return table;
}

/// By how many levels the average pixel has changed, in the channel where that is the most.
double difference(const std::vector<Histogram>& before, const std::vector<Histogram>& after) {
    double most = 0;
    for (std::size_t c = 0; c < before.size(); ++c) {
        const double totalBefore = std::accumulate(before[c].begin(), before[c].end(), 0.0);
        const double totalAfter = std::accumulate(after[c].begin(), after[c].end(), 0.0);
        double difference = 0, above = 0;
        for (int level = 0; level <= kWhite; ++level) {
            above += before[c][level] / totalBefore - after[c][level] / totalAfter;
            difference += std::abs(above);
        }
        most = std::max(most, difference);
    }
    return most;
}

// Noise and coding change the histograms from frame to frame, and what is read off them, such as
// the highest peak, jumps even where they change smoothly. Both would make a video flicker.
constexpr double kNoise = 0.5;
constexpr double kOtherScene = 3;

/// How far the curves go towards new ones in one frame.
double shareOf(double change) {
    constexpr double kLeast = 0.15;
    return change < kOtherScene ? std::max(change / kOtherScene, kLeast) : 1;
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
    if (!_initialized || planes::isEmpty(input) || !planes::contains(input, region) ||
        !planes::contains(input, measuredRegion) || lowFraction >= highFraction ||
        !(targetLevel > 0)) {
        return false;
    }
    if (measuredRegion.getWidth() == 0) measuredRegion = centralRegion(input);
    if (region.getWidth() == 0) region = planes::bounds(input);

    if (input.isYUV() && !input.convert(_converted, Image::BGR24)) return false;
    const Image& frame = input.isYUV() ? _converted : input;
    if (!prepareOutput(output, frame, region)) return false;

    return checks::guarded([&] {
        const bool histogramsFit = _histograms.size() == colorChannels(frame.getBytesPerPixel()) &&
                                   _measuredRedOffset == frame.getRedOffset() &&
                                   _measuredSize == frame.getSize();
        double change = 0;
        if (updateHistograms || !histogramsFit) {
            const auto measured = ColorEnhancerSupplement::getHistogram(
                frame, measuredRegion, samplingStep(measuredRegion));
            change = histogramsFit ? difference(_histograms, measured) : kOtherScene;
            if (!(change < kNoise)) _histograms = measured;
            _measuredRedOffset = frame.getRedOffset();
            _measuredSize = frame.getSize();
        }
        const std::array settings = {lowFraction, highFraction, targetLevel};
        const bool startsAnew = _curves.size() != _histograms.size() || _curveSettings != settings;
        if (updateHistograms || !histogramsFit || startsAnew) {
            const auto share = static_cast<float>(startsAnew ? 1 : shareOf(change));
            _curves.resize(_histograms.size());
            for (std::size_t c = 0; c < _curves.size(); ++c) {
                const Curve wanted =
                    getCurve(_histograms[c], lowFraction, highFraction, targetLevel);
                std::ranges::transform(_curves[c], wanted, _curves[c].begin(),
                                       [&](float a, float b) { return std::lerp(a, b, share); });
            }
            _curveSettings = settings;
        }
        std::vector<LookupTable> tables;
        std::ranges::transform(_curves, std::back_inserter(tables), rounded);
        ColorEnhancerSupplement::applyLookupTables(output, frame, region, tables);
        return true;
    });
}

}  // namespace quarnel::vision
