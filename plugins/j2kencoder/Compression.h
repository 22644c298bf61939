#pragma once

#include "plugins/support/Bytes.h"
#include "quarnel/thirdparty/mainconcept/jpeg2000/Encoder.h"

namespace quarnel::thirdparty::mainconcept::jpeg2000 {

/// Has OpenJPEG encode a packed image with the encoder's settings. Empty when it fails.
plugins::Bytes compress(const Image& image, const Encoder& settings);

}  // namespace quarnel::thirdparty::mainconcept::jpeg2000
