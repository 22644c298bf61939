#include "capture/vesk/video/RecordIndex.h"

#include <limits>

#include "capture/vesk/CaptureHeader.h"

using VeskCaptureHeader::ReadFrameHeaderAt;

std::optional<VVeskFrameHeader> ReadCompleteRecordHeader(const VFileDescriptor& file,
                                                         std::uint64_t offset) {
    VVeskFrameHeader header;
    if (ReadFrameHeaderAt(file.Get(), offset, header) != 0) return std::nullopt;
    if (std::cmp_greater(offset + header.GetRecordSize(), file.GetSize())) return std::nullopt;
    return header;
}

std::optional<VVeskRecordIndex::VGroup> VVeskRecordIndex::FindGroupOf(std::uint32_t position) {
    VGroup group{KnownStartUpTo(position)};
    VVeskRecordPlace place = group.m_Start;
    while (const auto header = ReadCompleteRecordHeader(m_File, place.m_Offset)) {
        if (header->m_FrameType == EVeskFrameTypeI) {
            m_IFrameNumber2FileOffset.emplace(place.m_Position, place.m_Offset);
            if (place.m_Position > position) break;
            group = {place};
        }
        group.m_Headers.push_back(*header);
        place.StepOver(*header);
    }
    if (position >= group.GetEnd()) return std::nullopt;
    return group;
}

std::optional<VVeskRecordPlace> VVeskRecordIndex::FindGroupBefore(const VGroup& group) const {
    if (group.m_Start.m_Position == 0) return std::nullopt;
    return KnownStartUpTo(group.m_Start.m_Position - 1);
}

std::uint32_t VVeskRecordIndex::CountRecords() const {
    VVeskRecordPlace place = KnownStartUpTo(std::numeric_limits<std::uint32_t>::max());
    VVeskFrameHeader header;
    while (ReadFrameHeaderAt(m_File.Get(), place.m_Offset, header) == 0) place.StepOver(header);
    return place.m_Position;
}

VVeskRecordPlace VVeskRecordIndex::KnownStartUpTo(std::uint32_t position) const {
    const auto known = std::prev(m_IFrameNumber2FileOffset.upper_bound(position));
    return {known->first, known->second};
}
