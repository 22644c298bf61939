#pragma once

#include <string>

#include "quarnel/Export.h"

namespace quarnel {

/// The version of the SDK's interface.
class QUARNEL_API System {
public:
    /// "major.minor.revision"
    static std::string getVersion();
    static unsigned int getMajorNumber();
    static unsigned int getMinorNumber();
    static unsigned int getRevisionNumber();
    static unsigned int getBuildNumber();
};

/// The full path of the running program; empty when the system does not tell.
QUARNEL_API std::string getExecutablePath();
/// `getExecutablePath` up to its last separator, or "." when it has none.
QUARNEL_API std::string getExecutableDirectory();

}  // namespace quarnel
