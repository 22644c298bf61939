/*
 * Stores edge pairs, records of three words, in one set for each camera of a frame. The plain set
 * interface copies records, the direct one adds pointers for access in place, and VEdgePairSet
 * implements both. VEdgePairFrame pools such sets, so that their storage is reused from frame to
 * frame.
 */
#pragma once

#include "capture/formats/frames/Frame.h"
#include "capture/formats/frames/RecordSet.h"

/// Three words in the order in which an X2D file has them.
struct VEdgePairData {
    std::uint16_t word0, word1, word2;

    // Equal only when all three words match in order; the same words in other places make a
    // different pair.
    bool operator==(const VEdgePairData&) const = default;
};

class IEdgePair : public IElement<VEdgePairData> {
public:
    using IEdgePairData = VEdgePairData;
};

class IEdgePairSet : public IRecordSet<IEdgePairSet> {
public:
    virtual void Set(const VEdgePairData* records, std::uint32_t count, const IString& name) = 0;
    virtual void Resize(std::uint32_t count) = 0;
    // This interface only reads single records; changing one takes the direct interface or a new
    // Set of the whole array.
    virtual bool GetEdgePair(std::uint32_t index, IEdgePair& pair) const = 0;
};

class IEdgePairSetDirect : public IEdgePairSet {
public:
    virtual void GetData(const VEdgePairData*& records, std::int32_t& count) const = 0;
    virtual void GetData(VEdgePairData*& records, std::int32_t& count) = 0;
    virtual bool GetEdgePairPtr(std::uint32_t index, const VEdgePairData*& record) const = 0;
    virtual bool GetEdgePairPtr(std::uint32_t index, VEdgePairData*& record) = 0;
};

class VEdgePairSet final : public VRecordSet<IEdgePairSetDirect, VEdgePairData> {
public:
    VEdgePairSet() = default;
    explicit VEdgePairSet(const IEdgePairSet& source) { CopyFrom(source); }

    void CopyTo(IEdgePairSet& destination) const override;
    void Set(const VEdgePairData* records, std::uint32_t count, const IString& name) override;
    void Resize(std::uint32_t count) override { m_Records.resize(count); }
    bool GetEdgePair(std::uint32_t index, IEdgePair& pair) const override;
    void GetData(const VEdgePairData*& records, std::int32_t& count) const override;
    void GetData(VEdgePairData*& records, std::int32_t& count) override;
    bool GetEdgePairPtr(std::uint32_t index, const VEdgePairData*& record) const override;
    bool GetEdgePairPtr(std::uint32_t index, VEdgePairData*& record) override;

    void Clear() { Set(nullptr, 0, VStringStd()); }
    // Drops the name along with the records, so a name has to be set again for the next frame.
    void ClearForNextFrame() { Clear(); }
};

using IEdgePairFrame = IFrame<IEdgePairSet>;
using IEdgePairFrameDirect = IFrameDirect<IEdgePairSet, IEdgePairSetDirect>;
using VEdgePairFrame = VFramePool<IEdgePairSet, IEdgePairSetDirect, VEdgePairSet>;
