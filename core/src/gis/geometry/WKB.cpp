/*
 * Converts geometries to and from well-known binary. The writer emits a byte order, a type code
 * and then the content, which visit() routes to the overload for the concrete class. The reader
 * mirrors this with readHeader(), readBody() and readContent(), and calls itself for members. Both
 * keep the current byte order as state that a nested header can change. Counts are checked against
 * the bytes left before anything is stored for them.
 */
#include "core/src/gis/geometry/WKB.h"

#include <cmath>

#include "libs/bytes/ByteWriter.h"

namespace quarnel::gis {
namespace {

constexpr std::size_t kCountSize = 4;
// No member is shorter than a header and a count, as the two doubles of a point already take more
// than a count.
constexpr std::size_t kLeastMemberSize = Geometry::WKB_HEADER_SIZE + kCountSize;

std::size_t pointSize(const Geometry& geometry) {
    return geometry.getCoordinateDimension() * sizeof(double);
}

class WKBWriter {
public:
    WKBWriter(std::vector<std::uint8_t>& output, bool isLittleEndian)
        : _output(output), _isLittleEndian(isLittleEndian) {}

    void write(const Geometry& geometry) {
        // The flag becomes the byte 1 for little-endian and 0 for big-endian, the values
        // readHeader() accepts.
        _output.push_back(_isLittleEndian);
        writeNumber<std::int32_t>(geometry.getGeometryType());
        visit(geometry, [&](const auto& concrete) { writeContent(concrete); });
    }

    bool isUniform() const { return _isUniform; }

private:
    void writeContent(const Point& point) {
        // A point has no count that could be 0, so an empty one is written as NaN throughout,
        // which the reader turns back into an empty point.
        const auto put = [&](double value) { writeNumber<double>(point.isEmpty() ? NAN : value); };
        put(point.getX());
        put(point.getY());
        if (point.is3D()) put(point.getZ());
        if (point.isMeasured()) put(point.getM());
    }

    // Points inside a line carry no header. Each writes as many values as its own variant has, so
    // part() must note one that differs from the line.
    void writeContent(const LineString& line) {
        writeNumber(line.getNumberOfPoints());
        for (unsigned int i = 0; i < line.getNumberOfPoints(); ++i) {
            writeContent(part(line, line[i]));
        }
    }

    void writeContent(const Polygon& polygon) {
        if (polygon.isEmpty()) return writeNumber(0u);
        // The count includes the exterior ring, which comes first; rings have a count of points
        // but no header.
        writeNumber(1 + polygon.getNumberOfInteriorRings());
        writeContent(part(polygon, polygon.getExteriorRing()));
        for (unsigned int i = 0; i < polygon.getNumberOfInteriorRings(); ++i) {
            writeContent(part(polygon, polygon.getInteriorRing(i)));
        }
    }

    // Each member states its own byte order. Only a mixed collection passes its order on. Lines and
    // polygons may also differ in variant: text without a "Z" leaves the whole two-dimensional.
    void writeContent(const MultiGeometry& geometry) {
        // Written before the order may change below, because the count belongs to the header
        // already sent.
        writeNumber(geometry.getNumberOfGeometries());
        const GeometryType kind = geometry.getBaseType();
        const bool isMixed = kind == GEOMETRYCOLLECTION;
        const bool order = isMixed ? _isLittleEndian : std::endian::native == std::endian::little;
        for (unsigned int i = 0; i < geometry.getNumberOfGeometries(); ++i) {
            // Set again for each member, since a multi-part geometry nested in a collection may
            // have switched it to the native order.
            _isLittleEndian = order;
            const Geometry& member = geometry.getGeometry(i);
            write(isMixed || kind == MULTIPOINT ? part(geometry, member) : member);
        }
    }

    /// Passes `member` through, noting whether it fits the whole.
    template <class Member>
    const Member& part(const Geometry& whole, const Member& member) {
        // Once false it stays false, so a single misfit anywhere decides the result of writeWKB().
        _isUniform &= haveSameVariant(whole.getGeometryType(), member.getGeometryType());
        return member;
    }

    // The type of the argument fixes the number of bytes, so counts must be passed as four-byte
    // integers.
    template <class T>
    void writeNumber(T value) {
        if (_isLittleEndian) {
            bytes::LittleEndianWriter(_output).write(value);
        } else {
            bytes::ByteWriter(_output).write(value);
        }
    }

    std::vector<std::uint8_t>& _output;
    bool _isLittleEndian;
    bool _isUniform = true;
};

}  // namespace

bool writeWKB(const Geometry& geometry, bool isLittleEndian, std::vector<std::uint8_t>& output) {
    WKBWriter writer(output, isLittleEndian);
    writer.write(geometry);
    // The bytes have been appended even when this is false, so the caller has to discard them
    // itself.
    return writer.isUniform();
}

template <class T>
T WKBReader::readNumber() {
    if (!_isLittleEndian) return _reader.read<T>();
    // Taking the bytes from _reader moves its position on, while the temporary reader merely
    // decodes them.
    return bytes::LittleEndianReader(_reader.bytes(sizeof(T))).read<T>();
}

Result WKBReader::repeat(std::size_t leastSize, auto readOne) {
    const auto count = readNumber<std::uint32_t>();
    // Dividing avoids the overflow that count * leastSize could cause. With 40 bytes left and 16
    // per item, 2 fit, so a count of 3 fails before any item is created.
    if (!_reader.ok() || count > _reader.remaining() / leastSize) return NOT_ENOUGH_DATA;
    Result result = SUCCESS;
    for (std::uint32_t i = 0; i < count && result == SUCCESS; ++i) result = readOne();
    return result;
}

// A failed header clears the geometry whatever its class. After a failed body a point keeps its
// old value, because readBody() checks its length before clearing it; other classes are emptied
// instead of being left half read.
Result WKBReader::read(Geometry& geometry) {
    GeometryType type;
    Result result = readHeader(type);
    if (result == SUCCESS) {
        result = readBody(geometry, type);
        if (geometry.getBaseType() == POINT) return result;  // it is read whole or not at all
    }
    if (result != SUCCESS) geometry.clear();
    return result;
}

Result WKBReader::readHeader(GeometryType& type) {
    if (_reader.remaining() < Geometry::WKB_HEADER_SIZE) return NOT_ENOUGH_DATA;
    const std::uint8_t order = _reader.u8();
    if (order > 1) return INVALID_DATA;
    // Must precede the type, which is already in this order. It need not be restored after a
    // member, because the enclosing geometry has read its count by then and the next member brings
    // its own header.
    _isLittleEndian = order == 1;
    type = static_cast<GeometryType>(readNumber<std::int32_t>());
    return SUCCESS;
}

Result WKBReader::readBody(Geometry& geometry, GeometryType type) {
    const GeometryType kind = geometry.getBaseType();
    if (!isVariantOf(type, kind)) {
        const bool isUnsupported = kind == POINT || kind == POLYGON || kind == GEOMETRYCOLLECTION;
        return isUnsupported ? UNSUPPORTED_TYPE : INVALID_DATA;
    }
    // Each flag adds 1, so a POINT_ZM has 4 coordinates and needs 32 bytes.
    const std::size_t coordinates = 2 + Geometry::is3D(type) + Geometry::isMeasured(type);
    if (kind == POINT && _reader.remaining() < coordinates * sizeof(double)) return NOT_ENOUGH_DATA;

    geometry.clear();
    // Set before the content is read, as readContent() takes the number of values per point from
    // it.
    geometry._type = type;
    return visit(geometry, [&](auto& concrete) { return readContent(concrete); });
}

Result WKBReader::readContent(Point& point) {
    const auto x = readNumber<double>();
    const auto y = readNumber<double>();
    // Height and measure are read before the test for NaN, so that an empty point is consumed
    // whole and the next item starts at the right byte.
    const double z = point.is3D() ? readNumber<double>() : 0;
    const double m = point.isMeasured() ? readNumber<double>() : 0;
    if (std::isnan(x) && std::isnan(y)) return SUCCESS;  // stays empty

    point.set(x, y);
    if (point.is3D()) point.setZ(z);
    if (point.isMeasured()) point.setM(m);
    return SUCCESS;
}

Result WKBReader::readContent(LineString& line) {
    return repeat(pointSize(line), [&] {
        Point& point = line._points.emplace_back();
        // The point has no header of its own, so it must get its variant from the line before its
        // values are read.
        point._type = line.getPointSubtype();
        return readContent(point);
    });
}

Result WKBReader::readContent(Polygon& polygon) {
    // A ring may state 0 points, so a count is all that can be asked of each one here; readBody()
    // checks the points of the ring.
    return repeat(kCountSize, [&] {
        LineString& ring =
            polygon.isEmpty() ? polygon._exteriorRing : polygon._interiorRings.emplace_back();
        const Result result = readBody(ring, polygon.getLineStringSubtype());
        return result == SUCCESS && !ring.isClosed() ? INVALID_DATA : result;
    });
}

template <class Member>
Result WKBReader::readContent(MultiGeometryOf<Member>& geometry) {
    // The member is stored first and filled in place; when it fails, read() clears the whole
    // geometry.
    return repeat(kLeastMemberSize, [&] { return read(geometry._members.emplace_back()); });
}

Result WKBReader::readContent(GeometryCollection& collection) {
    // The outermost collection counts as 1, so 64 levels pass and the 65th is INVALID_DATA.
    if (++_nesting > kMaxNesting) return INVALID_DATA;
    const Result result = repeat(kLeastMemberSize, [&] { return readMember(collection); });
    --_nesting;
    return result;
}

Result WKBReader::readMember(GeometryCollection& collection) {
    GeometryType type;
    if (const Result result = readHeader(type); result != SUCCESS) return result;
    const GeometryType kind = Geometry::getBaseType(type);
    // Needed before createGeometry(), which would make a collection out of a kind without a class.
    if (!hasClass(kind)) return UNRECOGNIZED_TYPE;
    if (!haveSameVariant(type, collection.getGeometryType())) return INVALID_DATA;
    // The collection owns the new member before it is read, and the reference from add() stays
    // valid while the member fills.
    return readBody(collection.add(createGeometry(kind)), type);
}

}  // namespace quarnel::gis
