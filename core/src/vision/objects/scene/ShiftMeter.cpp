#include "core/src/vision/objects/scene/ShiftMeter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <span>
#include <utility>

#include "core/src/image/PlaneViews.h"

namespace quarnel::vision::objects {
namespace {

/// What a shift would lose of its score by leaving out the whole frame. Among equally good shifts,
/// as along a road or a horizon, this picks the smallest.
constexpr double kCostOfShift = 0.05;
/// With less than this share of the frames' energy, an overlap scores mostly rounding errors.
constexpr double kLeastEnergy = 1e-6;

struct Usual {
    int middle;     ///< The median.
    int deviation;  ///< The median distance from it.
};

Usual usualOf(const cv::Mat& pixels) {
    std::array<int, 256> counts{};
    for (int y = 0; y < pixels.rows; ++y) {
        for (const unsigned char grey : std::span(pixels.ptr(y), pixels.cols)) ++counts[grey];
    }
    const int half = static_cast<int>(pixels.total() / 2);
    Usual usual{0, 0};
    for (int below = counts[0]; below <= half; below += counts[usual.middle]) ++usual.middle;
    const auto countAt = [&](int grey) { return grey >= 0 && grey < 256 ? counts[grey] : 0; };
    int within = countAt(usual.middle);
    while (within <= half) {
        ++usual.deviation;
        within += countAt(usual.middle - usual.deviation) + countAt(usual.middle + usual.deviation);
    }
    return usual;
}

cv::Size reachOf(const cv::Size& frame) {
    return frame / 2;
}

}  // namespace

void ShiftMeter::Analysis::describe(const cv::Mat& pixels) {
    const cv::Size room = pixels.size() + reachOf(pixels.size());
    spectrum.create(cv::getOptimalDFTSize(room.height), cv::getOptimalDFTSize(room.width));
    spectrum.setTo(0);
    const cv::Mat values = spectrum(cv::Rect({}, pixels.size()));
    const auto [middle, deviation] = usualOf(pixels);
    // Vehicles on snow would outweigh the ground, if single pixels counted for more.
    const double limit = std::max(deviation, 1);
    pixels.convertTo(values, CV_32F, 1, -middle);
    cv::min(values, limit, values);
    cv::max(values, -limit, values);
    cv::integral(values, sums, squares, CV_64F, CV_64F);
    cv::dft(spectrum, spectrum, 0, pixels.rows);
}

auto ShiftMeter::Analysis::within(const cv::Rect& area) const -> Moments {
    const auto total = [&](const cv::Mat1d& table) {
        const cv::Point first = area.tl(), end = area.br();
        return table(end) - table(end.y, first.x) - table(first.y, end.x) + table(first);
    };
    const double sum = total(sums);
    return {sum, total(squares) - sum * sum / area.area()};
}

Point<int> ShiftMeter::advance(const Image& frame) {
    const cv::Mat pixels = planes::view(frame);
    _current.describe(pixels);
    const Point<int> shift = _previous.sums.empty() ? Point<int>() : findShift({{}, pixels.size()});
    std::swap(_previous, _current);
    return shift;
}

Point<int> ShiftMeter::findShift(const cv::Rect& whole) {
    const double leastEnergy =
        kLeastEnergy * _previous.within(whole).spread * _current.within(whole).spread;
    if (leastEnergy <= 0) return {};
    cv::mulSpectrums(_current.spectrum, _previous.spectrum, _products, 0, /*conjB*/ true);
    cv::idft(_products, _products, cv::DFT_REAL_OUTPUT | cv::DFT_SCALE);

    const auto wrapped = [](int at, int end) { return at < 0 ? at + end : at < end ? at : 0; };
    const auto productsAt = [&](int x, int y) {
        return _products(wrapped(y, _products.rows), wrapped(x, _products.cols));
    };
    // Other shifts cannot be the best, and a score takes longer.
    const auto isPeak = [&](int x, int y) {
        const float products = productsAt(x, y);
        return products >= productsAt(x - 1, y) && products >= productsAt(x + 1, y) &&
               products >= productsAt(x, y - 1) && products >= productsAt(x, y + 1);
    };
    const auto scoreOf = [&](const cv::Point& shift) {
        const cv::Rect overlap = whole & (whole + shift);
        const Moments was = _previous.within(overlap - shift);
        const Moments is = _current.within(overlap);
        const double energy = was.spread * is.spread;
        if (energy < leastEnergy) return 0.0;

        const double count = overlap.area();
        return (productsAt(shift.x, shift.y) - was.sum * is.sum / count) / std::sqrt(energy) -
               kCostOfShift * (1 - count / whole.area());
    };

    const cv::Size reach = reachOf(whole.size());
    Point<int> best;
    double bestScore = 0;
    for (int y = -reach.height; y <= reach.height; ++y) {
        for (int x = -reach.width; x <= reach.width; ++x) {
            if (!isPeak(x, y)) continue;
            if (const double score = scoreOf({x, y}); score > bestScore) {
                bestScore = score;
                best = {x, y};
            }
        }
    }
    return best;
}

}  // namespace quarnel::vision::objects
