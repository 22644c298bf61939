/*
 * Translates frame rates between enumerator, capture file spelling, frames per second and timecode
 * standard. One constant table holds a row per known rate; text is looked up in it directly, and
 * the other conversions go through FactsOf, which always yields a row, so none of them can fail.
 */
#include "capture/project/FrameRate.h"

namespace Fenra {
namespace {

struct VRateFacts {
    EFenraFrameRate m_Rate;
    const char* m_Name;
    std::string_view m_Text;
    double m_Fps;
    // A doubled rate shares the standard of its half: 48 has 0 like 24, and 59.94 has 4 like
    // 29.97.
    std::int32_t m_TimecodeStandard;
};

// 30 / 1.001 is one unit in the last place above 30000.0 / 1001, and timecode indices depend on it.
constexpr VRateFacts kRates[] = {
    {EFenraFrameRate23_97, "EFenraFrameRate23_97", "23.97", 24 / 1.001, 1},
    {EFenraFrameRate24, "EFenraFrameRate24", "24", 24, 0},
    {EFenraFrameRate25, "EFenraFrameRate25", "25", 25, 2},
    {EFenraFrameRate29_97, "EFenraFrameRate29_97", "29.97", 30 / 1.001, 4},
    {EFenraFrameRate30, "EFenraFrameRate30", "30", 30, 3},
    {EFenraFrameRate47_94, "EFenraFrameRate47_94", "47.94", 48 / 1.001, 1},
    {EFenraFrameRate48, "EFenraFrameRate48", "48", 48, 0},
    {EFenraFrameRate50, "EFenraFrameRate50", "50", 50, 2},
    {EFenraFrameRate59_94, "EFenraFrameRate59_94", "59.94", 60 / 1.001, 4},
    {EFenraFrameRate60, "EFenraFrameRate60", "60", 60, 3},
};

// Its 0 frames per second must be ruled out before dividing by a rate.
constexpr VRateFacts kUnknownRate{EFenraFrameRateInvalid, "EFenraFrameRateInvalid", "", 0, -1};

const VRateFacts& FactsOf(EFenraFrameRate rate) {
    for (const VRateFacts& facts : kRates) {
        if (facts.m_Rate == rate) return facts;
    }
    return kUnknownRate;
}

}  // namespace

EFenraFrameRate FrameRateFromString(std::string_view text) {
    for (const VRateFacts& facts : kRates) {
        // The whole text has to match, so "23.976" and "24.0" both give EFenraFrameRateInvalid.
        if (facts.m_Text == text) return facts.m_Rate;
    }
    return EFenraFrameRateInvalid;
}

double FrameRateToFps(EFenraFrameRate rate) {
    return FactsOf(rate).m_Fps;
}

std::string FrameRateToName(EFenraFrameRate rate) {
    return FactsOf(rate).m_Name;
}

std::int32_t FrameRateToTimecodeStandard(EFenraFrameRate rate) {
    return FactsOf(rate).m_TimecodeStandard;
}

}  // namespace Fenra
