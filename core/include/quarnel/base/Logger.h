#pragma once

#include <iosfwd>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/LogWriter.h"

namespace quarnel {

/// The process-wide log of the SDK; silent until the host sets a stream or a writer. A message
/// passes when its level is at most the verbosity level. Safe to use from any thread.
class QUARNEL_API Logger {
public:
    /// 0 at first.
    static unsigned int getVerbosityLevel();
    static void setVerbosityLevel(unsigned int level);
    /// The level of messages that carry none; 0 at first.
    static unsigned int getDefaultVerbosityLevel();
    static void setDefaultVerbosityLevel(unsigned int level);

    /// Borrowed, or null. It gets whole lines of the form "<local time>: <message>".
    static std::ostream* getStream();
    static void setStream(std::ostream* stream);
    /// Borrowed, or null. It gets the messages in place of the stream.
    static LogWriter* getWriter();
    static void setWriter(LogWriter* writer);

    static void log(const std::string& message);
    static void log(const std::string& message, unsigned int level);
    /// On a stream the message reads "className::methodName() - message".
    static void log(const std::string& className, const std::string& methodName,
                    const std::string& message);
    static void log(const std::string& className, const std::string& methodName,
                    const std::string& message, unsigned int level);
};

}  // namespace quarnel
