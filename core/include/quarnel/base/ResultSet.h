#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"

namespace quarnel {

class Buffer;
class Timestamp;
class UUID;

namespace gis {
class Geometry;
class GeometryCollection;
class LineString;
class MultiLineString;
class MultiPoint;
class MultiPolygon;
class Point;
class Polygon;
}  // namespace gis

/// The rows that a statement gave, with one of them current: the first at once, so a loop over all
/// begins with it. Rows and columns count from 0.
///
///     for (bool has = rows->fetchFirst(); has; has = rows->fetchNext())
///
/// A getter with `isNull` is false when no row is current or the column is missing or of another
/// type; SQL NULL gives a zero or empty value. One without is false for SQL NULL as well.
class QUARNEL_API ResultSet {
public:
    ResultSet(const ResultSet&) = default;
    ResultSet& operator=(const ResultSet&) = default;
    virtual ~ResultSet();

    unsigned int getConnectionNumber() const { return _connectionNumber; }

    virtual bool getNumberOfColumns(unsigned int& count) const = 0;
    virtual unsigned int getNumberOfColumns() const = 0;
    virtual bool getNumberOfRows(unsigned long& count) const = 0;
    virtual unsigned int getNumberOfRows() const = 0;
    virtual bool getRowIndex(unsigned long& row) const = 0;
    virtual unsigned int getRowIndex() const = 0;
    virtual bool isEmpty() const = 0;

    /// Each makes a row current; false when there is no such row.
    virtual bool fetchFirst() = 0;
    virtual bool fetchLast() = 0;
    virtual bool fetchAbsolute(unsigned int row) = 0;
    virtual bool fetchRelative(int offset) = 0;
    virtual bool fetchNext() = 0;
    virtual bool fetchPrevious() = 0;

    virtual bool getBool(bool& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getChar(char& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getShort(short& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getInt(int& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getBigInt(long long& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getDouble(double& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getString(std::string& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getBinary(Buffer& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getBinary(std::vector<unsigned char>& value, bool& isNull,
                           unsigned int column) const = 0;
    virtual bool getTimestamp(Timestamp& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getWString(std::wstring& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getUUID(UUID& value, bool& isNull, unsigned int column) const = 0;

    virtual bool getBool(unsigned int column, bool& value) = 0;
    virtual bool getChar(unsigned int column, char& value) = 0;
    virtual bool getShort(unsigned int column, short& value) = 0;
    virtual bool getInt(unsigned int column, int& value) = 0;
    virtual bool getBigInt(unsigned int column, long long& value) = 0;
    virtual bool getDouble(unsigned int column, double& value) = 0;
    virtual bool getString(unsigned int column, std::string& value) = 0;
    virtual bool getBinary(unsigned int column, Buffer& value) = 0;
    virtual bool getLong(unsigned int column, long& value) = 0;
    virtual bool getTimestamp(unsigned int column, Timestamp& value) = 0;

    /// Geometries stored as well-known text.
    virtual bool getPointFromWKT(gis::Point& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getLineStringFromWKT(gis::LineString& value, bool& isNull,
                                      unsigned int column) const = 0;
    virtual bool getPolygonFromWKT(gis::Polygon& value, bool& isNull,
                                   unsigned int column) const = 0;
    virtual bool getMultiPointFromWKT(gis::MultiPoint& value, bool& isNull,
                                      unsigned int column) const = 0;
    virtual bool getMultiLineStringFromWKT(gis::MultiLineString& value, bool& isNull,
                                           unsigned int column) const = 0;
    virtual bool getMultiPolygonFromWKT(gis::MultiPolygon& value, bool& isNull,
                                        unsigned int column) const = 0;
    virtual bool getGeometryCollectionFromWKT(gis::GeometryCollection& value, bool& isNull,
                                              unsigned int column) const = 0;
    /// Of whichever type is stored, and owned by the caller; null on failure and for SQL NULL.
    virtual gis::Geometry* createGeometryFromWKT(bool& isNull, unsigned int column) const = 0;

    /// Geometries stored as well-known binary.
    virtual bool getPointFromWKB(gis::Point& value, bool& isNull, unsigned int column) const = 0;
    virtual bool getLineStringFromWKB(gis::LineString& value, bool& isNull,
                                      unsigned int column) const = 0;
    virtual bool getPolygonFromWKB(gis::Polygon& value, bool& isNull,
                                   unsigned int column) const = 0;
    virtual bool getMultiPointFromWKB(gis::MultiPoint& value, bool& isNull,
                                      unsigned int column) const = 0;
    virtual bool getMultiLineStringFromWKB(gis::MultiLineString& value, bool& isNull,
                                           unsigned int column) const = 0;
    virtual bool getMultiPolygonFromWKB(gis::MultiPolygon& value, bool& isNull,
                                        unsigned int column) const = 0;
    virtual bool getGeometryCollectionFromWKB(gis::GeometryCollection& value, bool& isNull,
                                              unsigned int column) const = 0;
    /// Of whichever type is stored, and owned by the caller; null on failure and for SQL NULL.
    virtual gis::Geometry* createGeometryFromWKB(bool& isNull, unsigned int column) const = 0;

protected:
    explicit ResultSet(unsigned int connectionNumber) : _connectionNumber(connectionNumber) {}

private:
    unsigned int _connectionNumber;
};

}  // namespace quarnel
