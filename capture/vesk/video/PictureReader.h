#pragma once

#include <map>
#include <optional>
#include <vector>

#include "capture/utils/RecyclingPool.h"
#include "capture/vesk/video/GopCacheQuarnel.h"
#include "capture/vesk/video/RecordIndex.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"

/// Decodes the records of a capture file in order, a group at a time.
///
/// The decoder may hold pictures back to reorder them. Before an open group, which needs the
/// reference pictures, a group's last ones are drawn out by feeding the next group's first records;
/// otherwise by flushing.
class VVeskPictureReader {
public:
    using VDecodedFrame = VVeskGopCacheQuarnel::VDecodedFrame;

    struct VPicture {
        std::uint32_t m_Position;  ///< Of the record that coded it.
        std::shared_ptr<VDecodedFrame> m_Frame;
    };

    VVeskPictureReader(VFileDescriptor file, std::uint64_t groupByteLimit)
        : m_File(std::move(file)), m_GroupByteLimit(groupByteLimit), m_Pool(kPoolCapacity) {}

    bool Initialize();

    /// Whether the record needs nothing from those before it, not even parameter sets.
    bool IsSelfContained(const VVeskRecordPlace& place);

    /// Whether the group that begins at `position` can be read without a restart.
    bool StandsAt(std::uint32_t position) const {
        return !m_Drained && !m_HasMetDamage && m_GroupStart == position;
    }

    /// Starts afresh at `start`. Records before `groupStart` serve only as references. With
    /// `lacksReferences`, others from before `start` are needed but cannot be had.
    void Restart(const VVeskRecordPlace& start, std::uint32_t groupStart, bool lacksReferences);

    /// The pictures of the group's records, from `start` up to `end`, in display order, without
    /// those that are damaged or refer to damage. Nothing when a record's header cannot be read, or
    /// the pictures exceed the limit.
    std::optional<std::vector<VPicture>> ReadGroup(const VVeskRecordPlace& start,
                                                   std::uint32_t end);

private:
    /// Enough for a group of two seconds.
    static constexpr std::size_t kPoolCapacity = 64;

    struct VRecord {
        std::uint32_t m_FrameType = 0;
        bool m_IsIntact = false;  ///< Its picture has come out, without errors.
    };

    std::optional<VPicture> NextPicture(std::uint32_t groupEnd);
    bool HasFedEnough(std::uint32_t groupEnd);
    bool FeedRecord();
    bool ReadCodedData(const VVeskFrameHeader& header);
    void RemoveDamaged(std::vector<VPicture>& pictures, std::uint32_t end);
    bool JudgeNext(const VRecord& record);

    const VFileDescriptor m_File;
    const std::uint64_t m_GroupByteLimit;
    quarnel::thirdparty::mainconcept::h264::VideoDecoder m_Decoder;
    VRecyclingPool<VDecodedFrame> m_Pool;
    std::vector<std::uint8_t> m_CodedData;

    VVeskRecordPlace m_NextRecord;
    std::uint32_t m_GroupStart = 0;
    std::uint32_t m_HeldBack = 0;  ///< Records whose pictures have not come out.
    /// The decoder has, since it was reset. In simply coded video (CAVLC), that can spoil what
    /// follows, however intact it is.
    bool m_HasMetDamage = false;
    std::map<std::uint32_t, VRecord> m_Records;  ///< Those fed and not judged yet, by position.
    /// The last two references that were judged; a B picture is shown between them.
    bool m_IsLastDamaged = false;
    bool m_IsOneBeforeDamaged = false;
    std::optional<VPicture> m_Early;  ///< Came out before its group was asked for.
    bool m_Drained = true;            ///< The decoder takes no more input until a restart.
};
