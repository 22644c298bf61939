#include "core/src/vision/superresolution/lorim/Deblur.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/primitives/Views.h"

// The blur and the differences are separable and symmetric about pixel 0, so their spectra are
// real, and are written down from one dimension at a time.
namespace Lorim {
namespace {

double Gaussian(double distance, double sigma) {
    return std::exp(-distance * distance / (2 * sigma * sigma));
}

/// At one frequency along one axis.
struct Response {
    double blur;
    double squaredDifference;
};

std::vector<Response> Responses(int length, double sigma) {
    const int reach = static_cast<int>(3 * sigma);
    std::vector<Response> responses;
    for (int frequency = 0; frequency < length; ++frequency) {
        const double angle = 2 * std::numbers::pi * frequency / length;
        double blur = 0, total = 0;
        for (int k = -reach; k <= reach; ++k) {
            blur += Gaussian(k, sigma) * std::cos(k * angle);
            total += Gaussian(k, sigma);
        }
        responses.push_back({blur / total, 2 - 2 * std::cos(angle)});
    }
    return responses;
}

/// A circular filter whose factor at a frequency is `gain(blur, squaredGradient)`.
cv::Mat1f Filtered(const cv::Mat1f& image, double sigma, auto gain) {
    const std::vector<Response> across = Responses(image.cols, sigma);
    const std::vector<Response> down = Responses(image.rows, sigma);
    cv::Mat2f spectrum;
    cv::dft(image, spectrum, cv::DFT_COMPLEX_OUTPUT);
    for (int v = 0; v < image.rows; ++v) {
        for (int u = 0; u < image.cols; ++u) {
            spectrum(v, u) *= gain(across[u].blur * down[v].blur,
                                   across[u].squaredDifference + down[v].squaredDifference);
        }
    }
    cv::Mat1f filtered;
    cv::idft(spectrum, filtered, cv::DFT_REAL_OUTPUT | cv::DFT_SCALE);
    return filtered;
}

/// Fades into the circularly blurred image at the borders, whose jumps would otherwise ring.
void TaperEdges(cv::Mat1f& image, double sigma) {
    const cv::Mat1f blurred = Filtered(image, sigma, [](double blur, double) { return blur; });
    const auto fade = [&](const cv::Rect& line, int depth) {
        const double share = Gaussian(depth, 2 * sigma);
        cv::addWeighted(image(line), 1 - share, blurred(line), share, 0, image(line));
    };
    const int length = static_cast<int>(6 * sigma + 1);
    for (int k = 0; k < std::min(length, image.cols); ++k) {
        for (int x : {k, image.cols - 1 - k}) fade({x, 0, 1, image.rows}, k);
    }
    for (int k = 0; k < std::min(length, image.rows); ++k) {
        for (int y : {k, image.rows - 1 - k}) fade({0, y, image.cols, 1}, k);
    }
}

/// The upper quartile, over all pixels.
int UpperQuartile(const cv::Mat1b& image) {
    std::vector<std::uint8_t> values(image.begin(), image.end());
    const auto quartile = values.begin() + values.size() * 3 / 4;
    std::ranges::nth_element(values, quartile);
    return *quartile;
}

/// Undoing a blur steepens edges. Undoing more than there was drives the pixels beside them out of
/// the range of their neighbours. Flat areas show nothing of it, and hold noise.
bool Rings(const cv::Mat1b& blurred, const cv::Mat1b& sharpened) {
    constexpr double kLargestOvershoot = 0.006;
    cv::Mat1b highest, lowest;
    cv::dilate(blurred, highest, {});
    cv::erode(blurred, lowest, {});
    const cv::Mat1b range = highest - lowest;
    const cv::Mat1b edges = range >= UpperQuartile(range);
    // These differences saturate at 0.
    const cv::Mat1b overshoot = (sharpened - highest) + (lowest - sharpened);
    return cv::mean(overshoot, edges)[0] > kLargestOvershoot * cv::mean(range, edges)[0];
}

}  // namespace

void Deblur(double radius, double smoothness, tic_grey_image& plane) {
    if (plane.empty()) return;
    const tic_float_image values = tic_to_float(plane);
    cv::Mat1f image = tic_ipp::mat(values);
    TaperEdges(image, radius);
    Filtered(image, radius, [&](double blur, double squaredGradient) {
        const double power = blur * blur + 0.01 * smoothness * squaredGradient;
        return power != 0 ? blur / power : 0;
    }).copyTo(image);
    values.to_uchar(plane);
}

void DeblurToTheEdges(double radius, double smoothness, tic_grey_image& plane) {
    const cv::Mat1b pixels = tic_ipp::mat(plane);
    const int border = static_cast<int>(6 * radius + 1);
    tic_grey_image framed(pixels.cols + 2 * border, pixels.rows + 2 * border);
    cv::copyMakeBorder(pixels, tic_ipp::mat(framed), border, border, border, border,
                       cv::BORDER_REFLECT_101);
    Deblur(radius, smoothness, framed);
    tic_ipp::mat(framed)({{border, border}, pixels.size()}).copyTo(pixels);
}

void DeblurWithoutRinging(double radius, double smoothness, tic_grey_image& plane) {
    constexpr double kLeastRadius = 0.5;
    constexpr double kPrecision = 0.03;
    const tic_grey_image blurred = plane.clone();
    const auto succeeds = [&](double tried) {
        tic_grey_image sharpened = blurred.clone();
        DeblurToTheEdges(tried, smoothness, sharpened);
        if (Rings(tic_ipp::mat(blurred), tic_ipp::mat(sharpened))) return false;
        plane = sharpened;
        return true;
    };
    if (succeeds(radius) || !succeeds(std::min(kLeastRadius, radius))) return;
    for (double least = kLeastRadius, most = radius; most - least > kPrecision;) {
        const double middle = (least + most) / 2;
        (succeeds(middle) ? least : most) = middle;
    }
}

}  // namespace Lorim
