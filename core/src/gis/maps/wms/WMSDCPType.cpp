/*
 * Reads a DCPType element down to the online resources of its HTTP Get and Post endpoints.
 */
#include "quarnel/gis/maps/wms/WMSDCPType.h"

#include "core/src/gis/maps/wms/Reading.h"

namespace quarnel::gis {

using namespace wms;

void WMSDCPType::reset() {
    *this = {};
    // Restores the xlink defaults that WMSOnlineResource sets in its own reset().
    _getResource.reset();
    _postResource.reset();
}

bool WMSDCPType::initialize(const Element& element) {
    reset();
    if (element.getName() != DCP_TYPE_ELEMENT) return false;
    const auto firstChildInto = [](WMSOnlineResource& resource) {
        // The capture refers to the member that was passed in, so the reader stays valid after
        // this lambda returns.
        return [&resource](const Element& method) {
            if (!method.getChildren().empty()) resource.initialize(method.getChildren().front());
        };
    };
    const auto readEndpoints = [&](const Element& http) {
        // Set only when there is an HTTP child; WMSOperation finds the endpoint by this name.
        _name = HTTP_ELEMENT;
        readChildren(http, {{GET_ELEMENT, firstChildInto(_getResource)},
                            {POST_ELEMENT, firstChildInto(_postResource)}});
    };
    readChildren(element, {{HTTP_ELEMENT, readEndpoints}});
    return _initialized = true;
}

}  // namespace quarnel::gis
