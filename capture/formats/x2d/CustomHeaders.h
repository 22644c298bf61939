#pragma once

#include "capture/formats/timecode/Timecode.h"
#include "capture/formats/x2d/CameraInfo.h"
#include "capture/formats/x2d/X2DStream.h"

/// The content of one kind of block between the file's header and its frames.
class ICustomHeader {
public:
    virtual ~ICustomHeader() = default;
    virtual std::uint16_t GetType() const = 0;
    virtual void Read(X2D::VFile& file) = 0;
    virtual void Write(ofstream64& out) const = 0;
    virtual void Reset() = 0;
};

class VCameraInfoHeader final : public ICustomHeader {
public:
    std::uint16_t GetType() const override { return 0; }
    void Read(X2D::VFile& file) override;
    void Write(ofstream64& out) const override;
    /// The cameras outlast a reset.
    void Reset() override {}

    const VCameraInfoList& GetCameraInfo() const { return m_Info; }
    void GetCameraInfo(VCameraInfoList& info) const { info = m_Info; }
    void SetCameraInfo(const VCameraInfoList& info) { m_Info = info; }

private:
    VCameraInfoList m_Info;
};

class VStartTimecodeHeader final : public ICustomHeader {
public:
    VStartTimecodeHeader() { Reset(); }

    std::uint16_t GetType() const override { return 1; }
    void Read(X2D::VFile& file) override;
    void Write(ofstream64& out) const override;
    void Reset() override { SetStartTimecode({}); }

    /// False unless the header holds a valid timecode.
    bool GetStartTimecode(VTimecode& timecode) const;
    void SetStartTimecode(const VTimecode& timecode);

private:
    std::string m_Timecode;
};
