/*
 * Reports assertions on standard error and counts them by source location. `handle` builds the
 * text, `present` shows it and chooses the action, and a fatal handler then throws while a
 * non-fatal one returns to the code that asserted. One mutex guards the counts and keeps reports
 * from different threads apart.
 */
#include "quarnel/base/AssertHandlerToDialog.h"

#include <algorithm>
#include <iostream>

VAssertHandlerToDialog::VAssertHandlerToDialog(const char* description, bool fatal)
    : _description(description ? description : ""), _fatal(fatal) {}

void VAssertHandlerToDialog::handle(const char* message, const char* file, std::int32_t line) {
    const std::lock_guard lock(_mutex);
    // The key holds the address of the file name, not its text, which makes the lookup cheap. A
    // new location starts with a count of zero.
    VAssertRecord& record = _records[{line, reinterpret_cast<std::uintptr_t>(file)}];
    // Ignored assertions are still counted.
    ++record.tripCount;
    if (record.ignored) return;

    std::string text = std::string("Pandrel Assert!\rFile: ") + file +
                       "\rLine: " + std::to_string(line) + "\nExpression: " + message + "\n\n";
    if (!_description.empty()) text += _description + '\n';
    if (!_fatal) text += "Assert has tripped " + std::to_string(record.tripCount) + " time(s)\n";

    const EAction action = present(_fatal ? "Pandrel Assert - Fatal" : "Pandrel Assert", text);
    record.ignored = action == IgnoreForThisRun;
    if (action == JumpToCode && _fatal) {
        // The lock guard releases the mutex as the exception leaves, so later assertions can still
        // be reported.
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
