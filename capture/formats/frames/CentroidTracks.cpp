/*
 * Implements the track set on top of its record-set base: bulk calls pass the array and count,
 * with the name when storing or copying, and single-record calls go by index.
 */
#include "capture/formats/frames/CentroidTracks.h"

void VCentroidTrackSet::CopyTo(ICentroidTrackSet& destination) const {
    destination.Set(GetArray(), Size(), m_Name);
}

void VCentroidTrackSet::Set(const VCentroidTrackData* records, std::uint32_t count,
                            const IString& name) {
    Assign(records, count, name);
}

bool VCentroidTrackSet::GetTrack(std::uint32_t index, ICentroidTrack& track) const {
    return CopyRecord(index, track);
}

bool VCentroidTrackSet::SetTrack(std::uint32_t index, const ICentroidTrack& track) {
    // The interface gives out its record only by copying, so a temporary VCentroidTrack receives
    // it and lives until the assignment is done.
    if (index < Size()) m_Records[index] = *VCentroidTrack(track).Data();
    return index < Size();
}

void VCentroidTrackSet::GetData(const VCentroidTrackData*& records, std::int32_t& count) const {
    PointAtAll(records, count);
}

void VCentroidTrackSet::GetData(VCentroidTrackData*& records, std::int32_t& count) {
    PointAtAll(records, count);
}
