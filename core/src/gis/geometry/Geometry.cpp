/*
 * Names geometry types and converts geometries to and from WKB and WKT, leaving the formats
 * themselves to separate readers and writers. Imports pass through one helper, which refuses to
 * work before initialize has been called and turns a failed allocation into a result code. Exports
 * need initialize too, and build the complete output in temporary storage before a raw array or a
 * Buffer receives it.
 */
#include "quarnel/gis/Geometry.h"

#include <atomic>

#include "core/src/gis/geometry/WKB.h"
#include "core/src/gis/geometry/WKT.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/Logger.h"

namespace quarnel::gis {
namespace {

// Indexed by base type, so the order has to match the enumeration.
constexpr const char* kNames[] = {"GEOMETRY",
                                  "POINT",
                                  "LINESTRING",
                                  "POLYGON",
                                  "MULTIPOINT",
                                  "MULTILINESTRING",
                                  "MULTIPOLYGON",
                                  "GEOMETRYCOLLECTION",
                                  "CIRCULARSTRING",
                                  "COMPOUNDCURVE",
                                  "CURVEPOLYGON",
                                  "MULTICURVE",
                                  "MULTISURFACE",
                                  "CURVE",
                                  "SURFACE",
                                  "POLYHEDRALSURFACE",
                                  "TIN",
                                  "TRIANGLE"};
// Indexed by type / GEOMETRY_Z, so the order has to follow that of the Z, M and ZM types.
constexpr const char* kVariantSuffixes[] = {"", " Z", " M", " ZM"};

constexpr unsigned int kFirstPeekLength = 256;

// Atomic, as one thread may initialize while others import.
std::atomic<bool> initialized = false;

std::span<const std::uint8_t> asBytes(const std::string& text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

/// `length` becomes the position at which the reader stopped.
Result import(Geometry& geometry, auto reader, std::size_t& length) {
    if (!initialized) return NOT_INITIALIZED;
    try {
        const Result result = reader.read(geometry);
        length = reader.position();
        return result;
    } catch (const std::bad_alloc&) {
        // The reader may have filled part of the geometry before memory ran out.
        geometry.clear();
        return OUT_OF_MEMORY;
    }
}

/// Neither form states its length. Reading from a window that doubles until the geometry fits
/// keeps the cost of a buffer full of geometries linear.
Result importFromBuffer(Geometry& geometry, Buffer& buffer, auto makeReader) {
    // A geometry of 700 bytes in a long buffer is tried at 256, 512 and 1,024 bytes, 1,792 in all,
    // however much follows it.
    for (std::uint64_t wanted = kFirstPeekLength;; wanted *= 2) {
        const auto size =
            static_cast<unsigned int>(std::min<std::uint64_t>(wanted, buffer.getLength()));
        std::string window;
        if (size != 0 && buffer.peek(window, size) != static_cast<std::int64_t>(size)) {
            geometry.clear();
            return READ_ERROR;
        }
        std::size_t length = 0;
        const Result result = import(geometry, makeReader(window), length);
        // A failure may just mean that the window cut the geometry off, and a success that ends
        // exactly at the window's edge might have gone on. Both are tried again until the window
        // holds the whole buffer.
        if (size == buffer.getLength() || (result == SUCCESS && length < size)) {
            // The buffer moves on success alone, by the number of bytes the reader used.
            if (result == SUCCESS) buffer.seek(static_cast<unsigned int>(length), true);
            return result;
        }
    }
}

bool append(Buffer& buffer, std::span<const std::uint8_t> data) {
    // A partial write counts as a failure.
    return buffer.write(data.data(), static_cast<unsigned int>(data.size())) == std::ssize(data);
}

}  // namespace

bool Geometry::initialize() {
    initialized = true;
    return true;
}

std::string Geometry::getGeometryName(GeometryTypeEnum type) {
    // Checked before the tables are indexed; a type outside them gets an empty name.
    if (type < GEOMETRY || type > TRIANGLE_ZM || getBaseType(type) > TRIANGLE) return {};
    return std::string(kNames[getBaseType(type)]) + kVariantSuffixes[type / GEOMETRY_Z];
}

bool Geometry::getGeometryTypeFromWKT(GeometryTypeEnum& type, const Buffer& buffer) {
    std::string start;
    return buffer.peek(start, kFirstPeekLength) > 0 && getGeometryTypeFromWKT(type, start);
}

bool Geometry::getGeometryTypeFromWKT(GeometryTypeEnum& type, const std::string& text) {
    return getGeometryTypeFromWKT(type, text.data(), static_cast<unsigned int>(text.size()));
}

bool Geometry::getGeometryTypeFromWKT(GeometryTypeEnum& type, const char* data,
                                      unsigned int length) {
    if (!initialized || !data) return false;
    const auto keyword = WKTReader({data, length}).readKeyword();
    // The caller's type stays as it was if no keyword was found.
    if (keyword) type = keyword->type;
    return keyword.has_value();
}

bool Geometry::getGeometryTypeFromWKB(GeometryTypeEnum& type, const Buffer& buffer) {
    unsigned char header[WKB_HEADER_SIZE];
    // The lower limit of 0 keeps a negative peek result from turning into a huge unsigned length.
    return getGeometryTypeFromWKB(type, header, std::max(buffer.peek(header, sizeof header), 0));
}

bool Geometry::getGeometryTypeFromWKB(GeometryTypeEnum& type,
                                      const std::vector<unsigned char>& data) {
    return WKBReader(data).readHeader(type) == SUCCESS;
}

bool Geometry::getGeometryTypeFromWKB(GeometryTypeEnum& type, const unsigned char* data,
                                      unsigned int length) {
    return data && WKBReader({data, length}).readHeader(type) == SUCCESS;
}

Geometry::~Geometry() = default;

Geometry* Geometry::clone() const {
    // Ownership is released here, so the caller has to delete the copy.
    return checks::guarded([this] { return duplicate(*this).release(); });
}

// The variants may differ, say a POINT_Z copied to a POINT, but the base types must match: the
// cast below relies on both objects being of the same class.
bool Geometry::copy(Geometry& target) const {
    if (target.getBaseType() != getBaseType()) return false;
    visit(target, [&]<class T>(T& concrete) { concrete = static_cast<const T&>(*this); });
    return true;
}

// A POINT may become a POINT_ZM but not a LINESTRING, since an object cannot change its class.
bool Geometry::setGeometrySubtype(GeometryTypeEnum subtype) {
    if (!isVariantOf(subtype, getBaseType())) return false;
    _type = subtype;
    alignMembers();
    return true;
}

Result Geometry::importFromWKB(const unsigned char*& next, const unsigned char* data, int length) {
    // Null data or a negative length counts as no bytes.
    const std::size_t available = data ? std::max(length, 0) : 0;
    std::size_t consumed = 0;
    const Result result = import(*this, WKBReader({data, available}), consumed);
    // Set on success alone, so a caller must not rely on it after a failure.
    if (result == SUCCESS) next = data + consumed;
    return result;
}

Result Geometry::importFromWKB(const unsigned char* data, int length) {
    const unsigned char* next;
    return importFromWKB(next, data, length);
}

Result Geometry::importFromWKB(const std::vector<unsigned char>& data) {
    std::size_t consumed;
    return import(*this, WKBReader(data), consumed);
}

Result Geometry::importFromWKB(Buffer& buffer) {
    return importFromBuffer(*this, buffer,
                            [](const std::string& data) { return WKBReader(asBytes(data)); });
}

Result Geometry::importFromWKT(const char*& next, const char* data, unsigned int length) {
    std::size_t consumed = 0;
    const Result result = import(*this, WKTReader({data, data ? length : 0}), consumed);
    // Unlike the WKB form, this sets the pointer on failure too: to where the reader stopped, or
    // to the start of the data if the import ended before that was known.
    next = data + consumed;
    return result;
}

Result Geometry::importFromWKT(const std::string& text) {
    std::size_t consumed;
    return import(*this, WKTReader(text), consumed);
}

Result Geometry::importFromWKT(Buffer& buffer) {
    return importFromBuffer(*this, buffer, [](const std::string& text) { return WKTReader(text); });
}

// Writes everything out to measure it, so it costs about as much as an export. Byte order does not
// change the size.
unsigned int Geometry::getWKBSize() const {
    std::vector<unsigned char> data;
    writeWKB(*this, true, data);
    return static_cast<unsigned int>(data.size());
}

// The array is left untouched if the output does not fit. On success the pointer ends up just past
// the last byte written.
bool Geometry::exportToWKB(const unsigned char*& next, unsigned char* data, unsigned int length,
                           EndianEnum endian) const {
    std::vector<unsigned char> written;
    if (!data || !exportToWKB(written, endian) || written.size() > length) return false;
    next = std::ranges::copy(written, data).out;
    return true;
}

bool Geometry::exportToWKB(Buffer& buffer, EndianEnum endian) const {
    std::vector<unsigned char> written;
    return exportToWKB(written, endian) && append(buffer, written);
}

bool Geometry::exportToWKB(std::vector<unsigned char>& data, EndianEnum endian) const {
    if (!initialized) return false;
    data.clear();
    try {
        if (writeWKB(*this, endian != MemoryUtilities::ENDIAN_BIG, data)) return true;
    } catch (const std::bad_alloc&) {
        Logger::log("Geometry", "exportToWKB",
                    "Memory allocation failed: " + std::to_string(data.size()));
    }
    // A failed export leaves no partial output behind.
    data.clear();
    return false;
}

bool Geometry::exportToWKT(std::string& text, unsigned int precision, bool iso) const {
    if (!initialized) return false;
    // The text is assigned after writeWKT has returned, so an exception there leaves the old text
    // in place.
    return checks::guarded([&] { text = writeWKT(*this, precision, iso); });
}

bool Geometry::exportToWKT(Buffer& buffer, unsigned int precision, bool iso) const {
    std::string text;
    return exportToWKT(text, precision, iso) && append(buffer, asBytes(text));
}

}  // namespace quarnel::gis
