#pragma once

#include "capture/formats/frames/CentroidTracks.h"
#include "capture/formats/frames/Centroids.h"
#include "capture/formats/frames/EdgePairs.h"
#include "capture/formats/frames/GreyscaleBlobs.h"
#include "capture/formats/x2d/DataFormat.h"

/// Decodes and encodes one record of a frame. Each kind's `Describe` gives the format that its
/// `Write` follows; `Read` takes the fields in any order and skips those that it does not know.
class IDatum {
public:
    virtual ~IDatum() = default;
    /// The number of fields decoded.
    virtual std::uint32_t Read(X2D::VFile& file, const VDataFields& fields) = 0;
    virtual void Write(ofstream64& out, const VDataFields& fields) const = 0;
};

/// A datum whose record lies elsewhere and is borrowed for one call.
template <class T>
class TDatum : public IDatum {
public:
    using Record = T;

    const T* m_Source = nullptr;
    T* m_Target = nullptr;
};

class VCentroidDatum final : public TDatum<VCentroidData> {
public:
    /// Fixed point, with x below `rangeX` and y below `rangeY`.
    static VDataFormatInfo Describe(std::uint32_t rangeX, std::uint32_t rangeY);
    std::uint32_t Read(X2D::VFile& file, const VDataFields& fields) override;
    void Write(ofstream64& out, const VDataFields& fields) const override;
};

class VCentroidTrackDatum final : public TDatum<VCentroidTrackData> {
public:
    static VDataFormatInfo Describe();
    std::uint32_t Read(X2D::VFile& file, const VDataFields& fields) override;
    void Write(ofstream64& out, const VDataFields& fields) const override;
};

class VEdgeDatum final : public TDatum<VEdgePairData> {
public:
    static VDataFormatInfo Describe();
    std::uint32_t Read(X2D::VFile& file, const VDataFields& fields) override;
    void Write(ofstream64& out, const VDataFields& fields) const override;
};

class VGreyscaleBlobDatum final : public TDatum<VGreyscaleBlob> {
public:
    static VDataFormatInfo Describe();
    std::uint32_t Read(X2D::VFile& file, const VDataFields& fields) override;
    void Write(ofstream64& out, const VDataFields& fields) const override;

private:
    void ReadLines(X2D::VFile& file);

    // Kept between records for their capacity.
    std::vector<VGreyscaleBlobLine> m_Lines;
    std::vector<std::uint8_t> m_Pixels;
};

class VCameraFrameInfoDatum final : public IDatum {
public:
    static VDataFormatInfo Describe();
    std::uint32_t Read(X2D::VFile& file, const VDataFields& fields) override;
    void Write(ofstream64& out, const VDataFields&) const override { X2D::Write(out, m_Value); }

    std::uint8_t m_Value = 0;
};

/// The record that may end a frame. It has no fields.
class VFrameInfoDatum final : public IDatum {
public:
    static constexpr std::uint16_t kType = 0xFDDF;

    static VDataFormatInfo Describe() { return {kType, {}}; }
    std::uint32_t Read(X2D::VFile&, const VDataFields&) override { return 0; }
    void Write(ofstream64&, const VDataFields&) const override {}
};
