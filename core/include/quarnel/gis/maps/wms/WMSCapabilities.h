#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"
#include "quarnel/gis/maps/wms/WMSContactInformation.h"
#include "quarnel/gis/maps/wms/WMSLayer.h"
#include "quarnel/gis/maps/wms/WMSOnlineResource.h"
#include "quarnel/gis/maps/wms/WMSOperation.h"
#include "quarnel/gis/maps/wms/XMLElement.h"

namespace quarnel::gis {

/// What a server of WMS 1.1.1 or 1.3.0 says of itself. Like its records, it is a plain value in
/// which what was absent reads as empty or 0. Names are matched exactly, prefix included.
class QUARNEL_API WMSCapabilities {
public:
    WMSCapabilities();

    /// Parses a document, opening nothing that it names. False if it is not one of capabilities, or
    /// a section lacks a required part; what was read until then stays.
    bool initialize(const unsigned char* data, unsigned int length);
    bool isInitialized() const { return _initialized; }
    void reset();

    /// "1.3.0" until a document is read.
    const std::string& getVersion() const { return _version; }
    const std::string& getUpdateSequence() const { return _updateSequence; }
    const std::string& getName() const { return _name; }
    const std::string& getTitle() const { return _title; }
    const std::string& getAbstract() const { return _abstract; }
    const std::vector<std::string>& getKeywordList() const { return _keywordList; }
    const WMSOnlineResource& getOnlineResource() const { return _onlineResource; }
    const WMSContactInformation& getContactInformation() const { return _contactInformation; }
    const std::string& getFees() const { return _fees; }
    const std::string& getAccessConstraints() const { return _accessConstraints; }
    unsigned int getLayerLimit() const { return _layerLimit; }
    unsigned int getMaximumWidth() const { return _maximumWidth; }
    unsigned int getMaximumHeight() const { return _maximumHeight; }
    const std::vector<WMSOperation>& getOperations() const { return _operations; }
    const std::vector<std::string>& getExceptionFormats() const { return _exceptionFormats; }
    const std::vector<XMLElement>& getExtendedCapabilities() const { return _extendedCapabilities; }
    /// Those at the top, usually one.
    const std::vector<WMSLayer>& getLayers() const { return _layers; }

    /// Those of the GetMap operation; see `WMSOperation`.
    std::vector<std::string> getImageFormats() const;
    bool getMapServerAndPath(std::string& server, std::string& path) const;

private:
    bool readServiceElement(const ConfigurationFileElement& element);
    bool readCapabilityElement(const ConfigurationFileElement& element);
    bool readRequestElement(const ConfigurationFileElement& element);
    void readExceptionElement(const ConfigurationFileElement& element);
    /// Null also until initialised.
    const WMSOperation* findGetMapOperation() const;

    bool _initialized = false;
    std::string _version;
    std::string _updateSequence;
    std::string _name;
    std::string _title;
    std::string _abstract;
    std::vector<std::string> _keywordList;
    WMSOnlineResource _onlineResource;
    WMSContactInformation _contactInformation;
    std::string _fees;
    std::string _accessConstraints;
    unsigned int _layerLimit = 0;
    unsigned int _maximumWidth = 0;
    unsigned int _maximumHeight = 0;
    std::vector<WMSOperation> _operations;
    std::vector<std::string> _exceptionFormats;
    std::vector<XMLElement> _extendedCapabilities;
    std::vector<WMSLayer> _layers;
};

}  // namespace quarnel::gis
