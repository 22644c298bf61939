#include "capture/vesk/video/RecordIndex.h"

#include <algorithm>
#include <array>
#include <limits>

#include "capture/vesk/CaptureHeader.h"

using VeskCaptureHeader::ReadFrameHeaderAt;

namespace {

/// How far a header is looked for. Behind the last record of an unfinished recording there may be
/// gigabytes of zeros.
constexpr std::uint64_t kLongestDamage = 16 << 20;
constexpr std::uint64_t kSearchStep = 1 << 16;
/// Real video comes to its next group long before this many headers; a hostile file need not.
constexpr int kMostFalseStarts = 10'000;

constexpr std::array<std::uint8_t, 4> kFormatIdBytes{VVeskFrameHeader::kFormatId, 0, 0, 0};

void DropLastReference(std::vector<VVeskFrameHeader>& headers) {
    bool isDropped = false;
    while (!headers.empty() && !isDropped) {
        isDropped = headers.back().m_FrameType != EVeskFrameTypeB;
        headers.pop_back();
    }
}

}  // namespace

std::optional<VVeskFrameHeader> ReadCompleteRecordHeader(const VFileDescriptor& file,
                                                         std::uint64_t offset) {
    VVeskFrameHeader header;
    if (ReadFrameHeaderAt(file.Get(), offset, header) != 0) return std::nullopt;
    if (std::cmp_greater(offset + header.GetRecordSize(), file.GetSize())) return std::nullopt;
    return header;
}

VVeskRecordIndex::VVeskRecordIndex(const VFileDescriptor& file, std::uint64_t firstOffset)
    : m_File(file), m_IFrameNumber2FileOffset{{0, firstOffset}} {
    const auto first = ReadCompleteRecordHeader(file, firstOffset);
    if (first) m_FirstFrameNumber = first->m_FrameNumber;
}

std::optional<VVeskRecordIndex::VGroup> VVeskRecordIndex::FindGroupOf(std::uint32_t position) {
    VGroup group{KnownStartUpTo(position)};
    VVeskRecordPlace place = group.m_Start;
    while (const auto header = ReadHeader(place)) {
        if (header->m_FrameType == EVeskFrameTypeI) {
            m_IFrameNumber2FileOffset.emplace(place.m_Position, place.m_Offset);
            if (place.m_Position > position) {
                // It is shown after its B pictures, so without them its place is unknown.
                const bool isCutShort = place.m_Position > group.GetEnd();
                if (isCutShort && m_HasBPictures) DropLastReference(group.m_Headers);
                break;
            }
            group = {place};
        }
        m_HasBPictures |= header->m_FrameType == EVeskFrameTypeB;
        group.m_Headers.push_back(*header);
        place.StepOver(*header);
    }
    if (position >= group.GetEnd()) return std::nullopt;
    return group;
}

std::optional<VVeskRecordPlace> VVeskRecordIndex::FindGroupBefore(const VGroup& group) {
    if (group.m_Start.m_Position == 0) return std::nullopt;
    const auto previous = FindGroupOf(group.m_Start.m_Position - 1);
    return previous ? std::optional(previous->m_Start) : std::nullopt;
}

std::uint32_t VVeskRecordIndex::CountRecords() const {
    VVeskRecordPlace place = KnownStartUpTo(std::numeric_limits<std::uint32_t>::max());
    while (const auto header = ReadHeader(place, EAtNextRecord)) place.StepOver(*header);
    VVeskFrameHeader cutShort;
    return place.m_Position + (ReadFrameHeaderAt(m_File.Get(), place.m_Offset, cutShort) == 0);
}

VVeskRecordPlace VVeskRecordIndex::KnownStartUpTo(std::uint32_t position) const {
    const auto known = std::prev(m_IFrameNumber2FileOffset.upper_bound(position));
    return {known->first, known->second};
}

/// The header at `place`, which damage moves on.
std::optional<VVeskFrameHeader> VVeskRecordIndex::ReadHeader(VVeskRecordPlace& place,
                                                             EResumption resumption) const {
    const auto header = ReadCompleteRecordHeader(m_File, place.m_Offset);
    if (header || !PassDamage(place, resumption)) return header;
    return ReadCompleteRecordHeader(m_File, place.m_Offset);
}

bool VVeskRecordIndex::PassDamage(VVeskRecordPlace& place, EResumption resumption) const {
    std::vector<std::uint8_t> bytes(kSearchStep + kFormatIdBytes.size() - 1);
    int falseStarts = 0;
    for (std::uint64_t done = 0; done < kLongestDamage; done += kSearchStep) {
        const std::uint64_t begin = place.m_Offset + done;
        std::uint64_t size = 0;
        FileReadAt64(m_File.Get(), begin, bytes.data(), bytes.size(), &size);
        const auto end = bytes.begin() + size;
        for (auto found = bytes.begin();; ++found) {
            found = std::search(found, end, kFormatIdBytes.begin(), kFormatIdBytes.end());
            if (found == end) break;
            const std::uint64_t offset = begin + (found - bytes.begin());
            if (const auto position = PositionAfterDamage(place, offset, resumption)) {
                place = {*position, offset};
                return true;
            }
            if (++falseStarts > kMostFalseStarts) return false;
        }
        if (size < bytes.size()) return false;
    }
    return false;
}

/// Nothing unless a record at `offset` fits both what is behind and what is ahead.
std::optional<std::uint32_t> VVeskRecordIndex::PositionAfterDamage(const VVeskRecordPlace& damage,
                                                                   std::uint64_t offset,
                                                                   EResumption resumption) const {
    const auto header = ReadCompleteRecordHeader(m_File, offset);
    if (!header) return std::nullopt;
    if (resumption == EAtNextGroup && header->m_FrameType != EVeskFrameTypeI) return std::nullopt;
    const std::uint32_t position = header->m_FrameNumber - m_FirstFrameNumber;
    const std::uint64_t mostLost = (offset - damage.m_Offset) / sizeof(VVeskFrameHeader);
    if (position < damage.m_Position || position - damage.m_Position > mostLost) {
        return std::nullopt;
    }
    VVeskFrameHeader next;
    const std::uint64_t end = offset + header->GetRecordSize();
    const bool isLast = std::cmp_equal(end, m_File.GetSize());
    const bool isFollowed = ReadFrameHeaderAt(m_File.Get(), end, next) == 0 &&
                            next.m_FrameNumber == header->m_FrameNumber + 1;
    return isLast || isFollowed ? std::optional(position) : std::nullopt;
}
