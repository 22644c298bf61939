/*
 * Holds the records that link centroids to tracks, one set for each camera of a frame. A record
 * and a set each come as an interface and a class that stores the data. Copying runs through the
 * interfaces: the source's CopyTo calls the destination's Set, so either side may be another
 * implementation. VFramePool reuses the sets between frames, calling Clear on those it drops and
 * ClearForNextFrame on those it keeps.
 */
#pragma once

#include "capture/formats/frames/Frame.h"
#include "capture/formats/frames/RecordSet.h"

/// Ties a centroid to the track that it continues.
struct VCentroidTrackData {
    // All 64 bits are set, so a record with id 0, as Resize makes them, does not count as having
    // no id.
    static constexpr std::uint64_t kNoId = ~std::uint64_t{0};

    std::uint64_t id;
    std::int32_t index;
    float value;

    // The value is compared as a float, so a record that holds NaN is unequal even to itself.
    bool operator==(const VCentroidTrackData&) const = default;
};

class ICentroidTrack : public IElement<VCentroidTrackData> {
public:
    using ICentroidTrackData = VCentroidTrackData;

    // Does the same as Set, but returns the element so that calls can be chained.
    ICentroidTrack& Assign(const ICentroidTrackData& record) {
        Set(record);
        return *this;
    }
};

class VCentroidTrack final : public ICentroidTrack {
public:
    VCentroidTrack() = default;
    // CopyFrom ends in Set on this object, which works inside the constructor because m_Data is
    // already initialized and the class is final.
    explicit VCentroidTrack(const ICentroidTrack& source) { CopyFrom(source); }

    void Set(const ICentroidTrackData& record) override { m_Data = record; }
    void CopyTo(IElement& destination) const override { destination.Set(m_Data); }
    const ICentroidTrackData* Data() const { return &m_Data; }

    std::uint64_t GetId() const { return m_Data.id; }
    std::int32_t GetIndex() const { return m_Data.index; }
    float GetValue() const { return m_Data.value; }
    void SetId(std::uint64_t id) { m_Data.id = id; }
    void SetIndex(std::int32_t index) { m_Data.index = index; }
    void SetValue(float value) { m_Data.value = value; }

private:
    ICentroidTrackData m_Data{ICentroidTrackData::kNoId, 0, 0};
};

class ICentroidTrackSet : public IRecordSet<ICentroidTrackSet> {
public:
    virtual void Set(const VCentroidTrackData* records, std::uint32_t count,
                     const IString& name) = 0;
    /// New records are all zero, their `id` too.
    virtual void Resize(std::uint32_t count) = 0;
    virtual bool GetTrack(std::uint32_t index, ICentroidTrack& track) const = 0;
    virtual bool SetTrack(std::uint32_t index, const ICentroidTrack& track) = 0;
    virtual void GetData(const VCentroidTrackData*& records, std::int32_t& count) const = 0;
    virtual void GetData(VCentroidTrackData*& records, std::int32_t& count) = 0;
};

class VCentroidTrackSet final : public VRecordSet<ICentroidTrackSet, VCentroidTrackData> {
public:
    VCentroidTrackSet() = default;
    explicit VCentroidTrackSet(const ICentroidTrackSet& source) { CopyFrom(source); }

    void CopyTo(ICentroidTrackSet& destination) const override;
    void Set(const VCentroidTrackData* records, std::uint32_t count, const IString& name) override;
    void Resize(std::uint32_t count) override { m_Records.resize(count); }
    bool GetTrack(std::uint32_t index, ICentroidTrack& track) const override;
    bool SetTrack(std::uint32_t index, const ICentroidTrack& track) override;
    void GetData(const VCentroidTrackData*& records, std::int32_t& count) const override;
    void GetData(VCentroidTrackData*& records, std::int32_t& count) override;

    // VFramePool calls this on sets beyond its new count, so a set that comes back into use has no
    // old name.
    void Clear() { Set(nullptr, 0, VStringStd()); }
    /// Keeps the name.
    void ClearForNextFrame() { Resize(0); }
};

/// Every frame of tracks can be filled in place.
using ICentroidTrackFrame = IFrameDirect<ICentroidTrackSet, ICentroidTrackSet>;
using VCentroidTrackFrame = VFramePool<ICentroidTrackSet, ICentroidTrackSet, VCentroidTrackSet>;
