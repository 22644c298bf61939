#include "quarnel/protocols/sdp/TimeDescription.h"

#include <algorithm>

#include "core/src/protocols/sdp/Grammar.h"
#include "core/src/protocols/sdp/SectionFields.h"

namespace quarnel::protocols::sdp {
namespace {

constexpr std::uint64_t kSecondsFrom1900To1970 = 2'208'988'800;

/// A number with an optional unit, such as "25h".
std::uint64_t toSeconds(std::string_view typedTime) {
    const auto number = text::toInteger<std::uint64_t>(typedTime);
    if (typedTime.ends_with('d')) return number * 86400;
    if (typedTime.ends_with('h')) return number * 3600;
    if (typedTime.ends_with('m')) return number * 60;
    return number;
}

}  // namespace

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
