#pragma once

#include "libs/imagecore/primitives/tic_ipp.h"

// The primitives that measure. Their last arguments receive the results, one for each channel.
namespace tic_ipp {

int sum(const image& src, double* sums);
int mean(const image& src, double* means);

/// The first pixel, row by row, of the least or the greatest value.
template <class T>
int min_index(const image& src, T* value, int* x, int* y);
template <class T>
int max_index(const image& src, T* value, int* x, int* y);

/// Counts into `n_levels` - 1 even bins, whose bounds from `lower` to `upper` go to `levels`. A bin
/// includes its lower bound only.
int histogram_even(const image& src, int* counts, int* levels, int n_levels, int lower, int upper);
int histograms_even(const image& src, int* const counts[3], int* const levels[3],
                    const int n_levels[3], const int lower[3], const int upper[3]);

enum norm_kind { l1, l2, relative_l1, relative_l2 };

/// Of `a`, or of `a` - `b`; a relative norm is divided by that of `b`. A mask restricts it to its
/// non-zero pixels.
int norm(norm_kind kind, const image& a, const image* b, const image* mask, double* value);

template <norm_kind Kind, class T>
struct norm_of {
    int operator()(const T* src, int step, tic_ipp_size size, double* value) const {
        return norm(Kind, region<1>(src, step, size), nullptr, nullptr, value);
    }
};

template <norm_kind Kind, class T>
struct masked_norm_of {
    int operator()(const T* src, int step, const u8* mask, int mask_step, tic_ipp_size size,
                   double* value) const {
        const image selection = region<1>(mask, mask_step, size);
        return norm(Kind, region<1>(src, step, size), nullptr, &selection, value);
    }
};

template <norm_kind Kind, class T>
struct distance_of {
    int operator()(const T* src1, int step1, const T* src2, int step2, tic_ipp_size size,
                   double* value) const {
        const image second = region<1>(src2, step2, size);
        return norm(Kind, region<1>(src1, step1, size), &second, nullptr, value);
    }
};

template <norm_kind Kind, class T>
struct masked_distance_of {
    int operator()(const T* src1, int step1, const T* src2, int step2, const u8* mask,
                   int mask_step, tic_ipp_size size, double* value) const {
        const image second = region<1>(src2, step2, size);
        const image selection = region<1>(mask, mask_step, size);
        return norm(Kind, region<1>(src1, step1, size), &second, &selection, value);
    }
};

}  // namespace tic_ipp

inline constexpr tic_ipp::single<tic_ipp::sum, const std::uint8_t> tic_ipp_sum_8u_C1R;
inline constexpr tic_ipp::single<tic_ipp::sum, const float> tic_ipp_sum_32f_C1R;
inline constexpr tic_ipp::single<tic_ipp::mean, const std::uint8_t> tic_ipp_mean_8u_C1R;
inline constexpr tic_ipp::single<tic_ipp::mean, const std::uint8_t, 3> tic_ipp_mean_8u_C3R;
inline constexpr tic_ipp::single<tic_ipp::min_index<std::uint8_t>, const std::uint8_t>
    tic_ipp_min_indx_8u_C1R;
inline constexpr tic_ipp::single<tic_ipp::min_index<float>, const float> tic_ipp_min_indx_32f_C1R;
inline constexpr tic_ipp::single<tic_ipp::max_index<std::uint8_t>, const std::uint8_t>
    tic_ipp_max_indx_8u_C1R;
inline constexpr tic_ipp::single<tic_ipp::max_index<float>, const float> tic_ipp_max_indx_32f_C1R;
inline constexpr tic_ipp::single<tic_ipp::histogram_even, const std::uint8_t>
    tic_ipp_histogram_even_8u_C1R;
inline constexpr tic_ipp::single<tic_ipp::histograms_even, const std::uint8_t, 3>
    tic_ipp_histogram_even_8u_C3R;

inline constexpr tic_ipp::norm_of<tic_ipp::l2, std::uint8_t> tic_ipp_norm_l2_8u_C1R;
inline constexpr tic_ipp::norm_of<tic_ipp::l2, float> tic_ipp_norm_l2_32f_C1R;
inline constexpr tic_ipp::masked_norm_of<tic_ipp::l2, std::uint8_t> tic_ipp_norm_l2_8u_C1MR;
inline constexpr tic_ipp::masked_norm_of<tic_ipp::l2, float> tic_ipp_norm_l2_32f_C1MR;

inline constexpr tic_ipp::distance_of<tic_ipp::l1, std::uint8_t> tic_ipp_norm_diff_l1_8u_C1R;
inline constexpr tic_ipp::distance_of<tic_ipp::l1, float> tic_ipp_norm_diff_l1_32f_C1R;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::l1, std::uint8_t>
    tic_ipp_norm_diff_l1_8u_C1MR;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::l1, float> tic_ipp_norm_diff_l1_32f_C1MR;
inline constexpr tic_ipp::distance_of<tic_ipp::l2, std::uint8_t> tic_ipp_norm_diff_l2_8u_C1R;
inline constexpr tic_ipp::distance_of<tic_ipp::l2, float> tic_ipp_norm_diff_l2_32f_C1R;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::l2, std::uint8_t>
    tic_ipp_norm_diff_l2_8u_C1MR;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::l2, float> tic_ipp_norm_diff_l2_32f_C1MR;

inline constexpr tic_ipp::distance_of<tic_ipp::relative_l1, std::uint8_t>
    tic_ipp_norm_rel_l1_8u_C1R;
inline constexpr tic_ipp::distance_of<tic_ipp::relative_l1, float> tic_ipp_norm_rel_l1_32f_C1R;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::relative_l1, std::uint8_t>
    tic_ipp_norm_rel_l1_8u_C1MR;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::relative_l1, float>
    tic_ipp_norm_rel_l1_32f_C1MR;
inline constexpr tic_ipp::distance_of<tic_ipp::relative_l2, std::uint8_t>
    tic_ipp_norm_rel_l2_8u_C1R;
inline constexpr tic_ipp::distance_of<tic_ipp::relative_l2, float> tic_ipp_norm_rel_l2_32f_C1R;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::relative_l2, std::uint8_t>
    tic_ipp_norm_rel_l2_8u_C1MR;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::relative_l2, float>
    tic_ipp_norm_rel_l2_32f_C1MR;
