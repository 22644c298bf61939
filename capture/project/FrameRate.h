#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Fenra {

/// The values are stored in project files.
enum EFenraFrameRate : std::int32_t {
    EFenraFrameRate23_97,
    EFenraFrameRate24,
    EFenraFrameRate25,
    EFenraFrameRate29_97,
    EFenraFrameRate30,
    EFenraFrameRate47_94,
    EFenraFrameRate48,
    EFenraFrameRate50,
    EFenraFrameRate59_94,
    EFenraFrameRate60,
    EFenraFrameRateInvalid = 0x0FFFFFFF,
};

/// Knows only the spellings of capture files: "23.97", "24", "25", "29.97" and so on.
EFenraFrameRate FrameRateFromString(std::string_view text);

/// Frames per second; 0 for an unknown rate.
double FrameRateToFps(EFenraFrameRate rate);

/// The enumerator's name; that of `EFenraFrameRateInvalid` for any unknown rate.
std::string FrameRateToName(EFenraFrameRate rate);

/// The timecode standard in which the rate is counted: 0 for 24, 1 for 23.976, 2 for 25, 3 for 30
/// and 4 for 29.97 frames per second; -1 for an unknown rate.
std::int32_t FrameRateToTimecodeStandard(EFenraFrameRate rate);

}  // namespace Fenra
