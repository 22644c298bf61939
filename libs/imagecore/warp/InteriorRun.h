#pragma once

#include <cstddef>
#include <cstdint>

namespace imagecore::detail {

/// A value that changes linearly along a destination row.
struct Linear {
    double atZero = 0;
    double slope = 0;

    double operator()(int x) const { return atZero + slope * x; }
};

/// Column x of a destination row comes from (u(x) / w(x), v(x) / w(x)) of the source.
struct RowMapping {
    Linear u;
    Linear v;
    Linear w;
};

/// A source whose pixels fit a 32-bit word and whose bytes a 32-bit offset reaches.
struct WordSource {
    static constexpr int kSideLimit = 1 << 22;  ///< Both sides are shorter.

    const void* data = nullptr;
    int width = 0;
    int height = 0;
    int stride = 0;
    int sampleBytes = 1;  ///< 1 and 2 mean unsigned integers, 4 means float.
    int channels = 1;
    bool nearest = false;  ///< Otherwise bilinear.
};

/// Fills `row` from column `begin`, a vector at a time, for as long as all lanes come from well
/// inside the source. Returns the first column that it left, at most `end`.
int warpInteriorRun(void* row, int begin, int end, const RowMapping& mapping,
                    const WordSource& source);

}  // namespace imagecore::detail
