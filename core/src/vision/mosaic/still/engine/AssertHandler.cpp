#include "core/src/vision/mosaic/still/engine/AssertHandler.h"

#include <iostream>

#include "core/src/base/text/Format.h"
#include "quarnel/base/Logger.h"

namespace quarnel::vision::sim {

AssertHandler& AssertHandler::getInstance(bool isWarning) {
    // Never destroyed, so that static objects can report at any time.
    static auto* const warnings = new AssertHandler(true);
    static auto* const failures = new AssertHandler(false);
    return isWarning ? *warnings : *failures;
}

void AssertHandler::install() {
    SetAssertWarningHandler(&getInstance(true));
    SetAssertFailureHandler(&getInstance(false));
}

void AssertHandler::setLevels(const LogLevels& levels) {
    getInstance(true)._level = levels.warning;
    getInstance(false)._level = levels.error;
}

void AssertHandler::handle(const char* message, const char* file, std::int32_t line) {
    const std::string text = formatText("%s:%d: Assert %s: %s\n", file, line,
                                        _isWarning ? "warning" : "failure", message);
    {
        const std::lock_guard lock(_mutex);
        std::cerr << text;
    }
    // A check may fail in the host's log writer. That report cannot go to the writer in turn, and
    // must not wait for another thread that does.
    thread_local bool isLogging = false;
    if (isLogging) return;
    isLogging = true;
    struct End {
        ~End() { isLogging = false; }
    } end;
    Logger::log("AssertHandler", "HandleAssert", text, _level);
}

}  // namespace quarnel::vision::sim
