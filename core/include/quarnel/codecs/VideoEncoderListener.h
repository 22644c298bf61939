#pragma once

#include "quarnel/Export.h"

namespace quarnel::codecs {

/// Hears from a `VideoEncoder` when output is ready.
class QUARNEL_API VideoEncoderListener {
public:
    virtual ~VideoEncoderListener();

    /// Called once for each encoded picture, possibly on a thread of the encoder. It may call the
    /// encoder's `write`.
    virtual void frameEncoded() = 0;
};

}  // namespace quarnel::codecs
