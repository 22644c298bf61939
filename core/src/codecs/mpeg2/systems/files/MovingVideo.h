#pragma once

#include <vector>

#include "core/src/codecs/mpeg2/systems/files/ByteSource.h"

namespace quarnel::codecs {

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
