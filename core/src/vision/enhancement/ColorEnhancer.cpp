#include "quarnel/vision/ColorEnhancer.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/src/vision/enhancement/ColorEnhancerSupplement.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

using namespace enhancement;
using Histogram = ColorEnhancer::Histogram;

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

/// Overlays, borders and blank backgrounds lie at the ends of the range or make its highest peak.
Histogram withoutExtremesAndPeak(Histogram bins) {
    constexpr int kExtremes = 5;
    std::fill_n(bins.begin(), kExtremes, 0);
    std::fill_n(bins.rbegin(), kExtremes, 0);
    if (const auto peak = std::ranges::max_element(bins); *peak > 0) std::fill_n(peak - 1, 3, 0);
    return bins;
}

int firstLevelExceeding(const Histogram& bins, double count, int otherwise) {
    double sum = 0;
    for (int level = 0; level <= kWhite; ++level) {
        sum += bins[level];
        if (sum > count) return level;
    }
    return otherwise;
}

LookupTable getLookupTable(const Histogram& histogram, double lowFraction, double highFraction,
                           double targetLevel) {
    constexpr int kNarrowest = 16;
    const Histogram bins = withoutExtremesAndPeak(histogram);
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

    LookupTable table;
    for (int level = 0; level <= kWhite; ++level) {
        table[level] = static_cast<std::uint8_t>(std::pow(stretched(level), gamma) * kWhite + 0.5);
    }
    return table;
}

/// By how many levels the average pixel has changed.
double difference(const Histogram& a, const Histogram& b) {
    const double totalA = std::accumulate(a.begin(), a.end(), 0.0);
    const double totalB = std::accumulate(b.begin(), b.end(), 0.0);
    double difference = 0, above = 0;
    for (int level = 0; level <= kWhite; ++level) {
        above += a[level] / totalA - b[level] / totalB;
        difference += std::abs(above);
    }
    return difference;
}

/// Moves the histograms towards new ones: not at all if they hardly differ, and all the way for
/// another scene. Noise and coding change them from frame to frame, and would make a video flicker.
void follow(std::vector<Histogram>& histograms, const std::vector<Histogram>& measured) {
    constexpr double kNoise = 0.5, kOtherScene = 2;
    double change = 0;
    for (std::size_t c = 0; c < histograms.size(); ++c) {
        change = std::max(change, difference(histograms[c], measured[c]));
    }
    if (change < kNoise) return;
    const double share = std::min(std::pow(change / kOtherScene, 2), 1.0);
    for (std::size_t c = 0; c < histograms.size(); ++c) {
        for (int level = 0; level <= kWhite; ++level) {
            histograms[c][level] = static_cast<std::uint32_t>(
                std::lerp(histograms[c][level], measured[c][level], share) + 0.5);
        }
    }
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
                                   _measuredSize == frame.getSize() &&
                                   _measuredRegion == measuredRegion;
        if (updateHistograms || !histogramsFit) {
            const auto measured = ColorEnhancerSupplement::getHistogram(
                frame, measuredRegion, samplingStep(measuredRegion));
            if (histogramsFit) {
                follow(_histograms, measured);
            } else {
                _histograms = measured;
            }
            _measuredRedOffset = frame.getRedOffset();
            _measuredSize = frame.getSize();
            _measuredRegion = measuredRegion;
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
