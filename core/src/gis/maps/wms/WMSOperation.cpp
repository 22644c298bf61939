/*
 * Reads one operation below Request, with its formats and endpoints, and answers which image
 * formats it offers and where its HTTP Get endpoint is.
 */
#include "quarnel/gis/maps/wms/WMSOperation.h"

#include <algorithm>

#include "core/src/gis/maps/wms/Reading.h"
#include "core/src/protocols/text/Text.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::gis {

using namespace wms;
namespace text = protocols::text;

void WMSOperation::reset() {
    *this = {};
}

bool WMSOperation::initialize(const Element& element) {
    reset();
    // Any element is accepted, since its name says which operation it is. WMSCapabilities later
    // searches for GetMap by this name.
    _name = element.getName();
    readChildren(element, {{FORMAT_ELEMENT, into(_formats)}, {DCP_TYPE_ELEMENT, into(_dcpTypes)}});
    return _initialized = true;
}

std::vector<std::pair<std::string, std::string>> WMSOperation::getFullFormats() const {
    std::vector<std::pair<std::string, std::string>> formats;
    for (const std::string& format : _formats) {
        const std::string lower = StringUtilities::toLowercase(format);
        const auto pieces = text::split(lower, '/');
        // Keeps formats of exactly two non-empty pieces and drops the others. The subtype comes
        // first in the pair: "image/PNG" gives ("png", "image").
        if (pieces.size() == 2 && !pieces[0].empty() && !pieces[1].empty()) {
            formats.emplace_back(pieces[1], pieces[0]);
        }
    }
    return formats;
}

std::vector<std::string> WMSOperation::getImageFormats() const {
    std::vector<std::string> subtypes;
    // The types are already in lower case here, so a plain comparison is enough. Order and
    // duplicates are kept.
    for (const auto& [subtype, type] : getFullFormats()) {
        if (type == "image") subtypes.push_back(subtype);
    }
    return subtypes;
}

bool WMSOperation::getHTTPMapServerAndPath(std::string& server, std::string& path) const {
    // Takes the first HTTP entry and its Get resource; Post is not considered. The result is false
    // if there is no such entry or its address cannot be split.
    const auto http = std::ranges::find(_dcpTypes, HTTP_ELEMENT, &WMSDCPType::getName);
    return http != _dcpTypes.end() && http->getGetResource().parseURL(server, path);
}

}  // namespace quarnel::gis
