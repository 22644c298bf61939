#include "capture/vesk/video/PictureReader.h"

#include <algorithm>
#include <array>
#include <span>
#include <utility>

#include "capture/vesk/streams/ByteStream.h"
#include "capture/vesk/streams/TransportStream.h"
#include "libs/diagnostics/Log.h"

namespace {

using namespace VideoDecoding;

/// A whole number of packets, so that none needs copying.
constexpr std::uint64_t kChunkSize = 256 * VMpeg2TransportStream::kPacketSize;
/// A header's end offset falls short of the end of the frame's data by this much.
constexpr std::uint64_t kEndOffsetShortfall = 4;
/// More records than any decoder holds back: a picture that is not out by then will never come.
constexpr std::uint64_t kLongestReadAhead = 64;

/// ITU-T H.264, table 7-1.
enum ENalType { ENalSlice = 1, ENalIdrSlice = 5, ENalSequenceSet = 7, ENalPictureSet = 8 };

bool IsIdrWithParameterSets(std::span<const std::uint8_t> data) {
    constexpr std::array<std::uint8_t, 3> kStartCode{0, 0, 1};
    bool hasSequenceSet = false;
    bool hasPictureSet = false;
    while (true) {
        data = {std::ranges::search(data, kStartCode).end(), data.end()};
        if (data.empty()) return false;
        switch (data.front() & 0x1F) {
            case ENalSequenceSet: hasSequenceSet = true; break;
            case ENalPictureSet: hasPictureSet = true; break;
            case ENalIdrSlice: return hasSequenceSet && hasPictureSet;
            case ENalSlice: return false;
        }
    }
}

}  // namespace

bool VVeskPictureReader::Initialize() {
    if (!m_Decoder.initialize()) return false;
    m_Decoder.setFrameReorderingEnabled(true);
    return true;
}

bool VVeskPictureReader::IsSelfContained(const VVeskRecordPlace& place) {
    const auto header = ReadCompleteRecordHeader(m_File.Get(), place.m_Offset);
    return header && ReadCodedData(*header) && IsIdrWithParameterSets(m_CodedData);
}

void VVeskPictureReader::Restart(const VVeskRecordPlace& start, std::uint32_t groupStart,
                                 bool lacksReferences) {
    m_Decoder.reset();
    m_NextRecord = start;
    m_GroupStart = groupStart;
    m_LacksReferences = lacksReferences;
    m_Early.reset();
    m_Drained = false;
}

auto VVeskPictureReader::ReadGroup(std::uint32_t end) -> std::optional<std::vector<VPicture>> {
    std::vector<VPicture> pictures;
    std::uint64_t bytes = 0;
    while (pictures.size() < end - m_GroupStart && bytes <= m_GroupByteLimit) {
        auto picture = m_Early ? std::exchange(m_Early, std::nullopt) : NextPicture(end);
        if (!picture || picture->m_Position >= end) {
            m_Early = std::move(picture);
            break;
        }
        if (picture->m_Position < m_GroupStart) continue;
        const quarnel::Image& image = picture->m_Frame->m_Image;
        bytes += std::uint64_t{image.getStride()} * image.getHeight();
        pictures.push_back(std::move(*picture));
    }
    const bool isTooLarge = bytes > m_GroupByteLimit;
    if (isTooLarge) {
        VANTRACE_ERROR("System.VeskGopCacheQuarnel",
                       "The group of pictures at frame %d needs more than %d bytes.", m_GroupStart,
                       m_GroupByteLimit);
    }
    if (isTooLarge || m_NextRecord.m_Position < end) {
        m_Drained = true;
        return std::nullopt;
    }
    m_GroupStart = end;
    return pictures;
}

auto VVeskPictureReader::NextPicture(std::uint32_t groupEnd) -> std::optional<VPicture> {
    const auto frame = m_Pool.Take();
    while (true) {
        if (m_Decoder.decode(frame->m_Image)) {
            std::uint64_t position = 0;
            if (!m_Decoder.getImageTimestamp(position)) continue;
            return VPicture{static_cast<std::uint32_t>(position), frame};
        }
        if (m_Drained) return std::nullopt;
        if (m_NextRecord.m_Position >= groupEnd + kLongestReadAhead || !FeedRecord()) {
            m_Decoder.flush();
            m_Drained = true;
        }
    }
}

bool VVeskPictureReader::FeedRecord() {
    const auto header = ReadCompleteRecordHeader(m_File.Get(), m_NextRecord.m_Offset);
    if (!header) return false;

    // The recorder's B-frames are references to nothing.
    const bool isReference = header->m_FrameType != EVeskFrameTypeB;
    if (isReference && m_NextRecord.m_Position > m_GroupStart) m_LacksReferences = false;
    const bool isNeeded =
        isReference || (m_NextRecord.m_Position >= m_GroupStart && !m_LacksReferences);
    if (isNeeded && ReadCodedData(*header)) {
        m_Decoder.setImageTimestamp(m_NextRecord.m_Position);
        m_Decoder.read(m_CodedData.data(), m_CodedData.size());
    } else if (isNeeded) {
        if (!IsExpendable(*header)) return false;
        m_LacksReferences = true;
    }
    m_NextRecord.StepOver(*header);
    return true;
}

/// Whether damage to the next record may pass: it is but a reference, or the last before a gap.
bool VVeskPictureReader::IsExpendable(const VVeskFrameHeader& header) const {
    if (m_NextRecord.m_Position < m_GroupStart) return true;
    return !ReadCompleteRecordHeader(m_File.Get(), m_NextRecord.m_Offset + header.GetRecordSize());
}

// Expects the file at the record's payload.
bool VVeskPictureReader::ReadCodedData(const VVeskFrameHeader& header) {
    VByteStream payload(m_File.Get(), kChunkSize, header.m_DataSize);
    VVeskMpeg2TransportStreamClipped video(&payload, header.m_H264Pid,
                                           header.m_BeginSubPacketOffset,
                                           header.m_EndSubPacketOffset + kEndOffsetShortfall);
    m_CodedData.clear();
    TBytePointer begin = nullptr;
    TBytePointer end = nullptr;
    while (true) {
        if (const int result = video.GetNextChunk(begin, end)) return result == kEndOfData;
        m_CodedData.insert(m_CodedData.end(), begin, end);
        video.Release(end);
    }
}
