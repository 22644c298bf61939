#pragma once

#include <vector>

#include "core/src/codecs/mpeg2/systems/files/ByteSource.h"

namespace quarnel::codecs {

/// Follows the video of a transport stream that goes on on another PID, as where recordings of
/// different multiplexers were joined.
class MovingVideo {
public:
    /// The source with all of that video on `pid`. Looks anew when the source has grown.
    std::shared_ptr<ByteSource> follow(std::shared_ptr<ByteSource> source, unsigned short pid);

private:
    void findOthers(const std::shared_ptr<ByteSource>& source, unsigned short pid);

    std::vector<unsigned short> _others;  ///< The PIDs on which it goes on.
    std::uint64_t _knownSize = 0;
};

}  // namespace quarnel::codecs
