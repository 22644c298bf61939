#pragma once

#include "quarnel/Export.h"
#include "quarnel/strell/client/Control.h"
#include "quarnel/strell/tools/MPEG2TSCommandEnum.h"

namespace quarnel::strell::tools {

/// Switches the `MPEG2TSTranscoderMediaProcessor` that delivers a conduit's archive.
class QUARNEL_API MPEG2TSTranscoderControl : public Control {
public:
    /// Each waits for the answer. False unless the source is a server archive.
    bool enableTranscoding() { return send(ENABLE_TRANSCODING); }
    bool disableTranscoding() { return send(DISABLE_TRANSCODING); }

protected:
    void replyReceived(Command&) override {}

private:
    bool send(MPEG2TSCommandEnum id);
};

}  // namespace quarnel::strell::tools
