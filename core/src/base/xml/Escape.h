#pragma once

#include <string>
#include <string_view>

#include "libs/unicode/Unicode.h"

namespace quarnel::xml {

enum class Place { Text, Attribute };

/// `text` as XML 1.0 needs it between tags, or between the double quotes of an attribute. What is
/// not UTF-8, as in some file names, and control characters become U+FFFD.
inline std::string escape(std::string_view text, Place place = Place::Text) {
    const bool inText = place == Place::Text;
    std::string escaped;
    for (const char c : unicode::toUtf8(unicode::toWide(text))) {
        switch (c) {
            case '&': escaped += "&amp;"; break;
            case '<': escaped += "&lt;"; break;
            case '>': escaped += inText ? "&gt;" : ">"; break;
            case '"': escaped += inText ? "\"" : "&quot;"; break;
            // A parser would turn these into spaces and line feeds.
            case '\t': escaped += inText ? "\t" : "&#9;"; break;
            case '\n': escaped += inText ? "\n" : "&#10;"; break;
            case '\r': escaped += "&#13;"; break;
            default:
                if (c >= 0 && c < ' ') {
                    escaped += "\uFFFD";
                } else {
                    escaped += c;
                }
        }
    }
    return escaped;
}

}  // namespace quarnel::xml
