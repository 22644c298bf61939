/*
 * Links the run-time type code of a geometry to its C++ class. withClassOf() turns a kind into a
 * type tag, and visit(), createGeometry() and, through the latter, duplicate() build on that one
 * switch. The predicates before it compare type codes by kind and by variant.
 */
#pragma once

#include <memory>
#include <type_traits>

#include "quarnel/gis/GeometryCollection.h"

namespace quarnel::gis {

using GeometryType = Geometry::GeometryTypeEnum;
using Result = Geometry::ResultEnum;
using enum Geometry::GeometryTypeEnum;
using enum Geometry::ResultEnum;

/// How deep imported collections may nest, so that hostile input cannot exhaust the stack.
constexpr int kMaxNesting = 64;

inline bool hasClass(GeometryType kind) {
    return kind >= POINT && kind <= GEOMETRYCOLLECTION;
}

inline bool isVariantOf(GeometryType type, GeometryType kind) {
    return type <= TRIANGLE_ZM && Geometry::getBaseType(type) == kind;
}

// Integer division drops the kind: 1001 and 1003 both give 1, while 3 gives 0.
inline bool haveSameVariant(GeometryType a, GeometryType b) {
    return a / 1000 == b / 1000;
}

/// Calls `action` with the `std::type_identity` of the class of `kind`, which must have one.
decltype(auto) withClassOf(GeometryType kind, auto action) {
    switch (kind) {
        case POINT: return action(std::type_identity<Point>());
        case LINESTRING: return action(std::type_identity<LineString>());
        case POLYGON: return action(std::type_identity<Polygon>());
        case MULTIPOINT: return action(std::type_identity<MultiPoint>());
        case MULTILINESTRING: return action(std::type_identity<MultiLineString>());
        case MULTIPOLYGON: return action(std::type_identity<MultiPolygon>());
        // Takes any other value as well, so a code from outside must pass hasClass() first.
        default: return action(std::type_identity<GeometryCollection>());
    }
}

/// Calls `action` with the geometry as its own class.
template <class Base>
decltype(auto) visit(Base& geometry, auto action) {
    // The cast relies on getBaseType() naming the real class of the object.
    return withClassOf(geometry.getBaseType(), [&]<class T>(std::type_identity<T>) {
        return action(
            static_cast<std::conditional_t<std::is_const_v<Base>, const T, T>&>(geometry));
    });
}

inline std::unique_ptr<Geometry> createGeometry(GeometryType kind) {
    // The return type is spelled out because each class would otherwise yield its own pointer
    // type.
    return withClassOf(kind, []<class T>(std::type_identity<T>) -> std::unique_ptr<Geometry> {
        return std::make_unique<T>();
    });
}

inline std::unique_ptr<Geometry> duplicate(const Geometry& geometry) {
    // copy() writes into an existing geometry, so one of the same class is made first.
    std::unique_ptr<Geometry> twin = createGeometry(geometry.getBaseType());
    geometry.copy(*twin);
    return twin;
}

}  // namespace quarnel::gis
