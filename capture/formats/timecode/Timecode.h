#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>

/// Hands a timecode of the exchange formats over without naming its class.
class ITimecode {
public:
    enum ETimecodeStandard : std::int32_t {
        ETimecodeUnknown = -1,
        ETimecodePAL,
        ETimecodeNTSC,
        ETimecodeNTSCDrop,
        ETimecodeFilm,
    };

    virtual ~ITimecode() = default;
    virtual void Set(std::uint8_t hours, std::uint8_t minutes, std::uint8_t seconds,
                     std::uint8_t frames, std::uint16_t subframe, bool secondField,
                     ETimecodeStandard standard, std::uint16_t subframesPerFrame,
                     std::uint32_t userBits) = 0;
    virtual void Get(std::uint8_t& hours, std::uint8_t& minutes, std::uint8_t& seconds,
                     std::uint8_t& frames, std::uint16_t& subframe, bool& secondField,
                     ETimecodeStandard& standard, std::uint16_t& subframesPerFrame,
                     std::uint32_t& userBits) const = 0;
};

/// The SMPTE time label that X2D and C3D files carry. A new one is unset, and so invalid.
/// Conversions that fail give false and change nothing.
class VTimecode final : public ITimecode {
public:
    VTimecode() = default;
    VTimecode(std::uint8_t hours, std::uint8_t minutes, std::uint8_t seconds, std::uint8_t frames,
              std::uint16_t subframe, bool secondField, ETimecodeStandard standard,
              std::uint16_t subframesPerFrame, std::uint32_t userBits);
    explicit VTimecode(const ITimecode& source);

    void Set(std::uint8_t hours, std::uint8_t minutes, std::uint8_t seconds, std::uint8_t frames,
             std::uint16_t subframe, bool secondField, ETimecodeStandard standard,
             std::uint16_t subframesPerFrame, std::uint32_t userBits) override;
    void Get(std::uint8_t& hours, std::uint8_t& minutes, std::uint8_t& seconds,
             std::uint8_t& frames, std::uint16_t& subframe, bool& secondField,
             ETimecodeStandard& standard, std::uint16_t& subframesPerFrame,
             std::uint32_t& userBits) const override;

    bool IsValid() const;

    /// Subframes since midnight, modulo 2^32.
    bool ToSubframeCount(std::uint32_t& total) const;
    /// Keeps the standard and the subframes per frame, which must be usable.
    bool FromSubframeCount(std::uint32_t total);

    bool UpdateSecondField();

    /// Both concern the standard and the subframes per frame.
    bool HasSameStandard(const VTimecode& other) const;
    void CopyStandard(const VTimecode& other);

    /// Such as "10:00:00:00(0) [PAL]"; a field out of range shows as "??".
    std::string ToString(bool withSubframe, bool withStandard) const;

    static std::uint8_t ToBCD(std::uint8_t value) { return value / 10 * 16 + value % 10; }
    static std::uint8_t FromBCD(std::uint8_t bcd) { return bcd / 16 * 10 + bcd % 16; }

    /// Between frames since midnight, in this value's standard, and the word 0xHHMMSSFF.
    bool FramesToBCD(std::int32_t frames, std::uint32_t& bcd) const;
    bool BCDToFrames(std::uint32_t bcd, std::int32_t& frames) const;

    /// Ignores the second-field flag and the user bits.
    bool operator==(const VTimecode& other) const;
    /// False when either side is invalid.
    bool operator<(const VTimecode& other) const;
    bool operator>(const VTimecode& other) const { return other < *this; }

    /// Moves by subframes. The result is invalid when this value is, or when it leaves the day.
    VTimecode operator+(std::int32_t subframes) const { return Shifted(subframes); }
    VTimecode operator-(std::int32_t subframes) const { return Shifted(-std::int64_t{subframes}); }
    VTimecode& operator+=(std::int32_t subframes) { return MoveTo(*this + subframes); }
    VTimecode& operator-=(std::int32_t subframes) { return MoveTo(*this - subframes); }
    /// In subframes; 0 when either side is invalid.
    std::int32_t operator-(const VTimecode& other) const;

    std::uint8_t m_Hours = 255;
    std::uint8_t m_Minutes = 255;
    std::uint8_t m_Seconds = 255;
    std::uint8_t m_Frames = 255;
    std::uint16_t m_Subframe = 65535;
    std::uint16_t m_SubframesPerFrame = 65535;
    bool m_SecondField = false;
    ETimecodeStandard m_Standard = ETimecodeUnknown;
    std::uint32_t m_UserBits = 0;

private:
    std::optional<std::int64_t> GetCount() const;
    bool SetCount(std::int64_t total);
    VTimecode Shifted(std::int64_t subframes) const;
    /// Takes all of `other` but its user bits.
    VTimecode& MoveTo(VTimecode other);
};

/// Eight numbers: hours, minutes, seconds, frames, subframe, second field, standard and subframes
/// per frame. A failed extraction leaves the timecode invalid.
std::ostream& operator<<(std::ostream& out, const VTimecode& timecode);
std::istream& operator>>(std::istream& in, VTimecode& timecode);
