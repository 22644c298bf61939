#include "quarnel/base/Assert.h"

#include <atomic>
#include <iostream>

#include "libs/checks/Check.h"
#include "quarnel/base/AssertHandlerToDialog.h"

namespace {

using Hook = std::atomic<IAssertHandler*>;

/// Made on first use and never destroyed, so that static objects can report at any time.
template <class DefaultHandler>
Hook& hook() {
    static IAssertHandler* const defaultHandler = new DefaultHandler;
    static Hook installed = defaultHandler;
    return installed;
}

void report(const Hook& hook, const char* kind, const char* message, const char* file,
            std::int32_t line) {
    if (IAssertHandler* const handler = hook) return handler->handle(message, file, line);
    std::cerr << file + (':' + std::to_string(line)) + kind + message + '\n';
}

// The SDK's own copy of the numeric and imaging libraries reports here from the start.
[[gnu::constructor(101)]] void receiveLibraryChecks() {
    quarnel::checks::setFailureHandler(&ReportAssertFailure);
}

}  // namespace

void ReportAssertWarning(const char* message, const char* file, std::int32_t line) {
    report(hook<VAssertHandlerToWarnDialog>(), ": Assert warning: ", message, file, line);
}

void ReportAssertFailure(const char* message, const char* file, std::int32_t line) {
    if (quarnel::checks::ScopedFailureHandler::take(message, file, line)) return;
    report(hook<VAssertHandlerToFailDialog>(), ": Assert failure: ", message, file, line);
}

IAssertHandler* SetAssertWarningHandler(IAssertHandler* handler) {
    return hook<VAssertHandlerToWarnDialog>().exchange(handler);
}

IAssertHandler* SetAssertFailureHandler(IAssertHandler* handler) {
    return hook<VAssertHandlerToFailDialog>().exchange(handler);
}
