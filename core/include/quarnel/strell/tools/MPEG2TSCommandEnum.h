#pragma once

namespace quarnel::strell::tools {

/// The external commands of the transport stream service.
enum MPEG2TSCommandEnum : unsigned int {
    GET_PTS_OFFSET = 0,  ///< Carries a PTS; the reply, a byte offset and the PTS found there.
    ENABLE_TRANSCODING = 1,
    DISABLE_TRANSCODING = 2
};

}  // namespace quarnel::strell::tools
