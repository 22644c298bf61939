#pragma once

#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "quarnel/Export.h"

namespace quarnel::protocols::sdp {

/// A run of "type=value" lines (RFC 4566 section 5), kept as text in the order in which they came.
///
/// In all descriptions, a getter is false when its line is missing or has too few fields. A "set"
/// replaces the first line of its type or appends one; an "add" always appends.
class QUARNEL_API Section {
protected:
    struct Line {
        std::string type;
        std::string value;
    };

    /// The values of all lines of a type.
    std::vector<std::string_view> all(std::string_view type) const;
    /// The space-separated fields of the first line of a type; none without such a line.
    std::vector<std::string_view> fields(std::string_view type) const;
    bool get(std::string& value, std::string_view type) const;
    bool set(std::string_view type, std::string value);
    bool add(std::string_view type, std::string value);
    /// Sets the line that opens the section. A section that it did not open is emptied first.
    bool setHeading(std::string_view type, std::string value);

    /// Takes lines of which the first has the type `heading` and the rest one of the letters of
    /// `members`. Otherwise false, and the section is empty.
    bool readGroup(const std::list<std::string>& lines, char heading, std::string_view members);
    /// Appends the lines of the types in `order`: all of those in `repeatable`, else the first.
    void writeLines(std::string& text, std::string_view order, std::string_view repeatable) const;

    std::vector<Line> _lines;
};

}  // namespace quarnel::protocols::sdp
