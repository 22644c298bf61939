/*
 * Reads an OnlineResource element with its xlink attributes and splits its address into server and
 * path.
 */
#include "quarnel/gis/maps/wms/WMSOnlineResource.h"

#include "core/src/gis/maps/wms/Reading.h"
#include "core/src/protocols/text/Text.h"

namespace quarnel::gis {

using namespace wms;
namespace text = protocols::text;

void WMSOnlineResource::reset() {
    *this = {};
    // These values stand when the element does not bring its own, so they must be set before the
    // attributes are read.
    _xlink = "http://www.w3.org/1999/xlink";
    _type = "simple";
}

bool WMSOnlineResource::initialize(const Element& element) {
    reset();
    if (element.getName() != ONLINE_RESOURCE_ELEMENT) return false;
    readAttribute(element, XMLNS_ATTRIBUTE, _xmlns);
    readAttribute(element, XLINK_ATTRIBUTE, _xlink);
    readAttribute(element, XSI_ATTRIBUTE, _xsi);
    readAttribute(element, XLINK_TYPE_ATTRIBUTE, _type);
    readAttribute(element, XLINK_HREF_ATTRIBUTE, _href);
    return _initialized = true;
}

bool WMSOnlineResource::parseURL(std::string& server, std::string& path) const {
    // Cuts at the first slash, the one after the scheme. A second slash must follow directly, so
    // an address without a scheme such as "host/wms" is refused.
    const std::string_view afterScheme = text::cut(_href, '/').after;
    if (!afterScheme.starts_with('/')) return false;
    // From "host:8080/wms" the server is "host:8080", with its port, and the path is "wms",
    // without a leading slash.
    const auto [authority, rest, hasPath] = text::cut(afterScheme.substr(1), '/');
    server = authority;
    // If no slash follows the server, path keeps the caller's value.
    if (hasPath) path = rest;
    return true;
}

}  // namespace quarnel::gis
