#pragma once

#include <memory>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/ResultSet.h"

namespace quarnel {

namespace odbc {
class Cursor;
}  // namespace odbc

/// The rows of an `ODBCDataSource`, with the first one current at first. For one thread at a time.
///
/// Each getter takes the SQL types that match it, and converts no other. Narrow text is UTF-8. A
/// value is delivered whole or not at all.
class QUARNEL_API ODBCResultSet : public ResultSet {
public:
    ~ODBCResultSet() override;

    bool getNumberOfColumns(unsigned int& count) const override;
    unsigned int getNumberOfColumns() const override;
    /// For a statement without columns, the rows that it changed.
    bool getNumberOfRows(unsigned long& count) const override;
    unsigned int getNumberOfRows() const override;
    bool getRowIndex(unsigned long& row) const override;
    unsigned int getRowIndex() const override;
    bool isEmpty() const override;

    bool fetchFirst() override;
    bool fetchLast() override;
    bool fetchAbsolute(unsigned int row) override;
    bool fetchRelative(int offset) override;
    bool fetchNext() override;
    bool fetchPrevious() override;

    bool getBool(bool& value, bool& isNull, unsigned int column) const override;
    bool getChar(char& value, bool& isNull, unsigned int column) const override;
    bool getShort(short& value, bool& isNull, unsigned int column) const override;
    bool getInt(int& value, bool& isNull, unsigned int column) const override;
    bool getBigInt(long long& value, bool& isNull, unsigned int column) const override;
    bool getDouble(double& value, bool& isNull, unsigned int column) const override;
    bool getString(std::string& value, bool& isNull, unsigned int column) const override;
    bool getBinary(Buffer& value, bool& isNull, unsigned int column) const override;
    bool getTimestamp(Timestamp& value, bool& isNull, unsigned int column) const override;
    bool getBinary(std::vector<unsigned char>& value, bool& isNull,
                   unsigned int column) const override;
    bool getWString(std::wstring& value, bool& isNull, unsigned int column) const override;
    bool getUUID(UUID& value, bool& isNull, unsigned int column) const override;

    bool getBool(unsigned int column, bool& value) override;
    bool getChar(unsigned int column, char& value) override;
    bool getShort(unsigned int column, short& value) override;
    bool getInt(unsigned int column, int& value) override;
    bool getBigInt(unsigned int column, long long& value) override;
    bool getDouble(unsigned int column, double& value) override;
    bool getString(unsigned int column, std::string& value) override;
    bool getBinary(unsigned int column, Buffer& value) override;
    bool getTimestamp(unsigned int column, Timestamp& value) override;
    bool getLong(unsigned int column, long& value) override;

    bool getPointFromWKT(gis::Point& value, bool& isNull, unsigned int column) const override;
    bool getLineStringFromWKT(gis::LineString& value, bool& isNull,
                              unsigned int column) const override;
    bool getPolygonFromWKT(gis::Polygon& value, bool& isNull, unsigned int column) const override;
    bool getMultiPointFromWKT(gis::MultiPoint& value, bool& isNull,
                              unsigned int column) const override;
    bool getMultiLineStringFromWKT(gis::MultiLineString& value, bool& isNull,
                                   unsigned int column) const override;
    bool getMultiPolygonFromWKT(gis::MultiPolygon& value, bool& isNull,
                                unsigned int column) const override;
    bool getGeometryCollectionFromWKT(gis::GeometryCollection& value, bool& isNull,
                                      unsigned int column) const override;
    gis::Geometry* createGeometryFromWKT(bool& isNull, unsigned int column) const override;

    bool getPointFromWKB(gis::Point& value, bool& isNull, unsigned int column) const override;
    bool getLineStringFromWKB(gis::LineString& value, bool& isNull,
                              unsigned int column) const override;
    bool getPolygonFromWKB(gis::Polygon& value, bool& isNull, unsigned int column) const override;
    bool getMultiPointFromWKB(gis::MultiPoint& value, bool& isNull,
                              unsigned int column) const override;
    bool getMultiLineStringFromWKB(gis::MultiLineString& value, bool& isNull,
                                   unsigned int column) const override;
    bool getMultiPolygonFromWKB(gis::MultiPolygon& value, bool& isNull,
                                unsigned int column) const override;
    bool getGeometryCollectionFromWKB(gis::GeometryCollection& value, bool& isNull,
                                      unsigned int column) const override;
    gis::Geometry* createGeometryFromWKB(bool& isNull, unsigned int column) const override;

private:
    friend class ODBCDataSource;

    ODBCResultSet(unsigned int connectionNumber, std::unique_ptr<odbc::Cursor> cursor);

    std::unique_ptr<odbc::Cursor> _cursor;
};

}  // namespace quarnel
