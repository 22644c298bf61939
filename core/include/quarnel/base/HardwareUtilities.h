#pragma once

#include "quarnel/Export.h"

namespace quarnel {

class QUARNEL_API HardwareUtilities {
public:
    /// The logical processors on which this process may run; at least 1.
    static unsigned int getNumberOfProcessors();
};

}  // namespace quarnel
