#include "quarnel/protocols/sdp/MediaDescription.h"

#include "core/src/protocols/sdp/Grammar.h"

namespace quarnel::protocols::sdp {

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

}  // namespace quarnel::protocols::sdp
