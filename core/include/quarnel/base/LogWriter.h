#pragma once

#include <string>

#include "quarnel/Export.h"

namespace quarnel {

/// A host's sink for the messages of `Logger`. Called by whichever threads log, also at once.
class QUARNEL_API LogWriter {
public:
    virtual ~LogWriter();

    virtual void write(const std::string& className, const std::string& methodName,
                       const std::string& message, unsigned int level) = 0;
    virtual void write(const std::string& message, unsigned int level) = 0;
};

}  // namespace quarnel
