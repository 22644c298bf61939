/*
 * Walks the capture file from header to header to gather the headers of one group of pictures, and
 * notes the offset of each I-frame it meets so that later walks can start close by. KnownStartUpTo
 * picks the start, ReadHeader steps past damage, and FindGroupOf does the walk on which the
 * searches for the group before and after rely. CountRecords starts at the last known group and
 * notes nothing.
 */
#include "capture/vesk/video/RecordIndex.h"

#include <limits>
#include <utility>

#include "capture/vesk/CaptureHeader.h"

using VeskCaptureHeader::ReadFrameHeaderAt;

namespace {

// I B B P B B becomes I B B; a lone reference leaves nothing.
void DropLastReference(std::vector<VVeskFrameHeader>& headers) {
    bool isDropped = false;
    while (!headers.empty() && !isDropped) {
        isDropped = headers.back().m_FrameType != EVeskFrameTypeB;
        headers.pop_back();
    }
}

}  // namespace

VVeskRecordIndex::VVeskRecordIndex(const VFileDescriptor& file,
                                   const VVeskCaptureFileHeader& header)
    : m_File(file),
      m_FirstFrameNumber(header.m_FirstFrameNumber),
      m_IFrameNumber2FileOffset{{0, header.m_FirstFrameFileOffset}} {
    const auto first = ReadCompleteRecordHeader(file.Get(), header.m_FirstFrameFileOffset);
    if (first && m_FirstFrameNumber == 0) m_FirstFrameNumber = first->m_FrameNumber;
}

std::optional<VVeskRecordIndex::VGroup> VVeskRecordIndex::FindGroupOf(std::uint32_t position) {
    VGroup group{KnownStartUpTo(position)};
    VVeskRecordPlace place = group.m_Start;
    auto header = ReadHeader(place);
    for (; header; header = ReadHeader(place)) {
        if (header->m_FrameType == EVeskFrameTypeI) {
            // Noted before the check below, so that FindNextGroup can look up the start that ends
            // this walk.
            m_IFrameNumber2FileOffset.emplace(place.m_Position, place.m_Offset);
            if (place.m_Position > position) break;
            group = {place};
        }
        m_HasBPictures |= header->m_FrameType == EVeskFrameTypeB;
        group.m_Headers.push_back(*header);
        place.StepOver(*header);
    }
    // The last reference is shown after its B pictures, so without them its place is unknown.
    const bool isCutShort = header ? place.m_Position > group.GetEnd()
                                   : std::cmp_less(place.m_Offset, m_File.GetSize());
    // If a header was found, a gap in the positions shows the loss: a group at 10 with 12 headers
    // ends at 22, so a next start at 25 means three lost records. If none was found, bytes left in
    // the file show it.
    if (isCutShort && HasBPictures(place)) DropLastReference(group.m_Headers);
    if (position >= group.GetEnd()) return std::nullopt;
    return group;
}

/// Damage may come before the first of them, so this looks into the group at `next`, too.
bool VVeskRecordIndex::HasBPictures(VVeskRecordPlace next) {
    for (bool isStart = true; !m_HasBPictures; isStart = false) {
        const auto header = ReadCompleteRecordHeader(m_File.Get(), next.m_Offset);
        // The record at `next` may itself be an I-frame; only a later one ends the look.
        if (!header || (header->m_FrameType == EVeskFrameTypeI && !isStart)) break;
        m_HasBPictures = header->m_FrameType == EVeskFrameTypeB;
        next.StepOver(*header);
    }
    return m_HasBPictures;
}

std::optional<VVeskRecordPlace> VVeskRecordIndex::FindGroupBefore(const VGroup& group) {
    if (group.m_Start.m_Position == 0) return std::nullopt;
    const auto previous = FindGroupOf(group.m_Start.m_Position - 1);
    return previous ? std::optional(previous->m_Start) : std::nullopt;
}

std::optional<std::uint32_t> VVeskRecordIndex::FindNextGroup(std::uint32_t position) {
    FindGroupOf(position);  // This walk ends at the next group.
    const auto next = m_IFrameNumber2FileOffset.upper_bound(position);
    return next != m_IFrameNumber2FileOffset.end() ? std::optional(next->first) : std::nullopt;
}

std::uint32_t VVeskRecordIndex::CountRecords() const {
    // After damage this resumes at the next record instead of the next group, so intact records in
    // between count by their own positions.
    VVeskRecordPlace place = KnownStartUpTo(std::numeric_limits<std::uint32_t>::max());
    while (const auto header = ReadHeader(place, EAtNextRecord)) place.StepOver(*header);
    VVeskFrameHeader cutShort;
    return place.m_Position + (ReadFrameHeaderAt(m_File.Get(), place.m_Offset, cutShort) == 0);
}

// The entry at 0 from the constructor guarantees that std::prev has an element to return. With
// starts at 0, 30 and 60, position 45 gives 30, and so does 30 itself.
VVeskRecordPlace VVeskRecordIndex::KnownStartUpTo(std::uint32_t position) const {
    const auto known = std::prev(m_IFrameNumber2FileOffset.upper_bound(position));
    return {known->first, known->second};
}

/// The header at `place`, which damage moves on.
std::optional<VVeskFrameHeader> VVeskRecordIndex::ReadHeader(VVeskRecordPlace& place,
                                                             EVeskResumption resumption) const {
    const auto header = ReadCompleteRecordHeader(m_File.Get(), place.m_Offset);
    if (header || !PassDamage(m_File.Get(), m_FirstFrameNumber, place, resumption)) return header;
    return ReadCompleteRecordHeader(m_File.Get(), place.m_Offset);
}
