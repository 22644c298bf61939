// The records that describe a service and its requests, and the generic element.

#include <algorithm>

#include "core/src/gis/maps/wms/Reading.h"
#include "core/src/protocols/text/Text.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/gis/maps/wms/WMSContactInformation.h"
#include "quarnel/gis/maps/wms/WMSOperation.h"
#include "quarnel/gis/maps/wms/XMLElement.h"

namespace quarnel::gis {

using namespace wms;
namespace text = protocols::text;

// ---- XMLElement ----

void XMLElement::reset() {
    *this = {};
}

// The table is empty, so each child falls to the fallback reader, which appends an entry and
// initializes it in the same way. The recursion copies the tree of names and attributes down to
// elements without children; text is not kept.
bool XMLElement::initialize(const Element& element) {
    reset();
    _name = element.getName();
    _attributes = element.getAttributes();
    readChildren(element, {}, into(_elements));
    return _initialized = true;
}

// ---- WMSOnlineResource ----

void WMSOnlineResource::reset() {
    *this = {};
    // Set after the assignment that clears the object. `readAttribute` leaves a field alone when
    // its attribute is absent, so these values remain as defaults.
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
    // The first cut ends behind the first slash of the scheme's "//", so what follows must begin
    // with the second one. For `host:8080/wms` after the scheme, the server becomes `host:8080`,
    // port included, and the path `wms`, without its leading slash.
    const std::string_view afterScheme = text::cut(_href, '/').after;
    if (!afterScheme.starts_with('/')) return false;
    const auto [authority, rest, hasPath] = text::cut(afterScheme.substr(1), '/');
    server = authority;
    // Without a slash after the server, `path` keeps the caller's value.
    if (hasPath) path = rest;
    return true;
}

// ---- WMSContactInformation ----

void WMSContactInformation::reset() {
    *this = {};
}

bool WMSContactInformation::initialize(const Element& element) {
    reset();
    if (element.getName() != CONTACT_INFORMATION_ELEMENT) return false;
    // The nested groups have no records of their own: their readers write straight into the fields
    // of this one.
    const Reader person = group({
        {CONTACT_PERSON_ELEMENT, into(_person)},
        {CONTACT_ORGANIZATION_ELEMENT, into(_organization)},
    });
    const Reader address = group({
        {CONTACT_ADDRESS_TYPE_ELEMENT, into(_addressType)},
        {ADDRESS_ELEMENT, into(_address)},
        {CITY_ELEMENT, into(_city)},
        {STATE_OR_PROVINCE_ELEMENT, into(_stateOrProvince)},
        {POST_CODE_ELEMENT, into(_postCode)},
        {COUNTRY_ELEMENT, into(_country)},
    });
    const std::vector<Child> children = {
        {CONTACT_PERSON_PRIMARY_ELEMENT, person},
        {CONTACT_POSITION_ELEMENT, into(_position)},
        {CONTACT_ADDRESS_ELEMENT, address},
        {CONTACT_VOICE_TELEPHONE_ELEMENT, into(_telephone)},
        {CONTACT_FACSIMILE_TELEPHONE_ELEMENT, into(_fax)},
        {CONTACT_EMAIL_ADDRESS_ELEMENT, into(_email)},
    };
    readChildren(element, children);
    return _initialized = true;
}

// ---- WMSDCPType ----

void WMSDCPType::reset() {
    *this = {};
    // Brings back the default namespace and type of both resources, which also hold for a method
    // that the element does not mention.
    _getResource.reset();
    _postResource.reset();
}

bool WMSDCPType::initialize(const Element& element) {
    reset();
    if (element.getName() != DCP_TYPE_ELEMENT) return false;
    const auto firstChildInto = [](WMSOnlineResource& resource) {
        return [&resource](const Element& method) {
            // The first child is taken whatever its name, as `initialize` checks that itself. The
            // test for emptiness is needed because `front` on an empty list is undefined.
            if (!method.getChildren().empty()) resource.initialize(method.getChildren().front());
        };
    };
    const auto readEndpoints = [&](const Element& http) {
        // The name is set only when an HTTP child exists, and `getHTTPMapServerAndPath` searches
        // by it.
        _name = HTTP_ELEMENT;
        readChildren(http, {{GET_ELEMENT, firstChildInto(_getResource)},
                            {POST_ELEMENT, firstChildInto(_postResource)}});
    };
    readChildren(element, {{HTTP_ELEMENT, readEndpoints}});
    return _initialized = true;
}

// ---- WMSOperation ----

void WMSOperation::reset() {
    *this = {};
}

bool WMSOperation::initialize(const Element& element) {
    reset();
    // Any element is accepted, since its name is what tells one operation from another.
    _name = element.getName();
    readChildren(element, {{FORMAT_ELEMENT, into(_formats)}, {DCP_TYPE_ELEMENT, into(_dcpTypes)}});
    return _initialized = true;
}

std::vector<std::pair<std::string, std::string>> WMSOperation::getFullFormats() const {
    std::vector<std::pair<std::string, std::string>> formats;
    for (const std::string& format : _formats) {
        const std::string lower = StringUtilities::toLowercase(format);
        const auto pieces = text::split(lower, '/');
        if (pieces.size() == 2 && !pieces[0].empty() && !pieces[1].empty()) {
            // The pair holds the subtype first: "image/PNG" becomes "png" and "image". Entries
            // without exactly two filled parts, such as "image" or "image/", are left out, while
            // parameters stay in the subtype.
            formats.emplace_back(pieces[1], pieces[0]);
        }
    }
    return formats;
}

std::vector<std::string> WMSOperation::getImageFormats() const {
    std::vector<std::string> subtypes;
    for (const auto& [subtype, type] : getFullFormats()) {
        if (type == "image") subtypes.push_back(subtype);
    }
    return subtypes;
}

bool WMSOperation::getHTTPMapServerAndPath(std::string& server, std::string& path) const {
    const auto http = std::ranges::find(_dcpTypes, HTTP_ELEMENT, &WMSDCPType::getName);
    // Only the first HTTP entry is tried. The test against `end` must come first, as there is
    // nothing to dereference when none is found.
    return http != _dcpTypes.end() && http->getGetResource().parseURL(server, path);
}

}  // namespace quarnel::gis
