#pragma once

#include "capture/formats/frames/Frame.h"
#include "capture/formats/frames/RecordSet.h"

/// A run of grey values; a view, valid while its owner is unchanged.
struct VGreyscaleBlobLine {
    std::uint16_t word0, word1;  ///< Where the first pixel lies.
    const std::uint8_t* pixels;  ///< Null for an empty line.
    std::uint16_t length;
};

/// The pixels of one marker; a view, valid while its owner is unchanged.
struct VGreyscaleBlobData {
    const VGreyscaleBlobLine* lines;  ///< Null when there are none.
    std::uint16_t lineCount;
    std::uint8_t flag;
};

class IGreyscaleBlob : public IElement<VGreyscaleBlobData> {
public:
    using IGreyscaleBlobLine = VGreyscaleBlobLine;
    using IGreyscaleBlobData = VGreyscaleBlobData;

    virtual std::uint8_t GetFlag() const = 0;
    virtual void SetFlag(std::uint8_t flag) = 0;
};

class IGreyscaleBlobDirect : public IGreyscaleBlob {
public:
    virtual const IGreyscaleBlobData* Data() const = 0;
};

/// Owns a copy of a blob's lines and pixels.
class VGreyscaleBlob final : public IGreyscaleBlobDirect {
public:
    VGreyscaleBlob() = default;
    VGreyscaleBlob(const VGreyscaleBlob& other) : IGreyscaleBlobDirect() { Set(other.m_Data); }
    explicit VGreyscaleBlob(const IGreyscaleBlob& source) { CopyFrom(source); }
    VGreyscaleBlob& operator=(const VGreyscaleBlob& other);

    void Set(const IGreyscaleBlobData& blob) override;
    void CopyTo(IElement& destination) const override { destination.Set(m_Data); }
    std::uint8_t GetFlag() const override { return m_Data.flag; }
    void SetFlag(std::uint8_t flag) override { m_Data.flag = flag; }
    const IGreyscaleBlobData* Data() const override { return &m_Data; }

    void Clear() { Set({}); }

private:
    IGreyscaleBlobData m_Data{};
    std::vector<IGreyscaleBlobLine> m_Lines;
    std::vector<std::uint8_t> m_Pixels;
};

class IGreyscaleBlobSet : public IRecordSet<IGreyscaleBlobSet> {
public:
    virtual void Set(const VGreyscaleBlobData* blobs, std::uint32_t count, std::uint8_t frameInfo,
                     const IString& name) = 0;
    virtual bool GetBlob(std::uint32_t index, IGreyscaleBlob& blob) const = 0;
    virtual std::uint8_t GetFrameInfo() const = 0;
    virtual void SetFrameInfo(std::uint8_t frameInfo) = 0;

    /// Appends a copy of a blob, which must not be one of this set's own.
    virtual void AddBlob(const VGreyscaleBlobData& blob) = 0;
    void AddBlob(const IGreyscaleBlobDirect& blob) { AddBlob(*blob.Data()); }
};

class IGreyscaleBlobSetDirect : public IGreyscaleBlobSet {
public:
    virtual void GetData(const VGreyscaleBlobData*& blobs, std::int32_t& count,
                         std::uint8_t& frameInfo) const = 0;
    virtual bool GetBlobPtr(std::uint32_t index, const VGreyscaleBlobData*& blob) const = 0;
};

/// Keeps all its lines in one vector and all its pixels in another.
class VGreyscaleBlobSet final : public VRecordSet<IGreyscaleBlobSetDirect, VGreyscaleBlobData> {
public:
    VGreyscaleBlobSet() = default;
    VGreyscaleBlobSet(const VGreyscaleBlobSet& other) : VRecordSet() { CopyFrom(other); }
    explicit VGreyscaleBlobSet(const IGreyscaleBlobSet& source) { CopyFrom(source); }
    VGreyscaleBlobSet& operator=(const VGreyscaleBlobSet& other);

    void CopyTo(IGreyscaleBlobSet& destination) const override;
    void Set(const VGreyscaleBlobData* blobs, std::uint32_t count, std::uint8_t frameInfo,
             const IString& name) override;
    bool GetBlob(std::uint32_t index, IGreyscaleBlob& blob) const override;
    std::uint8_t GetFrameInfo() const override { return m_FrameInfo; }
    void SetFrameInfo(std::uint8_t frameInfo) override { m_FrameInfo = frameInfo; }
    using IGreyscaleBlobSet::AddBlob;
    void AddBlob(const VGreyscaleBlobData& blob) override;
    void GetData(const VGreyscaleBlobData*& blobs, std::int32_t& count,
                 std::uint8_t& frameInfo) const override;
    bool GetBlobPtr(std::uint32_t index, const VGreyscaleBlobData*& blob) const override;

    const std::vector<VGreyscaleBlobLine>& Lines() const { return m_Lines; }
    const std::vector<std::uint8_t>& Pixels() const { return m_Pixels; }

    /// Both keep the name.
    void Clear();
    void ClearForNextFrame() { Clear(); }

private:
    std::vector<VGreyscaleBlobLine> m_Lines;
    std::vector<std::uint8_t> m_Pixels;
    std::uint8_t m_FrameInfo = 0;
};

using IGreyscaleBlobFrame = IFrame<IGreyscaleBlobSet>;
using IGreyscaleBlobFrameDirect = IFrameDirect<IGreyscaleBlobSet, IGreyscaleBlobSetDirect>;
using VGreyscaleBlobFrame =
    VFramePool<IGreyscaleBlobSet, IGreyscaleBlobSetDirect, VGreyscaleBlobSet>;
