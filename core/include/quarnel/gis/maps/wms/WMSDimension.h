#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"

namespace quarnel::gis {

/// A further axis of a layer, such as time.
class QUARNEL_API WMSDimension {
public:
    /// Reads a "Dimension". False without a name, units or an extent. Without an extent, as in WMS
    /// 1.1.1, it is not initialised either, though the rest is read.
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    const std::string& getName() const { return _name; }
    const std::string& getUnits() const { return _units; }
    const std::string& getUnitSymbol() const { return _unitSymbol; }
    const std::string& getDefault() const { return _default; }
    bool isMultipleValues() const { return _multipleValues; }
    bool isNearestValues() const { return _nearestValues; }
    bool isCurrent() const { return _current; }
    const std::string& getExtent() const { return _extent; }

private:
    bool _initialized = false;
    std::string _name;
    std::string _units;
    std::string _unitSymbol;
    std::string _default;
    bool _multipleValues = false;
    bool _nearestValues = false;
    bool _current = false;
    std::string _extent;
};

}  // namespace quarnel::gis
