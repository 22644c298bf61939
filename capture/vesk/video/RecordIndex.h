#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "capture/utils/File64.h"
#include "capture/vesk/RecordSearch.h"

/// Finds the groups of pictures in a borrowed file by walking from header to header, and remembers
/// where they begin. The first record begins a group whatever its type.
///
/// Where damage hides a header, the walk goes on at the next group, as nothing before that can be
/// decoded. Positions count the lost records, too: the frame numbers tell them.
class VVeskRecordIndex {
public:
    struct VGroup {
        VVeskRecordPlace m_Start;
        std::vector<VVeskFrameHeader> m_Headers;

        std::uint32_t GetEnd() const { return m_Start.m_Position + m_Headers.size(); }
    };

    /// `header` may have been repaired.
    VVeskRecordIndex(const VFileDescriptor& file, const VVeskCaptureFileHeader& header);

    /// Nothing for a position past the last complete record.
    std::optional<VGroup> FindGroupOf(std::uint32_t position);

    /// The start of the group that leads up to one that was found; nothing for the first, and where
    /// records in between are lost.
    std::optional<VVeskRecordPlace> FindGroupBefore(const VGroup& group);

    /// The position at which the next group after that of `position` begins, if there is one.
    std::optional<std::uint32_t> FindNextGroup(std::uint32_t position);

    /// Includes lost records before an intact one, and a last one whose payload is cut short.
    std::uint32_t CountRecords() const;

private:
    VVeskRecordPlace KnownStartUpTo(std::uint32_t position) const;
    bool HasBPictures(VVeskRecordPlace next);
    std::optional<VVeskFrameHeader> ReadHeader(VVeskRecordPlace& place,
                                               EVeskResumption resumption = EAtNextGroup) const;

    const VFileDescriptor& m_File;
    std::uint32_t m_FirstFrameNumber = 0;
    bool m_HasBPictures = false;  ///< In what has been walked.
    std::map<std::uint32_t, std::uint64_t> m_IFrameNumber2FileOffset;
};
