#pragma once

#include "quarnel/Export.h"

namespace quarnel::strell {

/// Tells an application about the media of a client conduit, on one of the client's threads.
class QUARNEL_API MediaListener {
public:
    virtual ~MediaListener() = default;

    /// The media handler has produced the item with this index, such as an image.
    virtual void mediaUpdated(unsigned int index) = 0;
    virtual void endOfMedia() {}
};

}  // namespace quarnel::strell
