#pragma once

#include "quarnel/Export.h"

namespace quarnel {

/// A steady tick counter, which changes of the system's time do not affect.
class QUARNEL_API Clock {
public:
    /// Milliseconds since the library was loaded. Wraps after 49 days: compare by subtracting.
    static unsigned int getTicks();
    static unsigned int getTicksPerSecond() { return 1000; }
};

}  // namespace quarnel
