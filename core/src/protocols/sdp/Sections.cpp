#include <algorithm>

#include "core/src/protocols/sdp/Grammar.h"
#include "quarnel/protocols/sdp/MediaDescription.h"
#include "quarnel/protocols/sdp/TimeDescription.h"

namespace quarnel::protocols::sdp {
namespace {

constexpr std::uint64_t kSecondsFrom1900To1970 = 2'208'988'800;

std::vector<std::string_view> fieldsOf(std::string_view value) {
    std::vector<std::string_view> fields = text::split(value, ' ');
    std::erase(fields, "");
    if (fields.empty()) fields.emplace_back();
    return fields;
}

/// A number with an optional unit, such as "25h".
std::uint64_t toSeconds(std::string_view typedTime) {
    const auto number = text::toInteger<std::uint64_t>(typedTime);
    if (typedTime.ends_with('d')) return number * 86400;
    if (typedTime.ends_with('h')) return number * 3600;
    if (typedTime.ends_with('m')) return number * 60;
    return number;
}

}  // namespace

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

bool Description::getConnectionData(std::string& networkType, std::string& addressType,
                                    std::string& address, std::string& rest) const {
    const auto data = fields("c");
    if (data.size() < 3) return false;
    networkType = data[0];
    addressType = data[1];
    address = data[2];
    rest.clear();
    for (std::size_t i = 3; i < data.size(); ++i) appendField(rest, data[i]);
    return true;
}

bool Description::setConnectionData(const std::string& networkType, const std::string& addressType,
                                    const std::string& address, const std::string& rest) {
    return set("c",
               networkType + ' ' + addressType + ' ' + address + (rest.empty() ? "" : ' ' + rest));
}

bool Description::getBandwidths(std::list<std::string>& types,
                                std::list<std::string>& values) const {
    const auto bandwidths = all("b");
    for (const std::string_view bandwidth : bandwidths) {
        const text::Halves halves = text::cut(bandwidth, ':');
        types.emplace_back(text::trim(halves.before));
        values.emplace_back(text::trim(halves.after));
    }
    return !bandwidths.empty();
}

bool Description::getAttributes(std::list<std::string>& attributes) const {
    const auto values = all("a");
    attributes = std::list<std::string>(values.begin(), values.end());
    return !attributes.empty();
}

bool MediaDescription::setDescription(const std::string& type, const std::string& port,
                                      const std::string& protocol,
                                      const std::vector<std::string>& formats) {
    std::string value = type + ' ' + port + ' ' + protocol;
    for (const std::string& format : formats) appendField(value, format);
    return setHeading("m", value);
}

bool MediaDescription::getField(std::string& field, std::size_t index) const {
    const auto media = fields("m");
    if (index < media.size()) field = media[index];
    return index < media.size();
}

bool MediaDescription::getFormat(std::vector<std::string>& formats) const {
    const auto media = fields("m");
    formats.clear();
    for (std::size_t i = 3; i < media.size(); ++i) formats.emplace_back(media[i]);
    return !formats.empty();
}

bool MediaDescription::read(const std::list<std::string>& lines) {
    return readGroup(lines, 'm', kMediaMembers);
}

bool MediaDescription::write(std::string& text) const {
    if (all("m").empty()) return false;
    writeLines(text, "micbka", "ba");
    return true;
}

Timestamp TimeDescription::convert(std::uint64_t ntpSeconds) {
    Timestamp time;
    time.setPOSIXTime(std::max(ntpSeconds, kSecondsFrom1900To1970) - kSecondsFrom1900To1970);
    return time;
}

bool TimeDescription::setActiveTimestamps(std::uint64_t start, std::uint64_t stop) {
    return setHeading("t", std::to_string(start) + ' ' + std::to_string(stop));
}

bool TimeDescription::getActiveTimestamps(std::uint64_t& start, std::uint64_t& stop) const {
    const auto times = fields("t");
    if (times.size() < 2) return false;
    start = text::toInteger<std::uint64_t>(times[0]);
    stop = text::toInteger<std::uint64_t>(times[1]);
    return true;
}

bool TimeDescription::addRepeatTime(const std::vector<std::uint64_t>& values) {
    std::string line;
    for (const std::uint64_t value : values) appendField(line, std::to_string(value));
    return !values.empty() && add("r", line);
}

bool TimeDescription::getRepeatTimes(std::list<std::vector<std::uint64_t>>& repeats) const {
    repeats.clear();
    for (std::size_t i = 1; i < _lines.size(); ++i) {
        const auto times = fieldsOf(_lines[i].value);
        if (times.size() < 3) continue;
        std::ranges::transform(times, std::back_inserter(repeats.emplace_back()), toSeconds);
    }
    return _lines.size() > 1;
}

bool TimeDescription::read(const std::list<std::string>& lines) {
    return readGroup(lines, 't', kTimeMembers);
}

bool TimeDescription::write(std::string& text) const {
    if (all("t").empty()) return false;
    writeLines(text, "tr", "r");
    return true;
}

}  // namespace quarnel::protocols::sdp
