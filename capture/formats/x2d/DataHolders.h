#pragma once

#include "capture/formats/x2d/Datums.h"

/// Moves the records of one type between a file and a camera's set. Sets are borrowed. Without a
/// target, records are decoded and dropped; without a source, none are written.
class IDataHolder {
public:
    virtual ~IDataHolder() = default;
    virtual const VDataFormatInfo& GetFormatInfo() const = 0;
    /// The records that `WriteAll` will write.
    virtual std::uint32_t GetCount() const = 0;
    virtual void Prepare() {}
    /// Appends one record to the target and gives the number of its fields decoded.
    virtual std::uint32_t ReadDatum(X2D::VFile& file, const VDataFields& fields) = 0;
    virtual void WriteAll(ofstream64& out) = 0;
    virtual void ClearTarget() = 0;
};

template <class Datum>
class VDataHolderBasic : public IDataHolder {
public:
    /// The parameters are those of the datum's `Describe`.
    template <class... Parameters>
    explicit VDataHolderBasic(Parameters... parameters)
        : m_Format(Datum::Describe(parameters...)) {}

    const VDataFormatInfo& GetFormatInfo() const override { return m_Format; }

protected:
    VDataFormatInfo m_Format;
    Datum m_Datum;
};

template <class Datum, class Set>
class VDataHolderOfSet : public VDataHolderBasic<Datum> {
public:
    using VDataHolderBasic<Datum>::VDataHolderBasic;

    void SetTarget(Set* target) { m_Target = target; }
    void SetSource(Set* source) { m_Source = source; }
    std::uint32_t GetCount() const override { return m_Source ? m_Source->Size() : 0; }

protected:
    Set* m_Target = nullptr;
    Set* m_Source = nullptr;
    typename Datum::Record m_Scratch{};
};

/// Decodes straight into the target's storage, which `Accessor` knows how to reach.
template <class Datum, class Accessor>
class VDataHolderNoCopying final : public VDataHolderOfSet<Datum, typename Accessor::Set> {
public:
    using VDataHolderOfSet<Datum, typename Accessor::Set>::VDataHolderOfSet;

    std::uint32_t ReadDatum(X2D::VFile& file, const VDataFields& fields) override {
        this->m_Datum.m_Target = this->m_Target ? Append(*this->m_Target) : &this->m_Scratch;
        return this->m_Datum.Read(file, fields);
    }

    void WriteAll(ofstream64& out) override {
        for (std::uint32_t index = 0; index < this->GetCount(); ++index) {
            this->m_Datum.m_Source = Accessor::At(*this->m_Source, index);
            this->m_Datum.Write(out, this->m_Format.GetFields());
        }
    }

    void ClearTarget() override {
        if (this->m_Target) this->m_Target->Resize(0);
    }

private:
    static typename Datum::Record* Append(typename Accessor::Set& set) {
        const std::uint32_t index = set.Size();
        set.Resize(index + 1);
        return Accessor::At(set, index);
    }
};

/// Holds one record, which stays until the next is read.
template <class Datum>
class VDataHolderSingle final : public VDataHolderBasic<Datum> {
public:
    Datum& GetDatum() { return this->m_Datum; }

    std::uint32_t GetCount() const override { return 1; }
    std::uint32_t ReadDatum(X2D::VFile& file, const VDataFields& fields) override {
        return GetDatum().Read(file, fields);
    }
    void WriteAll(ofstream64& out) override { GetDatum().Write(out, this->m_Format.GetFields()); }
    void ClearTarget() override {}
};

class VGreyscaleBlobDataHolder final
    : public VDataHolderOfSet<VGreyscaleBlobDatum, IGreyscaleBlobSet> {
public:
    std::uint32_t ReadDatum(X2D::VFile& file, const VDataFields& fields) override;
    void WriteAll(ofstream64& out) override;
    void ClearTarget() override;
};

struct VX2DCentroidAccessor {
    using Set = ICentroidSetDirect;
    static VCentroidData* At(Set& set, std::uint32_t index);
};

struct VX2DCentroidTrackAccessor {
    using Set = ICentroidTrackSet;
    static VCentroidTrackData* At(Set& set, std::uint32_t index);
};

struct VX2DEdgePairAccessor {
    using Set = IEdgePairSetDirect;
    static VEdgePairData* At(Set& set, std::uint32_t index);
};

using VCentroidDataHolder = VDataHolderNoCopying<VCentroidDatum, VX2DCentroidAccessor>;
using VCentroidTrackDataHolder =
    VDataHolderNoCopying<VCentroidTrackDatum, VX2DCentroidTrackAccessor>;
using VEdgeDataHolder = VDataHolderNoCopying<VEdgeDatum, VX2DEdgePairAccessor>;
using VCameraFrameInfoDataHolder = VDataHolderSingle<VCameraFrameInfoDatum>;
using VFrameInfoDataHolder = VDataHolderSingle<VFrameInfoDatum>;
