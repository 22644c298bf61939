#include "core/src/vision/stabilization/ShiftFinder.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <utility>

namespace quarnel::vision::stabilization {
namespace {

/// A vivid part would outweigh a larger one, if single pixels counted for more.
constexpr double kMostContrast = 30;

cv::Mat analyse(const cv::Mat& picture, const cv::Mat1f& window, const cv::Size& room) {
    cv::Mat1f values = cv::Mat1f::zeros(room);
    cv::Mat inside = values(cv::Rect({}, picture.size()));
    picture.convertTo(inside, CV_32F, 1, -128);
    cv::min(inside, kMostContrast, inside);
    cv::max(inside, -kMostContrast, inside);
    cv::multiply(inside, window, inside);
    cv::Mat spectrum;
    cv::dft(values, spectrum, cv::DFT_COMPLEX_OUTPUT, picture.rows);
    return spectrum;
}

/// By how much the top of the parabola through three values lies off the middle one.
double topOf(float before, float here, float after) {
    const float bend = 2 * here - before - after;
    return bend > 0 ? std::clamp((after - before) / (2 * bend), -0.5F, 0.5F) : 0;
}

}  // namespace

/// By phase correlation, in which each part that moves as one makes a peak.
std::vector<cv::Point2d> findShifts(const cv::Mat& before, const cv::Mat& now, std::size_t count) {
    if (std::min(before.cols, before.rows) < 2) return {};
    const cv::Size room(cv::getOptimalDFTSize(before.cols), cv::getOptimalDFTSize(before.rows));
    cv::Mat1f window;
    cv::createHanningWindow(window, before.size(), CV_32F);
    cv::Mat phases;
    cv::mulSpectrums(analyse(now, window, room), analyse(before, window, room), phases, 0,
                     /*conjB*/ true);
    for (int y = 0; y < room.height; ++y) {
        auto* row = phases.ptr<cv::Vec2f>(y);
        for (int x = 0; x < room.width; ++x) row[x] *= 1 / (std::sqrt(row[x].dot(row[x])) + 1e-6F);
    }
    cv::Mat1f scores;
    cv::idft(phases, scores, cv::DFT_REAL_OUTPUT | cv::DFT_SCALE);

    const auto wrapped = [&](int x, int y) {  // Shifts to the left and up come last.
        return cv::Point((x + room.width) % room.width, (y + room.height) % room.height);
    };
    const auto at = [&](int x, int y) { return scores(wrapped(x, y)); };
    cv::Mat1f others = scores.clone();
    std::vector<cv::Point2d> shifts;
    while (shifts.size() < count) {
        cv::Point peak;
        cv::minMaxLoc(others, nullptr, nullptr, nullptr, &peak);
        const auto [x, y] = std::pair(peak.x, peak.y);
        const double across = x + topOf(at(x - 1, y), at(x, y), at(x + 1, y));
        const double down = y + topOf(at(x, y - 1), at(x, y), at(x, y + 1));
        shifts.emplace_back(x > room.width / 2 ? across - room.width : across,
                            y > room.height / 2 ? down - room.height : down);
        for (int v = y - 1; v <= y + 1; ++v) {
            for (int u = x - 1; u <= x + 1; ++u) others(wrapped(u, v)) = 0;
        }
    }
    return shifts;
}

}  // namespace quarnel::vision::stabilization
