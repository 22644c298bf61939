/*
 * Implements the edge-pair set by forwarding to the shared record-set base; copying out passes the
 * array, count and name to the destination's Set.
 */
#include "capture/formats/frames/EdgePairs.h"

void VEdgePairSet::CopyTo(IEdgePairSet& destination) const {
    destination.Set(GetArray(), Size(), m_Name);
}

void VEdgePairSet::Set(const VEdgePairData* records, std::uint32_t count, const IString& name) {
    Assign(records, count, name);
}

bool VEdgePairSet::GetEdgePair(std::uint32_t index, IEdgePair& pair) const {
    return CopyRecord(index, pair);
}

void VEdgePairSet::GetData(const VEdgePairData*& records, std::int32_t& count) const {
    PointAtAll(records, count);
}

void VEdgePairSet::GetData(VEdgePairData*& records, std::int32_t& count) {
    PointAtAll(records, count);
}

// The result tells whether the index has a record; check it before using the pointer.
bool VEdgePairSet::GetEdgePairPtr(std::uint32_t index, const VEdgePairData*& record) const {
    return PointAt(index, record);
}

bool VEdgePairSet::GetEdgePairPtr(std::uint32_t index, VEdgePairData*& record) {
    return PointAt(index, record);
}
