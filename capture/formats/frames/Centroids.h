/*
 * Stores the centroids that one camera found in a frame, with a single camera value for the whole
 * set. The interfaces have two levels: the plain ones pass records by copying, and the direct ones
 * add pointers to the stored data, so that a reader can fill a set in place. A copy goes from the
 * source's CopyTo to the destination's Set, which takes records, camera value and name together.
 * VCentroidFrame pools the sets, copying through the plain interface and giving access through the
 * direct one.
 */
#pragma once

#include "capture/formats/frames/Frame.h"
#include "capture/formats/frames/RecordSet.h"

/// A marker as a camera found it.
struct VCentroidData {
    double x, y, radius;
    double fraction;  ///< In [0, 1).

    // Compares the doubles exactly, so a rounding difference makes two records unequal, and NaN is
    // unequal to itself.
    bool operator==(const VCentroidData&) const = default;
};

class ICentroid : public IElement<VCentroidData> {
public:
    using ICentroidData = VCentroidData;
};

class ICentroidDirect : public ICentroid {
public:
    virtual ICentroidData* Data() = 0;
};

class VCentroid final : public ICentroidDirect {
public:
    VCentroid() = default;
    explicit VCentroid(const ICentroid& source) { CopyFrom(source); }

    void Set(const ICentroidData& record) override { m_Data = record; }
    // The destination's own Set stores the record, so the two elements need not be of the same
    // class.
    void CopyTo(IElement& destination) const override { destination.Set(m_Data); }
    // Writing through this pointer changes the element itself, and the pointer lasts as long as
    // the element.
    ICentroidData* Data() override { return &m_Data; }
    const ICentroidData* Data() const { return &m_Data; }

    double GetX() const { return m_Data.x; }
    double GetY() const { return m_Data.y; }
    double GetRadius() const { return m_Data.radius; }
    double GetFraction() const { return m_Data.fraction; }
    void SetX(double x) { m_Data.x = x; }
    void SetY(double y) { m_Data.y = y; }
    void SetRadius(double radius) { m_Data.radius = radius; }
    // Stores the value unchecked; the caller keeps it in [0, 1).
    void SetFraction(double fraction) { m_Data.fraction = fraction; }

private:
    ICentroidData m_Data{};
};

class ICentroidSet : public IRecordSet<ICentroidSet> {
public:
    virtual void Set(const VCentroidData* records, std::uint32_t count, double cameraValue,
                     const IString& name) = 0;
    virtual void Resize(std::uint32_t count) = 0;
    virtual bool GetCentroid(std::uint32_t index, ICentroid& centroid) const = 0;
    /// Ignores an index without a record.
    virtual void SetCentroid(std::uint32_t index, const ICentroid& centroid) = 0;
    virtual double GetCameraValue() const = 0;
    virtual void SetCameraValue(double value) = 0;
};

class ICentroidSetDirect : public ICentroidSet {
public:
    virtual void GetData(const VCentroidData*& records, std::int32_t& count,
                         double& cameraValue) const = 0;
    // Fetch the pointer again after Resize or Set, since either can move the records.
    virtual void GetData(VCentroidData*& records, std::int32_t& count, double& cameraValue) = 0;
    /// False, and a null pointer, for an index without a record.
    virtual bool GetCentroidPtr(std::uint32_t index, VCentroidData*& record) = 0;
};

class VCentroidSet final : public VRecordSet<ICentroidSetDirect, VCentroidData> {
public:
    VCentroidSet() = default;
    explicit VCentroidSet(const ICentroidSet& source) { CopyFrom(source); }

    void CopyTo(ICentroidSet& destination) const override;
    void Set(const VCentroidData* records, std::uint32_t count, double cameraValue,
             const IString& name) override;
    void Resize(std::uint32_t count) override { m_Records.resize(count); }
    bool GetCentroid(std::uint32_t index, ICentroid& centroid) const override;
    void SetCentroid(std::uint32_t index, const ICentroid& centroid) override;
    double GetCameraValue() const override { return m_CameraValue; }
    void SetCameraValue(double value) override { m_CameraValue = value; }
    void GetData(const VCentroidData*& records, std::int32_t& count,
                 double& cameraValue) const override;
    void GetData(VCentroidData*& records, std::int32_t& count, double& cameraValue) override;
    bool GetCentroidPtr(std::uint32_t index, VCentroidData*& record) override;

    // Resets the camera value to 0 as well, so a pooled set that comes back into use carries
    // nothing over.
    void Clear() { Set(nullptr, 0, 0, VStringStd()); }
    /// Keeps the name and the camera value.
    void ClearForNextFrame() { Resize(0); }

private:
    double m_CameraValue = 0;
};

using ICentroidFrame = IFrame<ICentroidSet>;
using ICentroidFrameDirect = IFrameDirect<ICentroidSet, ICentroidSetDirect>;
using VCentroidFrame = VFramePool<ICentroidSet, ICentroidSetDirect, VCentroidSet>;
