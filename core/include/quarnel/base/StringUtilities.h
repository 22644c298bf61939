#pragma once

#include <list>
#include <string>

#include "quarnel/Export.h"

namespace quarnel {

/// Operations on narrow text, none of which depends on the locale.
class QUARNEL_API StringUtilities {
public:
    static constexpr char WHITE_SPACE[] = " \t\f\v\n\r";

    /// The text without the characters of `set` at its ends.
    static std::string trim(const std::string& text, const std::string& set = WHITE_SPACE);
    static std::string trimLeft(const std::string& text, const std::string& set = WHITE_SPACE);
    static std::string trimRight(const std::string& text, const std::string& set = WHITE_SPACE);

    /// Only ASCII letters change.
    static std::string toUppercase(const std::string& text);
    static std::string toLowercase(const std::string& text);

    /// Keeps empty pieces. An empty text or delimiter gives none at all.
    static std::list<std::string> split(const std::string& text, const std::string& delimiter);
    static std::string join(const std::list<std::string>& pieces, const std::string& separator);

    /// Each character beyond ASCII becomes `defaultChar`.
    static std::string narrow(const std::wstring& wideText, char defaultChar = '?');

    /// Each pads `text` to at least `length` characters.
    static void append(std::string& text, unsigned int length, char fill);
    static void prepend(std::string& text, unsigned int length, char fill);

    /// Whether the whole text matches an expression in Perl syntax. One that is invalid, or too
    /// costly to match, throws a `std::runtime_error`.
    static bool matchesRegEx(const std::string& text, const std::string& expression);
};

}  // namespace quarnel
