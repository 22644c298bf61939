#include "libs/matching/translation/ImageCorrelator.h"

#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>
#include <opencv2/core.hpp>
#include <opencv2/core/hal/hal.hpp>

#include "libs/checks/Check.h"
#include "libs/imagecore/features/tic_peaks.h"
#include "libs/imagecore/primitives/Views.h"

namespace Tessel {

namespace {

/// Lower maxima, as a part of the peak, are not its rivals.
constexpr float kMinRival = 0.1f;

int paddedSize(int size) {
    return std::bit_ceil(unsigned(size) + 1);
}

std::vector<float> hammingWindow(int length) {
    std::vector<float> window(length, 1);
    for (int i = 0; length > 1 && i < length; ++i) {
        window[i] = 0.54 - 0.46 * std::cos(2 * std::numbers::pi * i / (length - 1));
    }
    return window;
}

/// The mean under a window, of the part of the image that starts at (left, top).
float weightedMean(const tic_grey_image& image, int left, int top, const std::vector<float>& across,
                   const std::vector<float>& down) {
    double sum = 0, weights = 0;
    for (int y = 0; y < std::ssize(down); ++y) {
        float ofRow = 0;
        for (int x = 0; x < std::ssize(across); ++x) ofRow += image(left + x, top + y) * across[x];
        sum += ofRow * down[y];
        weights += down[y];
    }
    return sum / (weights * std::accumulate(across.begin(), across.end(), 0.0));
}

/// Places the image at the top of `work`, scaled to a range of 1, without its outer tenths and
/// windowed. Its mean is taken off, or the window itself would show, which never moves.
void placeWindowed(const tic_grey_image& image, tic_float_image& work) {
    const int marginX = image.width() / 10, marginY = image.height() / 10;
    const std::vector<float> across = hammingWindow(image.width() - 2 * marginX);
    const std::vector<float> down = hammingWindow(image.height() - 2 * marginY);
    const float mean = weightedMean(image, marginX, marginY, across, down);
    work.fill(0);
    for (int y = 0; y < std::ssize(down); ++y) {
        float* row = work.row(y);
        const float scale = down[y] / 255;
        for (int x = 0; x < std::ssize(across); ++x) {
            row[x] = (image(marginX + x, marginY + y) - mean) * across[x] * scale;
        }
    }
}

// The spectrum of a real image of even size is packed into an image of that size. Horizontal
// frequency u, between 0 and W / 2, has its real and imaginary parts in columns 2u - 1 and 2u. The
// first and the last column hold u = 0 and u = W / 2, each packed downwards in the same way.

/// Rings of about equal frequencies in spectra of one size.
class Rings {
public:
    static constexpr int kCount = 32;

    Rings(int width, int height) : _columns(width / 2 + 1) {
        for (int v = 0; v < height; ++v) {
            for (int u = 0; u < _columns; ++u) {
                const float x = float(u) / width, y = float(std::min(v, height - v)) / height;
                // The last ring holds the corners too, which lie beyond half a cycle per pixel.
                const int ring = std::sqrt(x * x + y * y) * 2 * kCount;
                _rings.push_back(std::min(ring, kCount - 1));
            }
        }
    }
    int operator()(int u, int v) const { return _rings[v * _columns + u]; }

private:
    int _columns;
    std::vector<std::uint8_t> _rings;
};

/// How much of each ring's power is the picture's. Pictures fade with frequency and noise does not,
/// so the weakest ring is taken for noise.
std::array<float, Rings::kCount> pictureShares(const tic_float_image& spectrum,
                                               const Rings& rings) {
    std::array<double, Rings::kCount> power{}, count{};
    for (int v = 0; v < spectrum.height(); ++v) {
        const float* row = spectrum.row(v);
        for (int u = 1; u < spectrum.width() / 2; ++u) {
            const int ring = rings(u, v);
            power[ring] += row[2 * u - 1] * row[2 * u - 1] + row[2 * u] * row[2 * u];
            ++count[ring];
        }
    }
    double noise = std::numeric_limits<double>::max();
    for (int i = 0; i < Rings::kCount; ++i) {
        if (count[i] > 0) noise = std::min(noise, power[i] / count[i]);
    }
    std::array<float, Rings::kCount> shares{};
    for (int i = 0; i < Rings::kCount; ++i) {
        if (power[i] > 0) shares[i] = 1 - noise * count[i] / power[i];
    }
    return shares;
}

void whiten(tic_float_image& spectrum, const Rings& rings) {
    const int W = spectrum.width(), H = spectrum.height();
    const auto shares = pictureShares(spectrum, rings);
    const float maxRadiusSquared = (float(W) * W + float(H) * H) / 16;
    const auto weight = [&](int u, int v, float real, float imaginary) {
        const float j = std::min(u, W - 1 - u), i = std::min(v, H - 1 - v);
        const float magnitude = std::sqrt(real * real + imaginary * imaginary);
        const bool kept = i * i + j * j <= maxRadiusSquared && magnitude > 0;
        return kept ? shares[rings(u, v)] / magnitude : 0;
    };
    const auto normalise = [&](int u, int v, float& real, float& imaginary) {
        const float factor = weight(u, v, real, imaginary);
        real *= factor;
        imaginary *= factor;
    };

    for (int v = 0; v < H; ++v) {
        float* row = spectrum.row(v);
        for (int u = 1; u < W / 2; ++u) normalise(u, v, row[2 * u - 1], row[2 * u]);
    }
    for (const auto& [u, x] : {std::pair(0, 0), std::pair(W / 2, W - 1)}) {
        spectrum(x, 0) *= weight(u, 0, spectrum(x, 0), 0);
        for (int v = 1; v < H / 2; ++v) normalise(u, v, spectrum(x, 2 * v - 1), spectrum(x, 2 * v));
        spectrum(x, H - 1) *= weight(u, H / 2, spectrum(x, H - 1), 0);
    }
    spectrum(0, 0) = 0;
}

/// Moves the origin to the centre.
void fftShift(tic_float_image& surface) {
    const int halfW = surface.width() / 2, halfH = surface.height() / 2;
    for (int y = 0; y < halfH; ++y) {
        float *upper = surface.row(y), *lower = surface.row(y + halfH);
        std::swap_ranges(upper, upper + halfW, lower + halfW);
        std::swap_ranges(lower, lower + halfW, upper + halfW);
    }
}

}  // namespace

/// Unscaled two-dimensional transforms between real images and packed spectra of one size.
class ImageCorrelator::Transforms {
public:
    /// The images to transform are black below `usedHeight`.
    Transforms(int width, int height, int usedHeight)
        : _forward(cv::hal::DFT2D::create(width, height, CV_32F, 1, 1, 0, usedHeight)),
          _inverse(cv::hal::DFT2D::create(width, height, CV_32F, 1, 1, CV_HAL_DFT_INVERSE)),
          _rings(width, height) {}

    void forward(const tic_float_image& from, tic_float_image& to) { run(*_forward, from, to); }
    void inverse(const tic_float_image& from, tic_float_image& to) { run(*_inverse, from, to); }
    const Rings& rings() const { return _rings; }

private:
    static void run(cv::hal::DFT2D& plan, const tic_float_image& from, tic_float_image& to) {
        to.resize(from.width(), from.height());
        plan.apply(from.address(0, 0), from.stride(), to.address(0, 0), to.stride());
    }

    cv::Ptr<cv::hal::DFT2D> _forward;
    cv::Ptr<cv::hal::DFT2D> _inverse;
    Rings _rings;
};

ImageCorrelator::ImageCorrelator() = default;
ImageCorrelator::~ImageCorrelator() = default;

void ImageCorrelator::reset() {
    for (tic_float_image* image : {&_work, &_surface, &_dft[0], &_dft[1]}) image->release();
    _result = {};
}

void ImageCorrelator::setImage(int slot, const tic_grey_image& image) {
    if (image.empty()) return _dft[slot].release();
    if (_work.empty() || _imageWidth != image.width() || _imageHeight != image.height()) {
        _imageWidth = image.width();
        _imageHeight = image.height();
        _work.resize(paddedSize(_imageWidth), paddedSize(_imageHeight));
        _transforms = std::make_unique<Transforms>(_work.width(), _work.height(), _imageHeight);
    }
    placeWindowed(image, _work);
    _transforms->forward(_work, _dft[slot]);
    whiten(_dft[slot], _transforms->rings());
}

void ImageCorrelator::correlate() {
    _result = {};
    if (_dft[0].empty() || _dft[1].empty()) return;
    const bool sameWidth =
        QUARNEL_CHECK_AS(_dft[0].width() == _dft[1].width(), "dft_[0].width() == dft_[1].width()");
    if (!QUARNEL_CHECK_AS(_dft[0].height() == _dft[1].height(),
                          "dft_[0].height() == dft_[1].height()") ||
        !sameWidth) {
        return;
    }

    cv::Mat product = tic_ipp::mat(_work);
    cv::mulSpectrums(tic_ipp::mat(_dft[1]), tic_ipp::mat(_dft[0]), product, 0, true);
    _transforms->inverse(_work, _surface);
    fftShift(_surface);
    findPeaks();
}

void ImageCorrelator::findPeaks() {
    const int W = _surface.width(), H = _surface.height();
    const auto window = tic_rectangle<int>::from_size((W - _imageWidth) / 2, (H - _imageHeight) / 2,
                                                      _imageWidth, _imageHeight);
    double highest;
    cv::Point peak;
    cv::minMaxLoc(tic_ipp::mat(_surface.view(window)), nullptr, &highest, nullptr, &peak);
    if (!(highest > 0)) return;
    peak += cv::Point(window.x0, window.y0);
    _result.peak = highest;

    double dx = 0, dy = 0;
    if (_surface.bounds().grown(-1).contains(peak.x, peak.y)) {
        tic_fit_quadratic_peak(tic_neighbourhood(_surface, peak.x, peak.y), dx, dy, false);
    }
    _result.dx = peak.x + dx - W / 2;
    _result.dy = peak.y + dy - H / 2;

    std::vector<tic_corner_candidate> maxima;
    tic_find_local_maxima(_surface, kMinRival * _result.peak, 1, window, maxima);
    for (const tic_corner_candidate& rival : maxima) {
        if (rival.response < _result.peak) {
            _result.secondPeak = std::max(_result.secondPeak, rival.response);
        }
    }
}

void ImageCorrelator::getShift(float& dx, float& dy) const {
    dx = _result.dx;
    dy = _result.dy;
}

void ImageCorrelator::getPeaks(float& best, float& second) const {
    best = _result.peak;
    second = _result.secondPeak;
}

}  // namespace Tessel
