#pragma once

#include "quarnel/codecs/jpeg2000/GridResolutionBox.h"

namespace quarnel::codecs::jpeg2000 {

/// "resc": the resolution at which the image was captured.
class QUARNEL_API CaptureResolutionBox : public GridResolutionBox {
protected:
    bool update() override { return beginUpdate("resc") && readResolutions(); }
};

}  // namespace quarnel::codecs::jpeg2000
