#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <utility>

#include "quarnel/Export.h"

/// Receives the reports of failed checks. It may log, or throw.
class QUARNEL_API IAssertHandler {
public:
    virtual void handle(const char* message, const char* file, std::int32_t line) = 0;
    virtual ~IAssertHandler() = default;
};

/// Passes a failed check to the installed handler or, without one, writes a line to `std::cerr`.
/// The handlers installed at load both write there too; the one for failures then throws
/// `Pandrel::Debug::VAssertException`.
QUARNEL_API void ReportAssertWarning(const char* message, const char* file, std::int32_t line);
QUARNEL_API void ReportAssertFailure(const char* message, const char* file, std::int32_t line);

/// Installs a borrowed handler, or none, for the whole process, and returns the one before it.
QUARNEL_API IAssertHandler* SetAssertWarningHandler(IAssertHandler* handler);
QUARNEL_API IAssertHandler* SetAssertFailureHandler(IAssertHandler* handler);

namespace Pandrel::Debug {

/// A failed check after which the work cannot go on.
class QUARNEL_API VAssertException : public std::logic_error {
public:
    VAssertException(std::string file, std::int32_t line, const std::string& description)
        : std::logic_error(description), _file(std::move(file)), _line(line) {}

    const std::string& getFile() const { return _file; }
    std::int32_t getLine() const { return _line; }

private:
    std::string _file;
    std::int32_t _line;
};

}  // namespace Pandrel::Debug
