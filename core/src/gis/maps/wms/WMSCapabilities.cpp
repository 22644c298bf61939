/*
 * Parses a capabilities document into the service's description, its operations, exception formats
 * and layers, and answers questions about GetMap. Control runs from initialize() over the root's
 * sections to one reader for each kind of section, and these hand the children to tables that pair
 * a name with a field. The queries go through findGetMapOperation(), which yields nothing until a
 * document has been accepted as a whole.
 */
#include "quarnel/gis/maps/wms/WMSCapabilities.h"

#include <algorithm>

#include "core/src/gis/maps/wms/Reading.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/ConfigurationFile.h"

namespace quarnel::gis {

using namespace wms;

namespace {

bool hasChild(const Element& element, std::string_view name) {
    const auto& children = element.getChildren();
    return std::ranges::find(children, name, &Element::getName) != children.end();
}

/// Unlike a count, a negative limit wraps around: "-1" is as good as none.
Reader limitInto(unsigned int& limit) {
    return [&limit](const Element& element) {
        // An element without a value leaves the limit as it was. With a 32-bit unsigned int, "-1"
        // becomes 4294967295.
        if (std::string text; element.getValue(text)) limit = toInteger(text);
    };
}

}  // namespace

// The version here is that of an object which has read no document.
WMSCapabilities::WMSCapabilities() : _version("1.3.0") {
    _onlineResource.reset();
}

void WMSCapabilities::reset() {
    *this = WMSCapabilities();
}

bool WMSCapabilities::initialize(const unsigned char* data, unsigned int length) {
    return checks::guarded([&] {
        // Comes first, so that a document refused at any later step leaves the object
        // uninitialized and without the previous content.
        reset();
        ConfigurationFile document;
        if (!document.read(data, length)) return false;
        const Element root = document.getRootElement();
        if (root.getName() != CAPABILITIES_ELEMENT &&
            root.getName() != WMT_MS_CAPABILITIES_ELEMENT) {
            return false;
        }
        // Drops the default of the constructor. A root without the attribute then shows an empty
        // version and not a made-up 1.3.0.
        _version.clear();
        readAttribute(root, VERSION_ATTRIBUTE, _version);
        readAttribute(root, UPDATE_SEQUENCE_ATTRIBUTE, _updateSequence);
        for (const Element& section : root.getChildren()) {
            // A refused section ends the reading before _initialized is set. Fields filled up to
            // then stay, but findGetMapOperation() ignores them.
            if (section.getName() == SERVICE_ELEMENT && !readServiceElement(section)) return false;
            if (section.getName() == CAPABILITY_ELEMENT && !readCapabilityElement(section)) {
                return false;
            }
        }
        return _initialized = true;
    });
}

bool WMSCapabilities::readServiceElement(const Element& element) {
    // The readers write straight into the members, so a value is stored as soon as its child is
    // reached.
    const std::vector<Child> children = {
        {NAME_ELEMENT, into(_name)},
        {TITLE_ELEMENT, into(_title)},
        {ABSTRACT_ELEMENT, into(_abstract)},
        keywordList(_keywordList),
        {ONLINE_RESOURCE_ELEMENT, into(_onlineResource)},
        {CONTACT_INFORMATION_ELEMENT, into(_contactInformation)},
        {FEES_ELEMENT, into(_fees)},
        {ACCESS_CONSTRAINTS_ELEMENT, into(_accessConstraints)},
        {LAYER_LIMIT_ELEMENT, limitInto(_layerLimit)},
        {MAX_WIDTH_ELEMENT, limitInto(_maximumWidth)},
        {MAX_HEIGHT_ELEMENT, limitInto(_maximumHeight)},
    };
    // A loop of its own, because a Name or Title without a value must stop the reading at once.
    for (const Element& child : element.getChildren()) {
        const bool needsText = child.getName() == NAME_ELEMENT || child.getName() == TITLE_ELEMENT;
        if (std::string text; needsText && !child.getValue(text)) return false;
        readChild(child, children);
    }
    // The loop checks just the children it meets; this catches the required ones that are absent.
    return hasChild(element, NAME_ELEMENT) && hasChild(element, TITLE_ELEMENT) &&
           hasChild(element, ONLINE_RESOURCE_ELEMENT);
}

bool WMSCapabilities::readCapabilityElement(const Element& element) {
    bool hasRequests = false;
    const std::vector<Child> children = {
        {REQUEST_ELEMENT, [&](const Element& child) { hasRequests = readRequestElement(child); }},
        {EXCEPTION_ELEMENT, [&](const Element& child) { readExceptionElement(child); }},
        {LAYER_ELEMENT, into(_layers)},
    };
    readChildren(element, children, into(_extendedCapabilities));
    return hasRequests && hasChild(element, EXCEPTION_ELEMENT);
}

bool WMSCapabilities::readRequestElement(const Element& element) {
    // The table is empty, so the children go to the list of operations, whatever their names.
    readChildren(element, {}, into(_operations));
    return hasChild(element, GET_CAPABILITIES_ELEMENT) && hasChild(element, GET_MAP_ELEMENT);
}

void WMSCapabilities::readExceptionElement(const Element& element) {
    readChildren(element, {{FORMAT_ELEMENT, into(_exceptionFormats)}});
}

// Returns a pointer into _operations, which stays good until the object is reset, initialized
// again or destroyed. Null means no accepted document or no GetMap in it.
const WMSOperation* WMSCapabilities::findGetMapOperation() const {
    const auto found = std::ranges::find(_operations, GET_MAP_ELEMENT, &WMSOperation::getName);
    return _initialized && found != _operations.end() ? &*found : nullptr;
}

std::vector<std::string> WMSCapabilities::getImageFormats() const {
    const WMSOperation* const getMap = findGetMapOperation();
    return getMap ? getMap->getImageFormats() : std::vector<std::string>();
}

// On false, server and path keep the values they had.
bool WMSCapabilities::getMapServerAndPath(std::string& server, std::string& path) const {
    const WMSOperation* const getMap = findGetMapOperation();
    return getMap && getMap->getHTTPMapServerAndPath(server, path);
}

}  // namespace quarnel::gis
