/*
 * Multiplies each column of one matrix with each column of another, using the widest vectors the
 * processor offers. Highway includes the file again for each target, so multiply exists once per
 * instruction set, while dotProducts is compiled once and picks one at run time.
 */
#include "core/src/vision/ocr/DotProducts.h"

#undef HWY_TARGET_INCLUDE
// Must name this very file, or the wrong code would be compiled for the targets.
#define HWY_TARGET_INCLUDE "core/src/vision/ocr/DotProducts.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace quarnel::vision::ocr::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::CappedTag<float, 16> kFloats;
constexpr std::size_t kLanes = hn::MaxLanes(kFloats);
/// As many sums as fit into registers.
constexpr std::size_t kBlock = 8;

template <std::size_t kCount>
HWY_INLINE void multiplyBlock(const float* column, const float* others, std::size_t length,
                              float* products) {
    hn::Vec<decltype(kFloats)> sums[kCount];
    for (auto& sum : sums) sum = hn::Zero(kFloats);
    std::size_t row = 0;
    // Whole vectors first, then single rows: with 8 lanes, a length of 19 takes two vectors and 3
    // rows.
    for (; row + kLanes <= length; row += kLanes) {
        const auto values = hn::LoadU(kFloats, column + row);
        for (std::size_t i = 0; i < kCount; ++i) {
            sums[i] = hn::MulAdd(values, hn::LoadU(kFloats, others + i * length + row), sums[i]);
        }
    }
    for (std::size_t i = 0; i < kCount; ++i) {
        products[i] = hn::GetLane(hn::SumOfLanes(kFloats, sums[i]));
        for (std::size_t r = row; r < length; ++r)
            products[i] += column[r] * others[i * length + r];
    }
}

}  // namespace

/// Of one column with `count` others, which follow one another.
void multiply(const float* column, const float* others, std::size_t length, std::size_t count,
              float* products) {
    // 19 columns make two blocks of 8 and three single ones.
    std::size_t i = 0;
    for (; i + kBlock <= count; i += kBlock) {
        multiplyBlock<kBlock>(column, others + i * length, length, products + i);
    }
    for (; i < count; ++i) multiplyBlock<1>(column, others + i * length, length, products + i);
}

}  // namespace quarnel::vision::ocr::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace quarnel::vision::ocr {

HWY_EXPORT(multiply);

// Both matrices need the same number of rows, as `length` is taken from the left one.
Eigen::MatrixXf dotProducts(const Eigen::MatrixXf& left, const Eigen::MatrixXf& right) {
    const std::size_t length = left.rows();
    Eigen::MatrixXf products(left.cols(), right.cols());
    // The result is a single column here, contiguous in memory, so it can be written directly with
    // the roles swapped.
    if (right.cols() == 1) {
        HWY_DYNAMIC_DISPATCH(multiply)
        (right.data(), left.data(), length, left.cols(), products.data());
        return products;
    }
    // Eigen stores matrices by column, so a row of the result is gathered here first.
    Eigen::VectorXf row(right.cols());
    for (Eigen::Index i = 0; i < left.cols(); ++i) {
        HWY_DYNAMIC_DISPATCH(multiply)
        (left.col(i).data(), right.data(), length, right.cols(), row.data());
        products.row(i) = row;
    }
    return products;
}

}  // namespace quarnel::vision::ocr
#endif
