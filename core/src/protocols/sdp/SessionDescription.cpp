#include "quarnel/protocols/sdp/SessionDescription.h"

#include "core/src/protocols/sdp/Grammar.h"

namespace quarnel::protocols::sdp {
namespace {

using Lines = std::list<std::string>;

/// Takes the first line, and those directly after it whose type is among `members`.
Lines takeGroup(Lines& lines, std::string_view members) {
    Lines group;
    do {
        group.splice(group.end(), lines, lines.begin());
    } while (!lines.empty() && isOneOf(text::cut(lines.front(), '=').before, members));
    return group;
}

}  // namespace

bool SessionDescription::getProtocolVersion(unsigned int& version) const {
    std::string value;
    if (!get(value, "v")) return false;
    version = text::toInteger<unsigned int>(value);
    return true;
}

bool SessionDescription::getOrigin(std::string& userName, std::string& sessionID,
                                   std::string& sessionVersion, std::string& networkType,
                                   std::string& addressType, std::string& address) const {
    const auto origin = fields("o");
    if (origin.size() < 6) return false;
    userName = origin[0];
    sessionID = origin[1];
    sessionVersion = origin[2];
    networkType = origin[3];
    addressType = origin[4];
    address = origin[5];
    return true;
}

bool SessionDescription::setOrigin(const std::string& userName, const std::string& sessionID,
                                   const std::string& sessionVersion,
                                   const std::string& networkType, const std::string& addressType,
                                   const std::string& address) {
    return set("o", userName + ' ' + sessionID + ' ' + sessionVersion + ' ' + networkType + ' ' +
                        addressType + ' ' + address);
}

bool SessionDescription::getTimezoneAdjustments(std::list<std::uint64_t>& times,
                                                std::list<std::int64_t>& offsets) const {
    const auto values = fields("z");
    if (values.empty() || values.size() % 2 != 0) return false;
    for (std::size_t i = 0; i < values.size(); i += 2) {
        times.push_back(text::toInteger<std::uint64_t>(values[i]));
        offsets.push_back(text::toInteger<std::int64_t>(values[i + 1]));
    }
    return true;
}

bool SessionDescription::setTimezoneAdjustments(const std::list<std::uint64_t>& times,
                                                const std::list<std::int64_t>& offsets) {
    if (times.empty() || times.size() != offsets.size()) return false;
    std::string value;
    auto offset = offsets.begin();
    for (const std::uint64_t time : times) {
        appendField(value, std::to_string(time));
        appendField(value, std::to_string(*offset++));
    }
    return set("z", value);
}

bool SessionDescription::getTimeDescriptions(std::vector<TimeDescription>& descriptions) const {
    if (!_times.empty()) descriptions = _times;
    return !_times.empty();
}

bool SessionDescription::addTimeDescription(const TimeDescription& description) {
    _times.push_back(description);
    return true;
}

bool SessionDescription::getMediaDescriptions(std::vector<MediaDescription>& descriptions) const {
    if (!_media.empty()) descriptions = _media;
    return !_media.empty();
}

bool SessionDescription::addMediaDescription(const MediaDescription& description) {
    _media.push_back(description);
    return true;
}

bool SessionDescription::read(const std::string& text) {
    clear();
    Lines lines;
    for (const std::string_view line : text::split(text, '\n')) {
        if (text::contains(line, "=")) lines.emplace_back(line);
    }
    while (!lines.empty()) {
        const text::Halves line = text::cut(lines.front(), '=');
        if (line.before == "t") {
            _times.emplace_back().read(takeGroup(lines, kTimeMembers));
        } else if (line.before == "m") {
            _media.emplace_back().read(takeGroup(lines, kMediaMembers));
        } else {
            add(line.before, std::string(line.after));
            lines.pop_front();
        }
    }
    return true;
}

bool SessionDescription::read(const unsigned char* text, unsigned int length) {
    return text && read(std::string(text, text + length));
}

bool SessionDescription::read(Buffer& text, unsigned int length) {
    std::string characters;
    return text.read(characters, length) > 0 && read(characters);
}

bool SessionDescription::write(std::string& text) const {
    if (all("v").empty() || all("o").empty() || all("s").empty()) return false;
    writeLines(text, "vosiuepcb", "b");
    for (const TimeDescription& time : _times) time.write(text);
    writeLines(text, "zka", "a");
    for (const MediaDescription& media : _media) media.write(text);
    return true;
}

bool SessionDescription::write(Buffer& text) const {
    std::string characters;
    return write(characters) && text.write(characters) == static_cast<int>(characters.size());
}

}  // namespace quarnel::protocols::sdp
