#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/MemoryUtilities.h"
#include "quarnel/base/Rectangle.h"

namespace quarnel::gis {

class Point;

/// A simple-features geometry (ISO 19125), with its well-known text and binary forms.
///
/// Call `initialize` once before importing or exporting. A failed import leaves the geometry
/// cleared (though a point outlives a bad binary body), and a buffer where it was.
class QUARNEL_API Geometry {
public:
    /// The ISO codes. Each kind has a variant with heights (Z), measures (M) or both, called its
    /// subtype. Only the kinds from `POINT` to `GEOMETRYCOLLECTION` have a class.
    // clang-format off
    enum GeometryTypeEnum : std::int32_t {
        GEOMETRY = 0, POINT, LINESTRING, POLYGON, MULTIPOINT, MULTILINESTRING, MULTIPOLYGON,
        GEOMETRYCOLLECTION, CIRCULARSTRING, COMPOUNDCURVE, CURVEPOLYGON, MULTICURVE, MULTISURFACE,
        CURVE, SURFACE, POLYHEDRALSURFACE, TIN, TRIANGLE,

        GEOMETRY_Z = 1000, POINT_Z, LINESTRING_Z, POLYGON_Z, MULTIPOINT_Z, MULTILINESTRING_Z,
        MULTIPOLYGON_Z, GEOMETRYCOLLECTION_Z, CIRCULARSTRING_Z, COMPOUNDCURVE_Z, CURVEPOLYGON_Z,
        MULTICURVE_Z, MULTISURFACE_Z, CURVE_Z, SURFACE_Z, POLYHEDRALSURFACE_Z, TIN_Z, TRIANGLE_Z,

        GEOMETRY_M = 2000, POINT_M, LINESTRING_M, POLYGON_M, MULTIPOINT_M, MULTILINESTRING_M,
        MULTIPOLYGON_M, GEOMETRYCOLLECTION_M, CIRCULARSTRING_M, COMPOUNDCURVE_M, CURVEPOLYGON_M,
        MULTICURVE_M, MULTISURFACE_M, CURVE_M, SURFACE_M, POLYHEDRALSURFACE_M, TIN_M, TRIANGLE_M,

        GEOMETRY_ZM = 3000, POINT_ZM, LINESTRING_ZM, POLYGON_ZM, MULTIPOINT_ZM, MULTILINESTRING_ZM,
        MULTIPOLYGON_ZM, GEOMETRYCOLLECTION_ZM, CIRCULARSTRING_ZM, COMPOUNDCURVE_ZM,
        CURVEPOLYGON_ZM, MULTICURVE_ZM, MULTISURFACE_ZM, CURVE_ZM, SURFACE_ZM, POLYHEDRALSURFACE_ZM,
        TIN_ZM, TRIANGLE_ZM,
    };
    // clang-format on

    enum ResultEnum {
        SUCCESS = 0,
        NOT_ENOUGH_DATA = 1,
        INVALID_DATA = 2,       ///< Also for collections nested more than 64 deep.
        UNSUPPORTED_TYPE = 3,   ///< The data is of another kind than this object.
        UNRECOGNIZED_TYPE = 4,  ///< The data is of no kind that has a class.
        NOT_INITIALIZED = 5,
        OUT_OF_MEMORY = 6,
        READ_ERROR = 7,
    };

    using EndianEnum = MemoryUtilities::EndianEnum;

    static constexpr unsigned int WKB_HEADER_SIZE = 5;

    static bool initialize();

    /// Such as "POINT ZM"; empty for an unknown code.
    static std::string getGeometryName(GeometryTypeEnum type);
    static GeometryTypeEnum getBaseType(GeometryTypeEnum type) {
        return static_cast<GeometryTypeEnum>(type % GEOMETRY_Z);
    }
    static bool is3D(GeometryTypeEnum type) { return type / 1000 == 1 || type / 1000 == 3; }
    static bool isMeasured(GeometryTypeEnum type) { return type / 1000 == 2 || type / 1000 == 3; }

    /// Each tells which class can import the data, and consumes nothing.
    static bool getGeometryTypeFromWKT(GeometryTypeEnum& type, const Buffer& buffer);
    static bool getGeometryTypeFromWKT(GeometryTypeEnum& type, const std::string& text);
    static bool getGeometryTypeFromWKT(GeometryTypeEnum& type, const char* data,
                                       unsigned int length);
    static bool getGeometryTypeFromWKB(GeometryTypeEnum& type, const Buffer& buffer);
    static bool getGeometryTypeFromWKB(GeometryTypeEnum& type,
                                       const std::vector<unsigned char>& data);
    static bool getGeometryTypeFromWKB(GeometryTypeEnum& type, const unsigned char* data,
                                       unsigned int length);

    virtual ~Geometry();

    /// A copy that the caller owns; null when memory is short.
    virtual Geometry* clone() const;
    /// False when `target` is of another class.
    virtual bool copy(Geometry& target) const;

    GeometryTypeEnum getGeometryType() const { return _type; }
    GeometryTypeEnum getBaseType() const { return getBaseType(_type); }
    std::string getGeometryName() const { return getGeometryName(_type); }
    bool is3D() const { return is3D(_type); }
    bool isMeasured() const { return isMeasured(_type); }
    /// Always 0: neither form carries a reference system.
    int getSpatialReferenceID() const { return 0; }

    /// 0 for points, 1 for curves, 2 for surfaces; -1 for an empty collection.
    virtual int getDimension() const = 0;
    virtual unsigned int getCoordinateDimension() const { return 2 + is3D() + isMeasured(); }
    /// Members that are themselves empty still count as content.
    virtual bool isEmpty() const = 0;

    /// The least and the greatest value of each coordinate. False without any position.
    virtual bool getEnvelope(Point& min, Point& max) const = 0;
    /// The same in x and y, rounded outwards to whole numbers.
    virtual bool getEnvelope(Rectangle& envelope) const;

    /// Changes the variant, of all members too; dropped coordinates become 0. False for a code of
    /// another kind.
    virtual bool setGeometrySubtype(GeometryTypeEnum subtype);
    virtual void flattenTo2D() { setGeometrySubtype(getBaseType()); }
    /// Makes it empty and two-dimensional.
    virtual void clear() = 0;

    /// Each reads one geometry and ignores what follows it. `next`, or a buffer's read position,
    /// ends up just behind it. Where the body of a text is at fault, `next` is the start of that.
    virtual ResultEnum importFromWKB(const unsigned char*& next, const unsigned char* data,
                                     int length);
    virtual ResultEnum importFromWKB(const unsigned char* data, int length);
    virtual ResultEnum importFromWKB(const std::vector<unsigned char>& data);
    virtual ResultEnum importFromWKB(Buffer& buffer);
    virtual ResultEnum importFromWKT(const char*& next, const char* data, unsigned int length);
    virtual ResultEnum importFromWKT(const std::string& text);
    virtual ResultEnum importFromWKT(Buffer& buffer);

    unsigned int getWKBSize() const;

    /// Each is false when the variant of a point, a ring or a collection's member differs from the
    /// whole's. An empty point is written as NaN coordinates. A buffer is appended to, a vector is
    /// replaced.
    virtual bool exportToWKB(const unsigned char*& next, unsigned char* data, unsigned int length,
                             EndianEnum endian) const;
    virtual bool exportToWKB(Buffer& buffer, EndianEnum endian) const;
    bool exportToWKB(std::vector<unsigned char>& data, EndianEnum endian) const;

    /// `precision` counts significant digits. Without `iso` the keyword lacks its Z or M, and a
    /// measure is always the fourth number.
    virtual bool exportToWKT(std::string& text, unsigned int precision, bool iso) const;
    virtual bool exportToWKT(Buffer& buffer, unsigned int precision, bool iso) const;

protected:
    explicit Geometry(GeometryTypeEnum type) : _type(type) {}
    Geometry(const Geometry&) = default;
    Geometry& operator=(const Geometry&) = default;

    /// The code of `kind` in this geometry's variant.
    GeometryTypeEnum getSubtypeOf(GeometryTypeEnum kind) const {
        return static_cast<GeometryTypeEnum>(_type - getBaseType() + kind);
    }
    /// Takes on the variant of `other`, without touching any member.
    void adoptVariant(const Geometry& other) { _type = other.getSubtypeOf(getBaseType()); }
    /// Gives the members this geometry's variant.
    virtual void alignMembers() = 0;
    void alignMember(Geometry& member) const {
        member.setGeometrySubtype(getSubtypeOf(member.getBaseType()));
    }

    GeometryTypeEnum _type;

private:
    friend class WKBReader;
    friend class WKTReader;
};

}  // namespace quarnel::gis
