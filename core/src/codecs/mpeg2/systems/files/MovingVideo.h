#pragma once

#include <optional>
#include <vector>

#include "core/src/codecs/mpeg2/systems/files/ByteSource.h"
#include "quarnel/codecs/mpeg2/systems/TransportDemultiplexer.h"

namespace quarnel::codecs {

/// A video that a program map lists.
struct ListedVideo {
    unsigned short pid;
    unsigned char type;  ///< ISO/IEC 13818-1 table 2-34.

    bool operator==(const ListedVideo&) const = default;
};
/// One program after another.
using VideoList = std::vector<ListedVideo>;

VideoList listVideos(const mpeg2::ProgramMapTable& program);
/// Those of all programs; nothing while a map is missing, unless `acceptsPart`.
std::optional<VideoList> listVideos(const mpeg2::TransportDemultiplexer& tables,
                                    bool acceptsPart = false);
/// Which video of `now` goes on with that of `before`: the one on the same PID or else in the same
/// place of the list. Where there is none at all, the null PID.
ListedVideo findSuccessor(unsigned short pid, const VideoList& before, const VideoList& now);

/// Follows the video of a transport stream that goes on on another PID, as where recordings of
/// different multiplexers were joined. The program maps tell where it does.
class MovingVideo {
public:
    /// Part of a file, up to the next one.
    struct Stretch {
        std::uint64_t begin;
        unsigned short pid;  ///< Of the video there; the null PID where there is none.
    };

    /// The source with all of that video, and nothing else, on `pid`. Looks anew when the source
    /// has grown by more than a little.
    std::shared_ptr<ByteSource> follow(std::shared_ptr<ByteSource> source, unsigned short pid);

private:
    std::vector<Stretch> _stretches;  ///< Empty for a video that stays.
    std::uint64_t _knownSize = 0;
};

}  // namespace quarnel::codecs
