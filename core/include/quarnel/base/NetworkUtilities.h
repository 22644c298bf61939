#pragma once

#include <list>
#include <string>

#include "quarnel/Export.h"

namespace quarnel {

class QUARNEL_API NetworkUtilities {
public:
    /// Replaces `addresses` by one text such as "00:1a:2b:3c:4d:5e" for each adapter but loopback.
    static bool getMACAddresses(std::list<std::string>& addresses);
};

}  // namespace quarnel
