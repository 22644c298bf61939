#pragma once

#include "quarnel/gis/MultiGeometry.h"

namespace quarnel::gis {

/// Paths that count as one geometry.
class QUARNEL_API MultiLineString final : public MultiGeometryOf<LineString> {
public:
    MultiLineString() : MultiGeometryOf(MULTILINESTRING) {}

    void addLineString(const LineString& line) { _members.push_back(line); }
    unsigned int getNumberOfLineStrings() const { return getNumberOfGeometries(); }
    LineString& getLineString(unsigned int index) { return _members[index]; }
    const LineString& getLineString(unsigned int index) const { return _members[index]; }
    bool getLineString(LineString& line, unsigned int index) const {
        return getGeometry(line, index);
    }

    /// Whether every member is.
    bool isClosed() const;
    /// The sum over the members.
    double getLength() const;
};

}  // namespace quarnel::gis
