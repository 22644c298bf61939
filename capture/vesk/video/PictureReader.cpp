/*
 * Turns the coded records of a capture file into the intact pictures of one group at a time.
 * ReadGroup pulls from NextPicture, which feeds the decoder record by record until a picture comes
 * out; the record's position travels along as the timestamp and ties the picture back to its
 * record. Once a group is complete, its records are judged in order of position, and pictures that
 * lean on damage are dropped. The reader begins drained, so Restart must come before the first
 * ReadGroup.
 */
#include "capture/vesk/video/PictureReader.h"

#include <algorithm>
#include <array>
#include <set>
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

// The low five bits of the byte after a start code give the type. Both parameter sets must come
// before the first slice: 0x67, 0x68, 0x65 give 7, 8, 5 and pass, while a leading 0x65 or 0x41
// fails, as does data that runs out.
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
    m_Decoder.setMultipleThreadsEnabled(false);  // or it would overlook damage amid B pictures
    return true;
}

bool VVeskPictureReader::IsSelfContained(const VVeskRecordPlace& place) {
    const auto header = ReadCompleteRecordHeader(m_File.Get(), place.m_Offset);
    return header && ReadCodedData(*header) && IsIdrWithParameterSets(m_CodedData);
}

void VVeskPictureReader::Restart(const VVeskRecordPlace& start, std::uint32_t groupStart,
                                 bool lacksReferences) {
    // A new decoder would have to get its memory afresh, which costs more than decoding a group.
    if (m_HasMetDamage || m_HeldBack > 0 || !IsSelfContained(start)) {
        m_Decoder.reset();
        m_HeldBack = 0;
        m_HasMetDamage = false;
    }
    m_NextRecord = start;
    m_GroupStart = groupStart;
    m_Records.clear();
    m_IsLastDamaged = lacksReferences;
    m_IsOneBeforeDamaged = false;
    m_Early.reset();
    m_Drained = false;
}

auto VVeskPictureReader::ReadGroup(const VVeskRecordPlace& start, std::uint32_t end)
    -> std::optional<std::vector<VPicture>> {
    std::vector<VPicture> pictures;
    std::uint64_t bytes = 0;
    while (pictures.size() < end - m_GroupStart && bytes <= m_GroupByteLimit) {
        auto picture = m_Early ? std::exchange(m_Early, std::nullopt) : NextPicture(end);
        if (!picture || picture->m_Position >= end) {
            m_Early = std::move(picture);
            break;
        }
        if (picture->m_Position < m_GroupStart) {
            // Damaged references are worse than none.
            if (m_HasMetDamage) Restart(start, start.m_Position, /*lacksReferences=*/true);
            continue;
        }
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
    // The decoder is left in the middle of a group here, so marking it drained makes StandsAt
    // refuse and forces a restart.
    if (isTooLarge || m_NextRecord.m_Position < end) {
        m_Drained = true;
        return std::nullopt;
    }
    m_GroupStart = end;
    RemoveDamaged(pictures, end);
    return pictures;
}

auto VVeskPictureReader::NextPicture(std::uint32_t groupEnd) -> std::optional<VPicture> {
    const auto frame = m_Pool.Take();
    quarnel::Image& image = frame->m_Image;
    image.releaseReference();  // Its last holder may have turned it to other uses.
    image.setColorSpace(quarnel::Image::BGR24);
    while (true) {
        // Pictures that are ready are taken before more is fed. After the flush, calls go on
        // emptying the decoder and return nothing only once it has no more.
        if (m_Decoder.decode(image)) {
            std::uint64_t position = 0;
            if (!m_Decoder.getImageTimestamp(position)) continue;
            --m_HeldBack;
            const bool isIntact = !m_Decoder.frameHasErrors();
            m_HasMetDamage |= !isIntact;
            const auto record = m_Records.find(static_cast<std::uint32_t>(position));
            if (record != m_Records.end()) record->second.m_IsIntact = isIntact;
            return VPicture{static_cast<std::uint32_t>(position), frame};
        }
        if (m_Drained) return std::nullopt;
        if (HasFedEnough(groupEnd) || !FeedRecord()) {
            m_Decoder.flush();
            m_Drained = true;
        }
    }
}

/// Whether no further record can bring out a picture of the group.
bool VVeskPictureReader::HasFedEnough(std::uint32_t groupEnd) {
    const std::uint32_t next = m_NextRecord.m_Position;
    // A self-contained record at the group's end owes nothing to this group, so a flush is enough.
    // Otherwise feeding goes on into the next group: with groupEnd 30, records 30 to 93 may be
    // fed, and the answer turns true at 94.
    return next == groupEnd ? IsSelfContained(m_NextRecord) : next >= groupEnd + kLongestReadAhead;
}

bool VVeskPictureReader::FeedRecord() {
    const auto header = ReadCompleteRecordHeader(m_File.Get(), m_NextRecord.m_Offset);
    if (!header) return false;

    // The recorder's B-frames are references to nothing.
    if (header->m_FrameType != EVeskFrameTypeB || m_NextRecord.m_Position >= m_GroupStart) {
        // Entered before the payload is read and with m_IsIntact false, so a record whose payload
        // fails, or whose picture never comes out, is judged damaged.
        m_Records[m_NextRecord.m_Position].m_FrameType = header->m_FrameType;
        if (ReadCodedData(*header)) {
            m_Decoder.setImageTimestamp(m_NextRecord.m_Position);
            m_Decoder.read(m_CodedData.data(), m_CodedData.size());
            ++m_HeldBack;
        }
    }
    m_NextRecord.StepOver(*header);
    return true;
}

void VVeskPictureReader::RemoveDamaged(std::vector<VPicture>& pictures, std::uint32_t end) {
    std::set<std::uint32_t> damaged;
    // Takes all records before `end` by position, references from an earlier group included, since
    // JudgeNext carries its flags from one record to the next. Later records stay for the next
    // group.
    while (!m_Records.empty() && m_Records.begin()->first < end) {
        const auto record = m_Records.extract(m_Records.begin());
        if (!JudgeNext(record.mapped())) damaged.insert(record.key());
    }
    std::erase_if(pictures,
                  [&](const VPicture& picture) { return damaged.contains(picture.m_Position); });
}

/// Whether the record's picture is free from damage, its own and that of what it refers to.
bool VVeskPictureReader::JudgeNext(const VRecord& record) {
    if (record.m_FrameType == EVeskFrameTypeB) {
        return record.m_IsIntact && !m_IsLastDamaged && !m_IsOneBeforeDamaged;
    }
    const bool leansOnDamage = m_IsLastDamaged && record.m_FrameType != EVeskFrameTypeI;
    m_IsOneBeforeDamaged = std::exchange(m_IsLastDamaged, !record.m_IsIntact || leansOnDamage);
    return !m_IsLastDamaged;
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
        // Zero means a chunk to append; of the other results, only kEndOfData means that
        // m_CodedData is whole and may be decoded.
        if (const int result = video.GetNextChunk(begin, end)) return result == kEndOfData;
        m_CodedData.insert(m_CodedData.end(), begin, end);
        video.Release(end);
    }
}
