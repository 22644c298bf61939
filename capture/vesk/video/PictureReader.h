#pragma once

#include <optional>
#include <vector>

#include "capture/vesk/video/FramePool.h"
#include "capture/vesk/video/RecordIndex.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"

/// Decodes the records of a borrowed file in order, a group at a time.
///
/// The decoder holds pictures back, to reorder them and to work on several at once. So a group's
/// last pictures are drawn out by feeding the next group's first records, not by flushing: that
/// keeps its threads busy, and keeps the reference pictures that an open group needs.
class VVeskPictureReader {
public:
    struct VPicture {
        std::uint32_t m_Position;  ///< Of the record that coded it.
        std::shared_ptr<VVeskFramePool::VDecodedFrame> m_Frame;
    };

    VVeskPictureReader(const VFileDescriptor& file, std::uint64_t groupByteLimit)
        : m_File(file), m_GroupByteLimit(groupByteLimit) {}

    bool Initialize();

    /// Whether the record needs nothing from those before it, not even parameter sets.
    bool IsSelfContained(const VVeskRecordPlace& place);

    /// Whether the next group to be read is the one that begins at `position`.
    bool StandsAt(std::uint32_t position) const { return !m_Drained && m_GroupStart == position; }

    /// Starts afresh at `start`. Records before `groupStart` serve only as references. B pictures
    /// that need others from before `start` are left out if `lacksReferences`.
    void Restart(const VVeskRecordPlace& start, std::uint32_t groupStart, bool lacksReferences);

    /// The pictures of the records before `end`, in display order; a damaged record may lack its
    /// picture. Nothing when one of the records cannot be read, or the pictures exceed the limit.
    std::optional<std::vector<VPicture>> ReadGroup(std::uint32_t end);

private:
    std::optional<VPicture> NextPicture(std::uint32_t groupEnd);
    bool FeedRecord();
    bool IsExpendable(const VVeskFrameHeader& header) const;
    bool ReadCodedData(const VVeskFrameHeader& header);

    const VFileDescriptor& m_File;
    const std::uint64_t m_GroupByteLimit;
    quarnel::thirdparty::mainconcept::h264::VideoDecoder m_Decoder;
    VVeskFramePool m_Pool;
    std::vector<std::uint8_t> m_CodedData;

    VVeskRecordPlace m_NextRecord;
    std::uint32_t m_GroupStart = 0;
    bool m_LacksReferences = false;   ///< For the B pictures shown before the group's I picture.
    std::optional<VPicture> m_Early;  ///< Came out before its group was asked for.
    bool m_Drained = true;            ///< The decoder takes no more input until a restart.
};
