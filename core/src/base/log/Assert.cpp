#include "quarnel/base/Assert.h"

#include <algorithm>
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

VAssertHandlerToDialog::VAssertHandlerToDialog(const char* description, bool fatal)
    : _description(description ? description : ""), _fatal(fatal) {}

void VAssertHandlerToDialog::handle(const char* message, const char* file, std::int32_t line) {
    const std::lock_guard lock(_mutex);
    VAssertRecord& record = _records[{line, reinterpret_cast<std::uintptr_t>(file)}];
    ++record.tripCount;
    if (record.ignored) return;

    std::string text = std::string("Pandrel Assert!\rFile: ") + file +
                       "\rLine: " + std::to_string(line) + "\nExpression: " + message + "\n\n";
    if (!_description.empty()) text += _description + '\n';
    if (!_fatal) text += "Assert has tripped " + std::to_string(record.tripCount) + " time(s)\n";

    const EAction action = present(_fatal ? "Pandrel Assert - Fatal" : "Pandrel Assert", text);
    record.ignored = action == IgnoreForThisRun;
    if (action == JumpToCode && _fatal) {
        throw Pandrel::Debug::VAssertException(file, line, _description);
    }
}

VAssertHandlerToDialog::EAction VAssertHandlerToDialog::present(const std::string& caption,
                                                                const std::string& text) {
    std::string report = caption + '\n' + text;
    std::ranges::replace(report, '\r', '\n');  // A terminal would write the lines over each other.
    std::cerr << report;
    return _fatal ? JumpToCode : Continue;
}

VAssertHandlerToWarnDialog::VAssertHandlerToWarnDialog()
    : VAssertHandlerToDialog(
          "This assertion failure indicates that the application has entered an inconsistent "
          "state.",
          false) {}

VAssertHandlerToFailDialog::VAssertHandlerToFailDialog()
    : VAssertHandlerToDialog(
          "This assertion failure indicates that an unrecoverable error has occurred.", true) {}
