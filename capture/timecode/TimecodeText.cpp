/*
 * Writes timecodes as text and reads them back. The writers share `SubframeText` and build on
 * `TimecodeToString`. The reader works through a `string_view` from the front: each helper removes
 * what it accepts, so the order of the calls is the grammar.
 */
#include "capture/timecode/TimecodeText.h"

#include <algorithm>

#include "libs/diagnostics/Log.h"

namespace {

std::string SubframeText(std::uint64_t ticks, std::uint32_t period) {
    return Vantrace::Format("+%02i", period ? 100.0 * static_cast<double>(ticks) / period : 0.0);
}

/// Takes one character, if it is among `choices`.
bool TakeOneOf(std::string_view& text, std::string_view choices) {
    if (text.empty() || choices.find(text.front()) == std::string_view::npos) return false;
    text.remove_prefix(1);
    return true;
}

/// Takes up to two digits; false when there are fewer than `fewestDigits`.
bool TakeNumber(std::string_view& text, std::uint8_t& number, int fewestDigits = 1) {
    int digits = 0;
    // Two digits at most keep the value within 99, which fits the byte. A third digit stays in the
    // text, where the separator expected next fails on it. `number` is overwritten even when the
    // result is false.
    for (number = 0; digits < 2 && !text.empty() && text[0] >= '0' && text[0] <= '9'; ++digits) {
        number = static_cast<std::uint8_t>(number * 10 + (text[0] - '0'));
        text.remove_prefix(1);
    }
    return digits >= fewestDigits;
}

}  // namespace

std::string TimecodeToString(const VTimecodeValue& timecode, bool withStandard, bool withSubframe) {
    const std::int32_t standard = timecode.m_Standard;
    // The unary plus turns each `std::uint8_t` into an `int`, since the byte itself is a character
    // type.
    std::string text = Vantrace::Format(
        "%02i:%02i:%02i%c%02i", +timecode.m_Hours, +timecode.m_Minutes, +timecode.m_Seconds,
        standard == ETimecodeStandard29_97Drop ? ';' : ':', +timecode.m_Frames);
    if (withSubframe) {
        text += SubframeText(timecode.m_SubframeTime, TimecodeStandardFramePeriod(standard));
    }
    if (withStandard) text += " (" + TimecodeStandardToString(standard) + ")";
    return text;
}

std::string TimecodeToStringUnderscored(const VTimecodeValue& timecode, bool withSubframe) {
    // Only the separators are replaced below, so the standard's name, with its spaces and
    // parentheses, is left out.
    std::string text = TimecodeToString(timecode, false, withSubframe);
    std::ranges::replace_if(
        text, [](char c) { return c == ':' || c == ';' || c == '+'; }, '_');
    return text;
}

std::string TimecodeDifferenceToString(const VTimecodeValue& first, const VTimecodeValue& second) {
    // The subtraction is unsigned, so an earlier `second` would wrap to a huge span. At 25 Hz,
    // 1'620'000'000 ticks are 1 second and 540'000'000 left over, which make 12 frames of
    // 43'200'000 and half a frame.
    const std::uint64_t ticks = static_cast<std::uint64_t>(second.ToTime()) - first.ToTime();
    const std::uint64_t seconds = ticks / kTicksPerSecond;
    const std::uint32_t period = TimecodeStandardFramePeriod(first.m_Standard);
    return Vantrace::Format("%02i:%02i:%02i:%02i%s", seconds / 3600, seconds / 60 % 60,
                            seconds % 60, period ? ticks % kTicksPerSecond / period : 0,
                            SubframeText(period ? ticks % period : 0, period));
}

bool TimecodeFromString(std::string_view text, VTimecodeValue& timecode) {
    VTimecodeValue parsed;
    const bool hasLabel = TakeNumber(text, parsed.m_Hours) && TakeOneOf(text, ":") &&
                          TakeNumber(text, parsed.m_Minutes) && TakeOneOf(text, ":") &&
                          TakeNumber(text, parsed.m_Seconds) && TakeOneOf(text, ":;") &&
                          TakeNumber(text, parsed.m_Frames);
    // Frames are not held against the rate here, because the standard is read later and may be
    // absent; `VTimecodeValue::IsValid` makes that check.
    if (!hasLabel || parsed.m_Hours > 23 || parsed.m_Minutes > 59 || parsed.m_Seconds > 59) {
        return false;
    }

    std::uint8_t percent = 0;
    if (TakeOneOf(text, "+") && !TakeNumber(text, percent, 2)) return false;
    if (!text.empty()) {
        if (!text.starts_with(" (") || !text.ends_with(')')) return false;
        // The tests above ensure at least three characters, so the length cannot underflow: two go
        // for the opening and one for the closing parenthesis.
        parsed.m_Standard = TimecodeStandardFromString(text.substr(2, text.size() - 3));
    }
    // This has to wait for the standard, whose period the percentage refers to: 50 at 29.97 Hz
    // gives 18'018'000 ticks.
    parsed.m_SubframeTime =
        static_cast<std::uint32_t>(percent * 0.01 * TimecodeStandardFramePeriod(parsed.m_Standard));
    // Replaces the whole value, so the day and the sub-frame length, which the text does not
    // carry, become 0.
    timecode = parsed;
    return true;
}
