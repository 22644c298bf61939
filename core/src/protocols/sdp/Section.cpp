#include "quarnel/protocols/sdp/Section.h"

#include <algorithm>

#include "core/src/protocols/sdp/Grammar.h"
#include "core/src/protocols/sdp/SectionFields.h"

namespace quarnel::protocols::sdp {

std::vector<std::string_view> Section::all(std::string_view type) const {
    std::vector<std::string_view> values;
    for (const Line& line : _lines) {
        if (line.type == type) values.push_back(line.value);
    }
    return values;
}

std::vector<std::string_view> Section::fields(std::string_view type) const {
    const auto values = all(type);
    return values.empty() ? values : fieldsOf(values.front());
}

bool Section::get(std::string& value, std::string_view type) const {
    const auto values = all(type);
    if (!values.empty()) value = values.front();
    return !values.empty();
}

bool Section::set(std::string_view type, std::string value) {
    const auto line = std::ranges::find(_lines, type, &Line::type);
    if (line == _lines.end()) return add(type, std::move(value));
    line->value = std::move(value);
    return true;
}

bool Section::add(std::string_view type, std::string value) {
    _lines.push_back({std::string(type), std::move(value)});
    return true;
}

bool Section::setHeading(std::string_view type, std::string value) {
    if (!_lines.empty() && _lines.front().type != type) _lines.clear();
    return set(type, std::move(value));
}

bool Section::readGroup(const std::list<std::string>& lines, char heading,
                        std::string_view members) {
    _lines.clear();
    for (const std::string& line : lines) {
        const auto [type, value, found] = text::cut(line, '=');
        if (!found) continue;
        if (!isOneOf(type, _lines.empty() ? std::string_view(&heading, 1) : members)) {
            _lines.clear();
            break;
        }
        add(type, std::string(value));
    }
    return !_lines.empty();
}

void Section::writeLines(std::string& text, std::string_view order,
                         std::string_view repeatable) const {
    for (const char& letter : order) {
        const std::string_view type(&letter, 1);
        for (const std::string_view value : all(type)) {
            text.append(type).append("=").append(value).append("\r\n");
            if (!isOneOf(type, repeatable)) break;
        }
    }
}

}  // namespace quarnel::protocols::sdp
