#include "capture/vesk/RecordSearch.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "capture/utils/File64.h"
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

/// Whether the next frame's header, or the file's end, comes where the header at `offset` says.
bool IsFollowed(int fd, std::uint64_t offset, const VVeskFrameHeader& header) {
    const std::uint64_t end = offset + header.GetRecordSize();
    VVeskFrameHeader next;
    return std::cmp_equal(end, FileGetSize64(fd)) ||
           (ReadFrameHeaderAt(fd, end, next) == 0 &&
            next.m_FrameNumber == header.m_FrameNumber + 1);
}

/// Nothing unless a record at `offset` fits both what is behind and what is ahead.
std::optional<std::uint32_t> PositionAfterDamage(int fd, std::uint32_t firstFrameNumber,
                                                 const VVeskRecordPlace& damage,
                                                 std::uint64_t offset, EVeskResumption resumption) {
    const auto header = ReadCompleteRecordHeader(fd, offset);
    if (!header) return std::nullopt;
    if (resumption == EAtNextGroup && header->m_FrameType != EVeskFrameTypeI) return std::nullopt;
    const std::uint32_t position = header->m_FrameNumber - firstFrameNumber;
    const std::uint64_t mostLost = (offset - damage.m_Offset) / sizeof(VVeskFrameHeader);
    if (position < damage.m_Position || position - damage.m_Position > mostLost) {
        return std::nullopt;
    }
    return IsFollowed(fd, offset, *header) ? std::optional(position) : std::nullopt;
}

}  // namespace

std::optional<VVeskFrameHeader> ReadCompleteRecordHeader(int fd, std::uint64_t offset) {
    VVeskFrameHeader header;
    if (ReadFrameHeaderAt(fd, offset, header) != 0) return std::nullopt;
    if (std::cmp_greater(offset + header.GetRecordSize(), FileGetSize64(fd))) return std::nullopt;
    return header;
}

bool PassDamage(int fd, std::uint32_t firstFrameNumber, VVeskRecordPlace& place,
                EVeskResumption resumption) {
    std::vector<std::uint8_t> bytes(kSearchStep + kFormatIdBytes.size() - 1);
    int falseStarts = 0;
    for (std::uint64_t done = 0; done < kLongestDamage; done += kSearchStep) {
        const std::uint64_t begin = place.m_Offset + done;
        std::uint64_t size = 0;
        FileReadAt64(fd, begin, bytes.data(), bytes.size(), &size);
        const auto end = bytes.begin() + size;
        for (auto found = bytes.begin();; ++found) {
            found = std::search(found, end, kFormatIdBytes.begin(), kFormatIdBytes.end());
            if (found == end) break;
            const std::uint64_t offset = begin + (found - bytes.begin());
            if (const auto position =
                    PositionAfterDamage(fd, firstFrameNumber, place, offset, resumption)) {
                place = {*position, offset};
                return true;
            }
            if (++falseStarts > kMostFalseStarts) return false;
        }
        if (size < bytes.size()) return false;
    }
    return false;
}

std::optional<VVeskFrameHeader> ReadFirstFrameHeader(int fd, const VVeskCaptureFileHeader& header) {
    VVeskRecordPlace place{0, header.m_FirstFrameFileOffset};
    const auto first = ReadCompleteRecordHeader(fd, place.m_Offset);
    // Damage may begin within the header.
    const bool isIntact = first && IsFollowed(fd, place.m_Offset, *first);
    if (isIntact || !PassDamage(fd, header.m_FirstFrameNumber, place)) return first;
    return ReadCompleteRecordHeader(fd, place.m_Offset);
}
