/*
 * Measures images through OpenCV, except for histograms, which are counted here. The work runs
 * inside `attempt`, which receives the images and result pointers beforehand and supplies the
 * returned status. The extremes share `find_extreme`, and both histogram functions share
 * `count_channel`.
 */
#include "libs/imagecore/primitives/tic_ipp_statistics.h"

#include <algorithm>
#include <array>

#include "libs/imagecore/primitives/Views.h"

namespace tic_ipp {
namespace {

template <class T>
int find_extreme(const image& src, bool greatest, T* value, int* x, int* y) {
    return attempt({src}, {value, x, y}, [&] {
        double values[2];
        cv::Point places[2];
        // `greatest` serves as the index: false selects the minimum in slot 0, true the maximum in
        // slot 1.
        cv::minMaxLoc(mat(src), &values[0], &values[1], &places[0], &places[1]);
        *value = static_cast<T>(values[greatest]);
        *x = places[greatest].x;
        *y = places[greatest].y;
    });
}

int count_channel(const image& src, int channel, int* counts, int* levels, int n_levels, int lower,
                  int upper) {
    // At least two levels are needed, as the bounds below are divided by `n_levels` - 1.
    if (n_levels < 2 || lower >= upper) return tic_ipp_bad_argument;
    return attempt({src}, {counts, levels}, [&] {
        std::array<int, 256> by_value{};
        for (int y = 0; y < src.height(); ++y) {
            for (int x = 0; x < src.width(); ++x) ++by_value[src.address(x, y)[channel]];
        }
        // The product is formed in 64 bits. Bounds 0 and 256 with 5 levels give 0, 64, 128, 192,
        // 256; the last is exactly `upper`.
        for (int k = 0; k < n_levels; ++k) {
            levels[k] =
                static_cast<int>(lower + (std::int64_t{upper} - lower) * k / (n_levels - 1));
        }
        std::fill_n(counts, n_levels - 1, 0);
        // Values outside the bounds are left out, which also keeps the bin index within 0 ...
        // `n_levels` - 2. In the example above, 64 finds 128 at index 2 and so counts in bin 1.
        // Where narrow bounds repeat a level, the last of the equal ones takes the count.
        for (int value = std::max(lower, 0); value < std::min(upper, 256); ++value) {
            counts[std::upper_bound(levels, levels + n_levels, value) - levels - 1] +=
                by_value[value];
        }
    });
}

}  // namespace

int sum(const image& src, double* sums) {
    return attempt({src}, {sums},
                   [&] { std::copy_n(cv::sum(mat(src)).val, src.channels(), sums); });
}

int mean(const image& src, double* means) {
    return attempt({src}, {means},
                   [&] { std::copy_n(cv::mean(mat(src)).val, src.channels(), means); });
}

template <class T>
int min_index(const image& src, T* value, int* x, int* y) {
    return find_extreme(src, false, value, x, y);
}

template <class T>
int max_index(const image& src, T* value, int* x, int* y) {
    return find_extreme(src, true, value, x, y);
}

// The template bodies are in this source file, so other pixel types need their own instantiation
// here.
template int min_index(const image&, u8*, int*, int*);
template int min_index(const image&, float*, int*, int*);
template int max_index(const image&, u8*, int*, int*);
template int max_index(const image&, float*, int*, int*);

int histogram_even(const image& src, int* counts, int* levels, int n_levels, int lower, int upper) {
    return count_channel(src, 0, counts, levels, n_levels, lower, upper);
}

int histograms_even(const image& src, int* const counts[3], int* const levels[3],
                    const int n_levels[3], const int lower[3], const int upper[3]) {
    if (!counts || !levels || !n_levels || !lower || !upper) return tic_ipp_null_pointer;
    int status = tic_ipp_ok;
    // Stops at the first channel that fails; the results of the channels before it stay written.
    for (int c = 0; c < 3 && status == tic_ipp_ok; ++c) {
        status = count_channel(src, c, counts[c], levels[c], n_levels[c], lower[c], upper[c]);
    }
    return status;
}

int norm(norm_kind kind, const image& a, const image* b, const image* mask, double* value) {
    // Indexed by `norm_kind`, so the order must follow that enumeration.
    constexpr int kTypes[] = {cv::NORM_L1, cv::NORM_L2, cv::NORM_RELATIVE | cv::NORM_L1,
                              cv::NORM_RELATIVE | cv::NORM_L2};
    // `a` stands in for an absent second image or mask, so that three images can be passed on.
    return attempt({a, b ? *b : a, mask ? *mask : a}, {value}, [&] {
        const cv::Mat selection = mask ? mat(*mask) : cv::Mat();
        *value = b ? cv::norm(mat(a), mat(*b), kTypes[kind], selection)
                   : cv::norm(mat(a), kTypes[kind], selection);
    });
}

}  // namespace tic_ipp
