#pragma once

#include "quarnel/Export.h"
#include "quarnel/strell/client/Control.h"

namespace quarnel::strell::tools {

/// Asks the server about the transport stream that a conduit plays or watches.
class QUARNEL_API MPEG2TSControl : public Control {
public:
    /// Finds the video packet of the archive that is nearest in time to `pts`, in 90 kHz ticks.
    /// Waits for the answer. False unless the source is a server archive or a shared stream.
    bool getPTSOffset(unsigned long long& offset, unsigned long long& foundPTS,
                      unsigned long long pts);

protected:
    void replyReceived(Command&) override {}
};

}  // namespace quarnel::strell::tools
