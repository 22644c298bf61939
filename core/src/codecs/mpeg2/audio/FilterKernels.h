#pragma once

#include <array>
#include <cstdint>
#include <span>

// The inner loops of the filter banks, on the widest vectors that the processor has.
namespace quarnel::codecs::mpeg2 {

constexpr unsigned int kSubbands = 32;

/// One time slot: a value for each subband, or the 32 samples of sound made from them.
struct alignas(64) SubbandSamples : std::array<double, kSubbands> {};

/// A matrix product: each of `sums` is a weighted sum of `rows`, by its own run of `weights`.
void combineRows(const double* weights, std::span<const SubbandSamples> rows,
                 std::span<SubbandSamples> sums);

/// Sums the products of each row of `window` with that of `values`, element by element, and rounds
/// the 32 sums to 16 bits, which go to every `stride`th place of `sound`.
void applyWindow(std::span<const SubbandSamples> window, const SubbandSamples* const* values,
                 std::int16_t* sound, std::size_t stride);

}  // namespace quarnel::codecs::mpeg2
