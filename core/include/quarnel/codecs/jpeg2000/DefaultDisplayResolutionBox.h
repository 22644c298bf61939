#pragma once

#include "quarnel/codecs/jpeg2000/GridResolutionBox.h"

namespace quarnel::codecs::jpeg2000 {

/// "resd": the resolution at which the image should be shown.
class QUARNEL_API DefaultDisplayResolutionBox : public GridResolutionBox {
protected:
    bool update() override { return beginUpdate("resd") && readResolutions(); }
};

}  // namespace quarnel::codecs::jpeg2000
