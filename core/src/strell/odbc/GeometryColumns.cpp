/*
 * Reads geometry columns stored as well-known text or well-known binary. Two small types supply
 * the steps that depend on the encoding, and two templates do the rest: one fills a geometry that
 * the caller has, the other finds out the type and creates a fitting geometry. The public methods
 * only choose the encoding and pass on their arguments. The value passes from the row into the
 * encoded form and from there into the geometry.
 */
#include <array>
#include <memory>

#include "quarnel/gis/GeometryCollection.h"
#include "quarnel/gis/LineString.h"
#include "quarnel/gis/MultiLineString.h"
#include "quarnel/gis/MultiPoint.h"
#include "quarnel/gis/MultiPolygon.h"
#include "quarnel/gis/Point.h"
#include "quarnel/gis/Polygon.h"
#include "quarnel/strell/odbc/ODBCResultSet.h"

namespace quarnel {

namespace {

using gis::Geometry;

/// Well-known text and well-known binary differ only in these three steps.
struct Text {
    // Filled by `read`, which must therefore succeed before the other two steps are used.
    std::string encoded;

    bool read(const ResultSet& row, bool& isNull, unsigned int column) {
        return row.getString(encoded, isNull, column);
    }
    bool getType(Geometry::GeometryTypeEnum& type) const {
        return Geometry::getGeometryTypeFromWKT(type, encoded);
    }
    bool importInto(Geometry& geometry) const {
        return geometry.importFromWKT(encoded) == Geometry::SUCCESS;
    }
};

struct Binary {
    // Holds the bytes as the column gives them; finding the type and importing both work on this
    // one copy.
    std::vector<unsigned char> encoded;

    bool read(const ResultSet& row, bool& isNull, unsigned int column) {
        return row.getBinary(encoded, isNull, column);
    }
    bool getType(Geometry::GeometryTypeEnum& type) const {
        return Geometry::getGeometryTypeFromWKB(type, encoded);
    }
    bool importInto(Geometry& geometry) const {
        return geometry.importFromWKB(encoded) == Geometry::SUCCESS;
    }
};

// Fills the caller's geometry. NULL is a success with `isNull` set, so callers have to look at
// both the result and `isNull`. A value that is read but cannot be imported gives false.
template <class Form>
bool get(const ResultSet& row, Geometry& geometry, bool& isNull, unsigned int column) {
    Form form;
    const bool isRead = form.read(row, isNull, column);
    if (isRead && !isNull) return form.importInto(geometry);
    // Reached for NULL and after a failed read, so that no shape from an earlier row remains.
    geometry.clear();
    return isRead;
}

// Gives every class a maker of the same signature, which lets them all stand in one array.
template <class Class>
std::unique_ptr<Geometry> make() {
    return std::make_unique<Class>();
}

// Creates a geometry of the type that the value itself names. The result is null for NULL, for a
// failed read, for an unknown type and for a failed import, so null alone does not tell which of
// them happened.
template <class Form>
Geometry* create(const ResultSet& row, bool& isNull, unsigned int column) {
    // In the order of their type codes, which start at 1. The thousands only say Z, M or ZM.
    constexpr std::array kMakers = {make<gis::Point>,
                                    make<gis::LineString>,
                                    make<gis::Polygon>,
                                    make<gis::MultiPoint>,
                                    make<gis::MultiLineString>,
                                    make<gis::MultiPolygon>,
                                    make<gis::GeometryCollection>};

    Form form;
    Geometry::GeometryTypeEnum type{};
    if (!form.read(row, isNull, column) || isNull || !form.getType(type)) return nullptr;
    // The code 1003 leaves 3 and so the index 2, a polygon. A remainder of 0 wraps round to the
    // largest unsigned number, which the next check rejects along with codes above 7.
    const std::size_t index = static_cast<std::size_t>(type) % 1000 - 1;
    if (index >= kMakers.size()) return nullptr;
    auto geometry = kMakers[index]();
    // After a failed import the unique pointer still owns the geometry and destroys it. Only
    // success hands it over.
    return form.importInto(*geometry) ? geometry.release() : nullptr;
}

}  // namespace

// The caller owns the geometry that is returned, and has to delete it.
Geometry* ODBCResultSet::createGeometryFromWKT(bool& isNull, unsigned int column) const {
    return create<Text>(*this, isNull, column);
}

Geometry* ODBCResultSet::createGeometryFromWKB(bool& isNull, unsigned int column) const {
    return create<Binary>(*this, isNull, column);
}

// The shape stored in the column is not compared with the class of `value` here; the result of its
// import decides.
bool ODBCResultSet::getPointFromWKT(gis::Point& value, bool& isNull, unsigned int column) const {
    return get<Text>(*this, value, isNull, column);
}

bool ODBCResultSet::getLineStringFromWKT(gis::LineString& value, bool& isNull,
                                         unsigned int column) const {
    return get<Text>(*this, value, isNull, column);
}

bool ODBCResultSet::getPolygonFromWKT(gis::Polygon& value, bool& isNull,
                                      unsigned int column) const {
    return get<Text>(*this, value, isNull, column);
}

bool ODBCResultSet::getMultiPointFromWKT(gis::MultiPoint& value, bool& isNull,
                                         unsigned int column) const {
    return get<Text>(*this, value, isNull, column);
}

bool ODBCResultSet::getMultiLineStringFromWKT(gis::MultiLineString& value, bool& isNull,
                                              unsigned int column) const {
    return get<Text>(*this, value, isNull, column);
}

bool ODBCResultSet::getMultiPolygonFromWKT(gis::MultiPolygon& value, bool& isNull,
                                           unsigned int column) const {
    return get<Text>(*this, value, isNull, column);
}

bool ODBCResultSet::getGeometryCollectionFromWKT(gis::GeometryCollection& value, bool& isNull,
                                                 unsigned int column) const {
    // The members are not looked at here: the whole collection is imported in one step, and its
    // result is the result of this method.
    return get<Text>(*this, value, isNull, column);
}

// Takes the same path as the text methods, except that the column is read as bytes.
bool ODBCResultSet::getPointFromWKB(gis::Point& value, bool& isNull, unsigned int column) const {
    return get<Binary>(*this, value, isNull, column);
}

bool ODBCResultSet::getLineStringFromWKB(gis::LineString& value, bool& isNull,
                                         unsigned int column) const {
    return get<Binary>(*this, value, isNull, column);
}

bool ODBCResultSet::getPolygonFromWKB(gis::Polygon& value, bool& isNull,
                                      unsigned int column) const {
    return get<Binary>(*this, value, isNull, column);
}

bool ODBCResultSet::getMultiPointFromWKB(gis::MultiPoint& value, bool& isNull,
                                         unsigned int column) const {
    return get<Binary>(*this, value, isNull, column);
}

bool ODBCResultSet::getMultiLineStringFromWKB(gis::MultiLineString& value, bool& isNull,
                                              unsigned int column) const {
    return get<Binary>(*this, value, isNull, column);
}

bool ODBCResultSet::getMultiPolygonFromWKB(gis::MultiPolygon& value, bool& isNull,
                                           unsigned int column) const {
    return get<Binary>(*this, value, isNull, column);
}

bool ODBCResultSet::getGeometryCollectionFromWKB(gis::GeometryCollection& value, bool& isNull,
                                                 unsigned int column) const {
    return get<Binary>(*this, value, isNull, column);
}

}  // namespace quarnel
