/*
 * Converts time labels to a count of subframes since midnight and back, and builds ordering,
 * differences and shifts on that count. A label is checked, packed into a BCD word and weighted
 * digit by digit into frames; the way back divides by the same weights. Whatever depends on the
 * frame rate comes from one table indexed by the standard, so the conversions fail for an unknown
 * standard.
 */
#include "capture/formats/timecode/Timecode.h"

#include <array>
#include <istream>
#include <ostream>
#include <tuple>

namespace {

struct VStandard {
    int m_Rate;
    int m_DroppedPerMinute;
    const char* m_Tag;

    /// The frames that each BCD digit stands for, from the frame units up to the hour tens.
    std::array<std::int32_t, 8> GetDigitWeights() const {
        // At 30 frames with 2 dropped, a minute has 1798 frames, ten minutes have 17982, as one
        // minute in ten drops nothing, and an hour has 107892.
        const int minute = 60 * m_Rate - m_DroppedPerMinute;
        const int tenMinutes = 10 * minute + m_DroppedPerMinute;
        return {1, 10, m_Rate, 10 * m_Rate, minute, tenMinutes, 6 * tenMinutes, 60 * tenMinutes};
    }
};

// Indexed by `ETimecodeStandard`, so the rows must keep the order of that enum.
constexpr VStandard kStandards[] = {
    {25, 0, " [PAL]"}, {30, 0, " [NTSC]"}, {30, 2, " [NTSC Drop]"}, {24, 0, " [Film]"}};
constexpr int kMinuteUnitsDigit = 4;
constexpr std::uint32_t kTimeBits = 0x3F7F7F3F;  // SMPTE 12M keeps flags in the other bits.

// Null for an unknown standard. The range check matters because `operator>>` casts whatever number
// it reads to the enum.
const VStandard* Find(ITimecode::ETimecodeStandard standard) {
    return standard >= 0 && standard < std::ssize(kStandards) ? &kStandards[standard] : nullptr;
}

// The limit must not exceed 100, since the tens have to fit one character; 7 gives "07".
std::string TwoDigits(int value, int limit) {
    if (value >= limit) return "??";
    return {static_cast<char>('0' + value / 10), static_cast<char>('0' + value % 10)};
}

/// The fields in the order of `Set` and `Get`.
auto Fields(auto& timecode) {
    // These are references, so the same list serves to read a timecode and to assign to it.
    return std::tie(timecode.m_Hours, timecode.m_Minutes, timecode.m_Seconds, timecode.m_Frames,
                    timecode.m_Subframe, timecode.m_SecondField, timecode.m_Standard,
                    timecode.m_SubframesPerFrame, timecode.m_UserBits);
}

}  // namespace

VTimecode::VTimecode(std::uint8_t hours, std::uint8_t minutes, std::uint8_t seconds,
                     std::uint8_t frames, std::uint16_t subframe, bool secondField,
                     ETimecodeStandard standard, std::uint16_t subframesPerFrame,
                     std::uint32_t userBits) {
    Set(hours, minutes, seconds, frames, subframe, secondField, standard, subframesPerFrame,
        userBits);
}

VTimecode::VTimecode(const ITimecode& source) {
    // `Get` writes straight into the members through the references.
    std::apply([&](auto&... field) { source.Get(field...); }, Fields(*this));
}

void VTimecode::Set(std::uint8_t hours, std::uint8_t minutes, std::uint8_t seconds,
                    std::uint8_t frames, std::uint16_t subframe, bool secondField,
                    ETimecodeStandard standard, std::uint16_t subframesPerFrame,
                    std::uint32_t userBits) {
    Fields(*this) = std::tie(hours, minutes, seconds, frames, subframe, secondField, standard,
                             subframesPerFrame, userBits);
}

void VTimecode::Get(std::uint8_t& hours, std::uint8_t& minutes, std::uint8_t& seconds,
                    std::uint8_t& frames, std::uint16_t& subframe, bool& secondField,
                    ETimecodeStandard& standard, std::uint16_t& subframesPerFrame,
                    std::uint32_t& userBits) const {
    std::tie(hours, minutes, seconds, frames, subframe, secondField, standard, subframesPerFrame,
             userBits) = Fields(*this);
}

bool VTimecode::IsValid() const {
    const VStandard* standard = Find(m_Standard);
    if (!standard) return false;
    // With drops, minute 1 starts at frame 2, so 00:01:00;00 and 00:01:00;01 are refused, while
    // 00:10:00;00 exists.
    const bool isDropped =
        m_Seconds == 0 && m_Minutes % 10 != 0 && m_Frames < standard->m_DroppedPerMinute;
    // The last test also refuses zero subframes per frame.
    return m_Hours < 24 && m_Minutes < 60 && m_Seconds < 60 && m_Frames < standard->m_Rate &&
           !isDropped && m_Subframe < m_SubframesPerFrame;
}

bool VTimecode::ToSubframeCount(std::uint32_t& total) const {
    const auto count = GetCount();
    // A day at 30 frames per second has 2592000 frames, so the cast wraps late in the day once a
    // frame has more than 1657 subframes.
    if (count) total = static_cast<std::uint32_t>(*count);
    return count.has_value();
}

bool VTimecode::FromSubframeCount(std::uint32_t total) {
    return SetCount(total);
}

bool VTimecode::UpdateSecondField() {
    // The division rounds down: the flag is set from subframe 51 of 100, or 3 of 5.
    return m_SecondField = m_Subframe > m_SubframesPerFrame / 2;
}

bool VTimecode::HasSameStandard(const VTimecode& other) const {
    return m_Standard == other.m_Standard && m_SubframesPerFrame == other.m_SubframesPerFrame;
}

void VTimecode::CopyStandard(const VTimecode& other) {
    m_Standard = other.m_Standard;
    m_SubframesPerFrame = other.m_SubframesPerFrame;
}

std::string VTimecode::ToString(bool withSubframe, bool withStandard) const {
    const bool drops = m_Standard == ETimecodeNTSCDrop;
    const char separator = drops ? ';' : ':';
    const char fieldSeparator = drops ? ',' : '.';
    // The second field shows only in the mark before the frames, as in "10:00:00.12". The limit
    // for frames is 30 whatever the standard.
    std::string text = TwoDigits(m_Hours, 24) + separator + TwoDigits(m_Minutes, 60) + separator +
                       TwoDigits(m_Seconds, 60) + (m_SecondField ? fieldSeparator : separator) +
                       TwoDigits(m_Frames, 30);
    if (withSubframe) {
        text +=
            '(' + (m_Subframe == VTimecode().m_Subframe ? "??" : std::to_string(m_Subframe)) + ')';
    }
    if (withStandard) text += Find(m_Standard) ? Find(m_Standard)->m_Tag : " [??]";
    return text;
}

bool VTimecode::FramesToBCD(std::int32_t frames, std::uint32_t& bcd) const {
    const VStandard* standard = Find(m_Standard);
    if (!standard) return false;
    const auto weights = standard->GetDigitWeights();
    // This is 100 hours, the first count that eight digits cannot hold. Hours 24 to 99 pass here,
    // and `IsValid` refuses them later.
    if (frames >= 10 * weights.back()) return false;

    bcd = 0;
    for (int digit = 7; digit >= 0 && frames > 0; --digit) {
        // The first minute of every ten keeps the labels that the other nine drop.
        const int kept = digit == kMinuteUnitsDigit ? standard->m_DroppedPerMinute : 0;
        // With drops, 1799 gives (1799 - 2) / 1798 = 0 minutes and ends as 00:00:59;29; without
        // `kept` it would become the dropped label 00:01:00;01. 1800 gives 00:01:00;02.
        const int value = (frames - kept) / weights[digit];
        frames -= value * weights[digit];
        bcd |= static_cast<std::uint32_t>(value) << 4 * digit;
    }
    return true;
}

bool VTimecode::BCDToFrames(std::uint32_t bcd, std::int32_t& frames) const {
    const VStandard* standard = Find(m_Standard);
    if (!standard) return false;
    frames = 0;
    bcd &= kTimeBits;
    // The weights start at the lowest digit, in step with the shift. Labels are not checked: the
    // dropped 00:01:00;00 gives 1798, just like 00:00:59;28.
    for (const std::int32_t weight : standard->GetDigitWeights()) {
        frames += static_cast<std::int32_t>(bcd & 0xF) * weight;
        bcd >>= 4;
    }
    return true;
}

bool VTimecode::operator==(const VTimecode& other) const {
    return m_Hours == other.m_Hours && m_Minutes == other.m_Minutes &&
           m_Seconds == other.m_Seconds && m_Frames == other.m_Frames &&
           m_Subframe == other.m_Subframe && HasSameStandard(other);
}

bool VTimecode::operator<(const VTimecode& other) const {
    // Validity comes first because `GetCount` is empty for an invalid value. The counts are
    // compared unscaled, so both sides should share standard and subframes per frame.
    return IsValid() && other.IsValid() && *GetCount() < *other.GetCount();
}

std::int32_t VTimecode::operator-(const VTimecode& other) const {
    if (!IsValid() || !other.IsValid()) return 0;
    return static_cast<std::int32_t>(*GetCount() - *other.GetCount());
}

std::optional<std::int64_t> VTimecode::GetCount() const {
    // Past this check the standard is known, so `BCDToFrames` cannot fail, and each field fits the
    // bits that its mask keeps.
    if (!IsValid()) return std::nullopt;
    std::int32_t frames = 0;
    BCDToFrames(
        ToBCD(m_Hours) << 24 | ToBCD(m_Minutes) << 16 | ToBCD(m_Seconds) << 8 | ToBCD(m_Frames),
        frames);
    return std::int64_t{frames} * m_SubframesPerFrame + m_Subframe;
}

bool VTimecode::SetCount(std::int64_t total) {
    // Every refusal comes before the first member is written, so a failed call leaves the value as
    // it was.
    if (m_SubframesPerFrame == 0 || total < 0) return false;
    const std::int64_t frames = total / m_SubframesPerFrame;
    std::uint32_t bcd = 0;
    if (frames > INT32_MAX || !FramesToBCD(static_cast<std::int32_t>(frames), bcd)) return false;
    // `FromBCD` takes a byte, so the digits above the lowest two fall away.
    m_Hours = FromBCD(bcd >> 24);
    m_Minutes = FromBCD(bcd >> 16);
    m_Seconds = FromBCD(bcd >> 8);
    m_Frames = FromBCD(bcd);
    // In PAL with 100 subframes per frame, 2575 gives 25 frames and 75 left over: 00:00:01:00,
    // subframe 75, second field.
    m_Subframe = total % m_SubframesPerFrame;
    UpdateSecondField();
    return true;
}

VTimecode VTimecode::Shifted(std::int64_t subframes) const {
    // Starts unset, so it stays invalid if there is no count or `SetCount` refuses the new one.
    VTimecode result;
    result.CopyStandard(*this);
    if (const auto count = GetCount()) result.SetCount(*count + subframes);
    return result;
}

VTimecode& VTimecode::MoveTo(VTimecode other) {
    // A shifted value has no user bits of its own, so those of the target are kept.
    other.m_UserBits = m_UserBits;
    return *this = other;
}

std::ostream& operator<<(std::ostream& out, const VTimecode& timecode) {
    // Widened so that the byte fields print as numbers, not characters. An unknown standard, -1,
    // prints as 4294967295, which `operator>>` casts back to -1.
    const std::array<std::uint32_t, 8> numbers = {timecode.m_Hours,
                                                  timecode.m_Minutes,
                                                  timecode.m_Seconds,
                                                  timecode.m_Frames,
                                                  timecode.m_Subframe,
                                                  timecode.m_SecondField,
                                                  static_cast<std::uint32_t>(timecode.m_Standard),
                                                  timecode.m_SubframesPerFrame};
    std::string text;
    for (const std::uint32_t number : numbers) {
        text += (text.empty() ? "" : " ") + std::to_string(number);
    }
    return out << text;
}

std::istream& operator>>(std::istream& in, VTimecode& timecode) {
    std::array<std::uint32_t, 8> numbers{};
    // After one failed extraction the others do nothing, and the unknown standard below makes the
    // result invalid.
    for (std::uint32_t& number : numbers) in >> number;
    const auto [hours, minutes, seconds, frames, subframe, field, standard, perFrame] = numbers;
    timecode.Set(
        hours, minutes, seconds, frames, subframe, field == 1,
        in ? static_cast<ITimecode::ETimecodeStandard>(standard) : ITimecode::ETimecodeUnknown,
        perFrame, timecode.m_UserBits);
    return in;
}
