/*
 * Implements the centroid set: whole-array calls carry the camera value along with the records,
 * while single-record calls leave it alone.
 */
#include "capture/formats/frames/Centroids.h"

void VCentroidSet::CopyTo(ICentroidSet& destination) const {
    destination.Set(GetArray(), Size(), m_CameraValue, m_Name);
}

void VCentroidSet::Set(const VCentroidData* records, std::uint32_t count, double cameraValue,
                       const IString& name) {
    Assign(records, count, name);
    m_CameraValue = cameraValue;
}

bool VCentroidSet::GetCentroid(std::uint32_t index, ICentroid& centroid) const {
    return CopyRecord(index, centroid);
}

void VCentroidSet::SetCentroid(std::uint32_t index, const ICentroid& centroid) {
    // The temporary copies the record out of the interface, which has no accessor for it.
    if (index < Size()) m_Records[index] = *VCentroid(centroid).Data();
}

void VCentroidSet::GetData(const VCentroidData*& records, std::int32_t& count,
                           double& cameraValue) const {
    PointAtAll(records, count);
    cameraValue = m_CameraValue;
}

void VCentroidSet::GetData(VCentroidData*& records, std::int32_t& count, double& cameraValue) {
    PointAtAll(records, count);
    cameraValue = m_CameraValue;
}

bool VCentroidSet::GetCentroidPtr(std::uint32_t index, VCentroidData*& record) {
    // Cleared first, so that the promised null holds whatever PointAt does with the pointer for a
    // bad index.
    record = nullptr;
    return PointAt(index, record);
}
