/*
 * Reads and writes the connection line of a session description as separate strings, and reads its
 * bandwidths and attributes as lists. The getters return false when there is no such data.
 */
#include "quarnel/protocols/sdp/Description.h"

#include "core/src/protocols/sdp/Grammar.h"

namespace quarnel::protocols::sdp {

bool Description::getConnectionData(std::string& networkType, std::string& addressType,
                                    std::string& address, std::string& rest) const {
    const auto data = fields("c");
    // Fewer than three fields leave the outputs as they were. Those after the third are joined by
    // single spaces: five fields a, b, c, d and e give the rest "d e".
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
    // Adds to the lists without clearing them, so earlier entries stay, whereas `getAttributes`
    // replaces its list. "AS:128" adds "AS" and "128".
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

}  // namespace quarnel::protocols::sdp
