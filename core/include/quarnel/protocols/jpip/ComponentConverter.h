#pragma once

#include <list>

#include "quarnel/Export.h"
#include "quarnel/base/Size.h"
#include "quarnel/image/Image.h"

namespace quarnel::protocols::jpip {

/// Turns decoded components into an image. Derive from it for a palette, another colour space or
/// all the bits of a deep image.
class QUARNEL_API ComponentConverter {
public:
    virtual ~ComponentConverter();

    /// Each plane has `size` samples, row by row. This one makes an `RGB24` image of the first
    /// three, or a grey one of the first when there are fewer. Deep samples lose their low bits,
    /// and those of fewer than 8 bits are scaled to the full range.
    virtual bool convert(Image& image, const Size& size, const std::list<int*>& components,
                         const std::list<bool>& isSigned,
                         const std::list<unsigned int>& precisions);
};

}  // namespace quarnel::protocols::jpip
