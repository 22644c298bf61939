#pragma once

#include <span>

#include "core/src/gis/geometry/Kinds.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::gis {

/// Reads well-known binary (ISO 19125-1, 8.2).
class WKBReader {
public:
    explicit WKBReader(std::span<const std::uint8_t> data) : _reader(data) {}

    Result read(Geometry& geometry);
    Result readHeader(GeometryType& type);
    std::size_t position() const { return _reader.position(); }

private:
    Result readBody(Geometry& geometry, GeometryType type);
    Result readContent(Point& point);
    Result readContent(LineString& line);
    Result readContent(Polygon& polygon);
    template <class Member>
    Result readContent(MultiGeometryOf<Member>& geometry);
    Result readContent(GeometryCollection& collection);
    Result readMember(GeometryCollection& collection);

    /// Reads a count, and calls `readOne` so often. `leastSize` is what each will consume.
    Result repeat(std::size_t leastSize, auto readOne);

    template <class T>
    T readNumber();

    bytes::ByteReader _reader;
    bool _isLittleEndian = false;  ///< As the latest header says.
    int _nesting = 0;
};

/// Appends well-known binary. False when the variants of its parts do not fit together.
bool writeWKB(const Geometry& geometry, bool isLittleEndian, std::vector<std::uint8_t>& output);

}  // namespace quarnel::gis
