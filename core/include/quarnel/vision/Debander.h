#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// Removes horizontal bands: in each row and colour channel, the mean of the 128 pixels around a
/// pixel is replaced by the mean of the whole region. For one thread at a time.
class QUARNEL_API Debander {
public:
    bool initialize();
    bool isInitialized() const { return _initialized; }

    /// Debands `region` and copies the rest. The region lies inside the input and is at least 128
    /// pixels wide; an empty one stands for the whole frame. A YUV input gives `BGR24`. The output
    /// may be the input.
    bool deband(Image& output, const Image& input, const Rectangle& region);

private:
    bool _initialized = false;
    Image _converted;
};

}  // namespace quarnel::vision
