#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"

namespace quarnel::gis {

/// A layer's extent as written, in the units and axis order of its reference system.
class QUARNEL_API WMSBoundingBox {
public:
    /// Reads a "BoundingBox". False without a reference system or a corner; the box is then
    /// initialised all the same.
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    /// Which WMS 1.1.1 calls "SRS".
    const std::string& getCRS() const { return _crs; }
    double getMinX() const { return _minX; }
    double getMinY() const { return _minY; }
    double getMaxX() const { return _maxX; }
    double getMaxY() const { return _maxY; }
    double getResX() const { return _resX; }
    double getResY() const { return _resY; }

private:
    bool _initialized = false;
    std::string _crs;
    double _minX = 0;
    double _minY = 0;
    double _maxX = 0;
    double _maxY = 0;
    double _resX = 0;
    double _resY = 0;
};

}  // namespace quarnel::gis
