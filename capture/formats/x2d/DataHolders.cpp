/*
 * Blob records pass through one scratch record between set and file, while centroids, tracks and
 * edges are reached by pointer and so are decoded and written in place.
 */
#include "capture/formats/x2d/DataHolders.h"

std::uint32_t VGreyscaleBlobDataHolder::ReadDatum(X2D::VFile& file, const VDataFields& fields) {
    m_Datum.m_Target = &m_Scratch;
    const std::uint32_t decoded = m_Datum.Read(file, fields);
    // `m_Scratch` is refilled by the next read, so the blob is handed over at once.
    if (m_Target) m_Target->AddBlob(m_Scratch);
    return decoded;
}

void VGreyscaleBlobDataHolder::WriteAll(ofstream64& out) {
    m_Datum.m_Source = &m_Scratch;
    for (std::uint32_t index = 0; index < GetCount(); ++index) {
        m_Source->GetBlob(index, m_Scratch);
        m_Datum.Write(out, m_Format.GetFields());
    }
}

void VGreyscaleBlobDataHolder::ClearTarget() {
    // Copies an empty set over the target.
    if (m_Target) VGreyscaleBlobSet().CopyTo(*m_Target);
}

VCentroidData* VX2DCentroidAccessor::At(Set& set, std::uint32_t index) {
    VCentroidData* record = nullptr;
    set.GetCentroidPtr(index, record);
    return record;
}

VCentroidTrackData* VX2DCentroidTrackAccessor::At(Set& set, std::uint32_t index) {
    VCentroidTrackData* records = nullptr;
    std::int32_t count = 0;
    set.GetData(records, count);
    // The set gives its whole array, so `index` must be below `count`.
    return records + index;
}

VEdgePairData* VX2DEdgePairAccessor::At(Set& set, std::uint32_t index) {
    VEdgePairData* record = nullptr;
    set.GetEdgePairPtr(index, record);
    return record;
}
