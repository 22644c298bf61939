#pragma once

#include <iterator>

#include "quarnel/base/Size.h"

namespace quarnel::plugins {

/// The aspect_ratio_idc that stands for a ratio given in numbers.
inline constexpr unsigned int kExtendedAspectRatio = 255;
/// The codes up to this one mean the same as aspect_ratio_info of ISO/IEC 14496-2.
inline constexpr unsigned int kLastMPEG4AspectRatio = 5;

/// The sample aspect ratio of H.264 table E-1; 0:0 for a code that names none.
inline Size sampleAspectRatio(unsigned int code) {
    constexpr unsigned int kRatios[][2] = {
        {0, 0},   {1, 1},   {12, 11}, {10, 11}, {16, 11},  {40, 33}, {24, 11}, {20, 11}, {32, 11},
        {80, 33}, {18, 11}, {15, 11}, {64, 33}, {160, 99}, {4, 3},   {3, 2},   {2, 1}};
    return code < std::size(kRatios) ? Size(kRatios[code][0], kRatios[code][1]) : Size();
}

}  // namespace quarnel::plugins
