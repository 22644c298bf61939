#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/LogSink.h"

namespace Zelm {

/// The base of processing components that log under their own name. For one thread at a time.
class QUARNEL_API LoggingClass {
public:
    virtual ~LoggingClass() = default;

    /// In UTF-8; also the name of the component's category.
    virtual std::string getName() const = 0;

    /// Attaches a borrowed sink, at level 4, or detaches it with null.
    virtual void enableLogging(ILogSink* sink);
    virtual ILogSink* getLogSink() const;
    /// Holds for all components of this name. Without a sink it does nothing.
    virtual void setLogLevel(std::uint32_t level);

    /// Without a sink, levels 1 and 2 go to `std::cerr` and the others are dropped. With one, a
    /// message of more than 65,535 bytes throws `std::overflow_error`.
    void log(std::uint32_t level, const std::string& message) const;
    /// Logs only the first message with this identifier, until it is forgotten.
    void logOnce(std::uint32_t identifier, std::uint32_t level, const std::string& message);
    void forgetLogOnce(std::uint32_t identifier);

private:
    ILogSink* _sink = nullptr;
    LogCategory* _category = nullptr;
    std::set<std::uint32_t> _loggedOnce;
};

}  // namespace Zelm
