#pragma once

#include "quarnel/Export.h"

namespace quarnel::strell {

/// A consumer of media bytes.
class QUARNEL_API MediaDestination {
public:
    enum StatusEnum {
        SUCCESS = 0,  ///< Possibly with fewer bytes than were offered: offer the rest again.
        NOT_OPEN = 1,
        FAILURE = 2
    };

    virtual ~MediaDestination() = default;

    virtual bool isOpen() const { return false; }
    virtual bool open() { return false; }
    virtual void close() {}
    virtual bool flush() { return true; }

    /// `reverse` sends the last part of the block first, where the medium has parts.
    virtual StatusEnum write(const unsigned char* data, unsigned int length, unsigned int& written,
                             bool reverse) = 0;
};

}  // namespace quarnel::strell
