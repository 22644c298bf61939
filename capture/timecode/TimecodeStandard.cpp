/*
 * Answers questions about timecode standards from one constant table. Lookups by code go through
 * `Describe`, which hands out `kUndefined` for a code outside the table, so callers get zeros and
 * "Undefined" instead of an error. Lookups by name, rate or frame period search the same table
 * with `FindStandard` and take the first row that fits.
 */
#include "capture/timecode/TimecodeStandard.h"

#include <algorithm>
#include <cstdlib>

namespace {

struct VStandard {
    ETimecodeStandard m_Code;
    const char* m_Name;
    const char* m_DisplayName;
    const char* m_ShortName;
    // Null in `kUndefined`, which is harmless only as long as searches by rate stay within
    // `kStandards`.
    const char* m_Rate;
    int m_NominalRate;
    std::uint32_t m_Period;
};

// clang-format off
constexpr VStandard kStandards[] = {
    {ETimecodeStandard24,        "24Hz Film",          "24Hz Film",         "24Hz",         "24",    24, 45'000'000},
    {ETimecodeStandard23_97,     "23.97Hz Film Drift", "23.97Hz Film",      "23.97Hz",      "23.97", 24, 45'045'000},
    {ETimecodeStandard25,        "25Hz PAL",           "25Hz PAL",          "25Hz",         "25",    25, 43'200'000},
    {ETimecodeStandard30,        "30Hz",               "30Hz",              "30Hz",         "30",    30, 36'000'000},
    {ETimecodeStandard29_97,     "29.97Hz NTSC Drift", "29.97Hz NTSC",      "29.97Hz",      "29.97", 30, 36'036'000},
    {ETimecodeStandard29_97Drop, "29.97Hz NTSC Drop",  "29.97Hz NTSC Drop", "29.97Hz Drop", "29.97", 30, 36'036'000},
};
// clang-format on
constexpr VStandard kUndefined{ETimecodeStandardUndefined, "Undefined", "Undefined", "Undefined"};

// The code is the index, so the rows of `kStandards` must stay in the order of the enum's values,
// without gaps.
const VStandard& Describe(std::int32_t code) {
    return code >= 0 && code < std::ssize(kStandards) ? kStandards[code] : kUndefined;
}

template <class Predicate>
ETimecodeStandard FindStandard(Predicate matches, ETimecodeStandard fallback) {
    const auto* found = std::ranges::find_if(kStandards, matches);
    return found != std::end(kStandards) ? found->m_Code : fallback;
}

}  // namespace

std::uint32_t TimecodeStandardFramePeriod(std::int32_t standard) {
    return Describe(standard).m_Period;
}

int TimecodeStandardNominalRate(std::int32_t standard) {
    return Describe(standard).m_NominalRate;
}

std::string TimecodeStandardToString(std::int32_t standard) {
    return Describe(standard).m_Name;
}

std::string TimecodeStandardToDisplayString(std::int32_t standard) {
    return Describe(standard).m_DisplayName;
}

std::string TimecodeStandardToShortString(std::int32_t standard) {
    return Describe(standard).m_ShortName;
}

ETimecodeStandard TimecodeStandardFromString(std::string_view name) {
    return FindStandard([&](const VStandard& standard) { return name == standard.m_Name; },
                        ETimecodeStandardUndefined);
}

// Rounds to the nearest count, then checks how well it fits. With 18'018'000 ticks a picture,
// 29.97 Hz gives 2 exactly. For 30 Hz the count is also 2, but it misses by 36'000 ticks where
// 9'000 are the limit, so the result is 0.
std::int64_t CountPicturesInFrame(std::int64_t period, std::int32_t standard) {
    const std::int64_t frame = TimecodeStandardFramePeriod(standard);
    const std::int64_t pictures = period > 0 ? (frame + period / 2) / period : 0;
    // A clock's whole ticks may miss a rate, but by far less than the drift of 1/1001.
    return std::abs(pictures * period - frame) < frame / 4000 ? pictures : 0;
}

ETimecodeStandard TimecodeStandardFromFramePeriod(std::uint64_t period) {
    constexpr int kMostPicturesInAFrame = 8;
    auto found = ETimecodeStandardUndefined;
    // The fewest pictures win, whatever the order of the table: 7'200'000 ticks fit 25 Hz six
    // times but 30 Hz five times, so 30 Hz is found first. A period of 0 matches nothing and ends
    // in the fallback.
    for (int pictures = 1; pictures <= kMostPicturesInAFrame && found < 0; ++pictures) {
        const auto matches = [&](const VStandard& standard) {
            return CountPicturesInFrame(static_cast<std::int64_t>(period), standard.m_Code) ==
                   pictures;
        };
        found = FindStandard(matches, ETimecodeStandardUndefined);
    }
    return found < 0 ? ETimecodeStandard23_97 : found;
}

ETimecodeStandard TimecodeStandardFromRate(std::string_view rate, bool dropFrame,
                                           std::uint64_t period) {
    // Both the text and the drop flag must agree. "30" with `dropFrame` set fits no row, and so
    // the period decides.
    const auto matches = [&](const VStandard& standard) {
        return rate == standard.m_Rate &&
               dropFrame == (standard.m_Code == ETimecodeStandard29_97Drop);
    };
    return FindStandard(matches, TimecodeStandardFromFramePeriod(period));
}
