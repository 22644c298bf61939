/*
 * Defines the plain records that a source fills in and that the layout and the group builder read.
 * The defaults matter, since a getter that leaves its argument untouched yields an item with
 * exactly these values. Colours alone have behaviour: they are copied through an abstract
 * interface.
 */
#pragma once

/// What a `VC3DSource` tells the writer.

#include <array>
#include <cstdint>
#include <string>

class IColourRGBA {
public:
    virtual ~IColourRGBA() = default;
    virtual void Set(std::uint8_t red, std::uint8_t green, std::uint8_t blue,
                     std::uint8_t alpha) = 0;
    virtual void CopyTo(IColourRGBA& other) const = 0;

    // The other colour's CopyTo calls Set on this one, so neither has to know how the other stores
    // its values.
    IColourRGBA& Assign(const IColourRGBA& other) {
        other.CopyTo(*this);
        return *this;
    }
};

struct VColourRGBA final : IColourRGBA {
    void Set(std::uint8_t red, std::uint8_t green, std::uint8_t blue, std::uint8_t alpha) override {
        m_Red = red;
        m_Green = green;
        m_Blue = blue;
        m_Alpha = alpha;
    }
    void CopyTo(IColourRGBA& other) const override { other.Set(m_Red, m_Green, m_Blue, m_Alpha); }

    std::uint8_t m_Red = 255, m_Green = 255, m_Blue = 255, m_Alpha = 255;
};

using VC3DPosition = std::array<double, 3>;
using VC3DForcePlateSample = std::array<double, 6>;

struct VC3DLabelInfo {
    std::string m_Label;
    std::string m_Description;
    /// A point may have data from the first frame up to, but not in, the end frame. One whose span
    /// is empty is not written.
    std::int32_t m_FirstFrame = -1;
    // Equal to the default first frame, so an info that was never filled in has an empty span.
    std::int32_t m_EndFrame = -1;
    std::int32_t m_Subject = -1;  ///< -1 for none.
};

struct VC3DAnalogSettings {
    float m_GenScale = 1;
    // Multiplied by the frame rate to give the analog rate.
    std::uint32_t m_SamplesPerFrame = 0;
};

struct VC3DAnalogChannel {
    std::int32_t m_Gain = 0;
    float m_Scale = 1;
    std::int32_t m_Offset = 0;
    std::string m_Units, m_Label, m_Description;
};

struct VC3DForcePlate {
    // Written before the channels that belong to no plate.
    std::array<VC3DAnalogChannel, 6> m_Channels;
    std::int32_t m_Type = 0;
    std::array<VC3DPosition, 4> m_Corners{};
    VC3DPosition m_Origin{};
};

struct VC3DEventContext {
    std::string m_Label, m_Description;
    std::int32_t m_IconId = -1;
    VColourRGBA m_Colour;
};

struct VC3DEvent {
    // An index without a matching context gives the event an empty context label.
    std::int32_t m_ContextIndex = 0;
    std::string m_Name;  ///< Not written.
    std::string m_Label, m_Description, m_Subject;
    bool m_GenericFlag = false;
    double m_Time = 0;  ///< In seconds.
    std::int32_t m_IconId = 0;
};

struct VC3DMovie {
    std::string m_Id;
    float m_Delay = 0;
};

struct VC3DAnalysisValue {
    std::string m_Units, m_Name, m_Context, m_Subject, m_Description;
    float m_Value = 0;
};
