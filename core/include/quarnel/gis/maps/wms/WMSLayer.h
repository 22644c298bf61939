/*
 * Models the layer tree of a capabilities document: a node stores its sub-layers by value, so the
 * top layer owns the whole tree and copying a node copies everything below it. `initialize` fills
 * a node from its element, and the accessors read the node without checking whether that
 * succeeded. A node has no link to its parent, so code that needs inherited styles, reference
 * systems or boxes must walk down from the top and carry them along.
 */
#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"
#include "quarnel/gis/GeoCoordinate.h"
#include "quarnel/gis/maps/wms/WMSAttribution.h"
#include "quarnel/gis/maps/wms/WMSBoundingBox.h"
#include "quarnel/gis/maps/wms/WMSDimension.h"
#include "quarnel/gis/maps/wms/WMSStyle.h"
#include "quarnel/gis/maps/wms/WMSURL.h"
#include "quarnel/gis/maps/wms/XMLElement.h"

namespace quarnel::gis {

/// A layer and those below it. Each holds only what its own element says: nothing is inherited.
class QUARNEL_API WMSLayer {
public:
    WMSLayer();

    /// False unless the element is named "Layer".
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    // Can be empty: in WMS a layer without a name only groups others and cannot be asked for in a
    // GetMap request.
    const std::string& getName() const { return _name; }
    const std::string& getTitle() const { return _title; }
    const std::string& getAbstract() const { return _abstract; }
    const std::vector<std::string>& getKeywordList() const { return _keywordList; }
    /// Of WMS 1.3.0.
    const std::vector<std::string>& getCRSList() const { return _crsList; }
    /// Of WMS 1.1.1, where one entry may hold several codes.
    const std::vector<std::string>& getSRSList() const { return _srsList; }
    /// North-west and south-east; a corner that was not given is unset.
    const std::pair<GeoCoordinate, GeoCoordinate>& getGeoBoundingBox() const {
        return _geoBoundingBox;
    }
    const std::vector<WMSBoundingBox>& getBoundingBoxes() const { return _boundingBoxes; }
    const std::vector<WMSDimension>& getDimensions() const { return _dimensions; }
    const WMSAttribution& getAttribution() const { return _attribution; }
    const std::vector<WMSURL>& getAuthorityURLs() const { return _authorityURLs; }
    /// By authority.
    const std::map<std::string, std::vector<std::string>>& getIdentifiers() const {
        // The map is const, so `[]` does not compile on it; `find` does, and copes with an
        // authority that is not there.
        return _identifiers;
    }
    const std::vector<WMSURL>& getMetadataURLs() const { return _metadataURLs; }
    const std::vector<WMSURL>& getDataURLs() const { return _dataURLs; }
    const std::vector<WMSURL>& getFeatureListURLs() const { return _featureListURLs; }
    const std::vector<WMSStyle>& getStyles() const { return _styles; }
    // Both limits start at 0. Test the maximum for 0 before using it as an upper bound, or a limit
    // that was never set would rule out every positive scale.
    double getMinimumScaleDenominator() const { return _minimumScaleDenominator; }
    double getMaximumScaleDenominator() const { return _maximumScaleDenominator; }
    /// Also the "ScaleHint" and "Extent" of WMS 1.1.1.
    const std::vector<XMLElement>& getNonstandardElements() const { return _nonstandardElements; }
    const std::vector<WMSLayer>& getSubLayers() const { return _subLayers; }
    bool isQueryable() const { return _queryable; }
    unsigned int getCascaded() const { return _cascaded; }
    bool isOpaque() const { return _opaque; }
    bool isNoSubsets() const { return _noSubsets; }
    unsigned int getFixedWidth() const { return _fixedWidth; }
    unsigned int getFixedHeight() const { return _fixedHeight; }

private:
    // There are two box readers because WMS 1.3.0 puts the geographic limits in child elements and
    // 1.1.1 puts them in attributes. These helpers return nothing, so they have no result by which
    // to report an unusable element.
    void readGeoBoundingBoxElement(const ConfigurationFileElement& element);
    void readLatLonBoundingBoxElement(const ConfigurationFileElement& element);
    void readIdentifierElement(const ConfigurationFileElement& element);

    bool _initialized = false;
    std::string _name;
    std::string _title;
    std::string _abstract;
    std::vector<std::string> _keywordList;
    std::vector<std::string> _crsList;
    std::vector<std::string> _srsList;
    std::pair<GeoCoordinate, GeoCoordinate> _geoBoundingBox;
    std::vector<WMSBoundingBox> _boundingBoxes;
    std::vector<WMSDimension> _dimensions;
    WMSAttribution _attribution;
    std::vector<WMSURL> _authorityURLs;
    std::map<std::string, std::vector<std::string>> _identifiers;
    std::vector<WMSURL> _metadataURLs;
    std::vector<WMSURL> _dataURLs;
    std::vector<WMSURL> _featureListURLs;
    std::vector<WMSStyle> _styles;
    double _minimumScaleDenominator = 0;
    double _maximumScaleDenominator = 0;
    std::vector<XMLElement> _nonstandardElements;
    // A vector may name the class that is still being defined (since C++17); a plain `WMSLayer`
    // member or a `std::array` of them would not compile.
    std::vector<WMSLayer> _subLayers;
    bool _queryable = false;
    unsigned int _cascaded = 0;
    bool _opaque = false;
    bool _noSubsets = false;
    unsigned int _fixedWidth = 0;
    unsigned int _fixedHeight = 0;
};

}  // namespace quarnel::gis
