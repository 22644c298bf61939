/*
 * Converts geometries to and from well-known text. The writer puts down a keyword and then nested
 * lists, while the reader splits the text into tokens and follows the same nesting through
 * readBody() and readList(). Where the keyword names no variant, the number of values in the first
 * tuple settles it, and the enclosing geometry adopts the result. The reader's position in the
 * text is shared by all of its methods, so they must consume tokens in strict order.
 */
#include "core/src/gis/geometry/WKT.h"

#include <clocale>
#include <cstdlib>
#include <map>
#include <sstream>
#include <utility>

#include "quarnel/base/StringUtilities.h"

namespace quarnel::gis {
namespace {

// Brackets end a token too, but no rule accepts them, so one in place of a parenthesis gives
// INVALID_DATA.
constexpr std::string_view kDelimiters = "(),[]";
constexpr const char* kWhiteSpace = StringUtilities::WHITE_SPACE;

/// Up to four numbers from the start of the text. One beyond the range of a double counts too.
std::size_t readNumbers(const std::string& text, std::array<double, 4>& values) {
    // With its own locale, strtod_l() expects a decimal point even where the program's locale uses
    // a comma. It is created once and kept.
    static const locale_t classic = newlocale(LC_ALL_MASK, "C", nullptr);
    std::size_t count = 0;
    for (const char* next = text.c_str(); count < values.size(); ++count) {
        char* end = nullptr;
        values[count] = strtod_l(next, &end, classic);
        // Nothing was converted, which means the end of the text or something that is no number.
        if (end == next) break;
        next = end;
    }
    return count;
}

/// The variant that the number of values suggests, where three mean a height unless `isMeasured`.
std::optional<Point> readTuple(const std::string& text, bool isMeasured) {
    std::array<double, 4> values{};
    const std::size_t count = readNumbers(text, values);
    if (count < 2) return std::nullopt;
    Point point(values[0], values[1]);
    if (count == 4 || (count == 3 && !isMeasured)) point.setZ(values[2]);
    // With "1 2 5" and isMeasured the measure is values[2], with "1 2 3 5" it is values[3]; count
    // - 1 covers both.
    if (count == 4 || (count == 3 && isMeasured)) point.setM(values[count - 1]);
    return point;
}

class WKTWriter {
public:
    WKTWriter(unsigned int precision, bool iso) : _iso(iso) {
        constexpr unsigned int kAllDigits = 800;  // more than any double has
        _text.exceptions(std::ios::badbit);  // Or a lack of memory would only cut the text short.
        _text.imbue(std::locale::classic());
        // The stream uses its default notation, so the precision counts significant digits, not
        // decimals.
        _text.precision(std::min(precision, kAllDigits));
    }

    // The keyword is passed in because it may name just the base type while the tuples still carry
    // heights or measures.
    void write(const Geometry& geometry, GeometryType keyword) {
        _text << Geometry::getGeometryName(keyword);
        writeBody(geometry);
    }

    std::string text() const { return _text.str(); }

private:
    void writeBody(const Geometry& geometry) {
        // Empty geometries must be caught here, because writeList() with a count of 0 would write
        // a lone closing parenthesis.
        if (geometry.isEmpty()) {
            _text << " EMPTY";
        } else {
            visit(geometry, [&](const auto& concrete) { writeContent(concrete); });
        }
    }

    void writeContent(const Point& point) {
        writeList(1, [&](unsigned int) { writeTuple(point, point); });
    }

    void writeContent(const LineString& line) {
        writeList(line.getNumberOfPoints(), [&](unsigned int i) { writeTuple(line[i], line); });
    }

    void writeContent(const Polygon& polygon) {
        writeList(1 + polygon.getNumberOfInteriorRings(), [&](unsigned int i) {
            // Item 0 is the exterior ring, so interior rings are shifted by one.
            writeBody(i == 0 ? polygon.getExteriorRing() : polygon.getInteriorRing(i - 1));
        });
    }

    void writeContent(const MultiGeometry& geometry) {
        writeList(geometry.getNumberOfGeometries(),
                  [&](unsigned int i) { writeBody(geometry.getGeometry(i)); });
    }

    // Unlike other members, those of a collection need a keyword each. The previous setting comes
    // back afterwards.
    void writeContent(const GeometryCollection& collection) {
        const bool iso = std::exchange(_iso, true);  // as the full keywords of the members ask
        writeList(collection.getNumberOfGeometries(), [&](unsigned int i) {
            const Geometry& member = collection.getGeometry(i);
            write(member, member.getGeometryType());
        });
        _iso = iso;
    }

    // The owner decides how many values appear, so all tuples of a line have the same length even
    // if a point differs in variant.
    void writeTuple(const Point& point, const Geometry& owner) {
        _text << point.getX() << ' ' << point.getY();
        if (owner.is3D()) {
            _text << ' ' << point.getZ();
        } else if (owner.isMeasured() && !_iso) {
            // Without ISO keywords, three values would be read back as a height. A point (1, 2)
            // with measure 5 is therefore written as "1 2 0 5".
            _text << " 0";
        }
        if (owner.isMeasured()) _text << ' ' << point.getM();
    }

    void writeList(unsigned int count, auto writeItem) {
        for (unsigned int i = 0; i < count; ++i) {
            _text << (i == 0 ? '(' : ',');
            writeItem(i);
        }
        _text << ')';
    }

    std::ostringstream _text;
    bool _iso;
};

}  // namespace

std::string writeWKT(const Geometry& geometry, unsigned int precision, bool iso) {
    WKTWriter writer(precision, iso);
    writer.write(geometry, iso ? geometry.getGeometryType() : geometry.getBaseType());
    return writer.text();
}

// Accepts EMPTY, or a parenthesis with at least one item and commas between items. `atEnd` is
// returned when the text stops where a token of the list itself is due; any other wrong token is
// INVALID_DATA.
Result WKTReader::readList(Result atEnd, auto readItem) {
    const auto unexpected = [&](const std::string& token) {
        return token.empty() ? atEnd : INVALID_DATA;
    };
    std::string token = readToken();
    if (token == "EMPTY") return SUCCESS;
    if (token != "(") return unexpected(token);
    do {
        if (const Result result = readItem(); result != SUCCESS) return result;
        token = readToken();
    } while (token == ",");
    return token == ")" ? SUCCESS : unexpected(token);
}

Result WKTReader::read(Geometry& geometry) {
    const std::optional<Keyword> keyword = readKeyword();
    // After a failure the position returns to just behind the keyword, or to 0 if the keyword was
    // unknown or included EMPTY.
    const std::size_t bodyStart = keyword && !keyword->isEmpty ? _position : 0;
    const Result result = keyword ? readBody(geometry, *keyword) : UNRECOGNIZED_TYPE;
    if (result != SUCCESS) {
        geometry.clear();
        _position = bodyStart;
    }
    return result;
}

std::optional<WKTReader::Keyword> WKTReader::readKeyword() {
    static const auto keywords = [] {
        std::map<std::string, Keyword> table;
        for (const int variant : {GEOMETRY, GEOMETRY_Z, GEOMETRY_M, GEOMETRY_ZM}) {
            for (int kind = POINT; kind <= GEOMETRYCOLLECTION; ++kind) {
                const auto type = static_cast<GeometryType>(variant + kind);
                table[Geometry::getGeometryName(type)] = {type, false};
                // readToken() splits at delimiters and not at spaces, so "POINT EMPTY" arrives as
                // a single token and needs an entry of its own.
                table[Geometry::getGeometryName(type) + " EMPTY"] = {type, true};
            }
        }
        return table;
    }();
    const auto entry = keywords.find(readToken());
    return entry == keywords.end() ? std::nullopt : std::optional(entry->second);
}

Result WKTReader::readBody(Geometry& geometry, Keyword keyword) {
    geometry.clear();
    // The type must be set before the content, since readContent() derives the expected variant of
    // the parts from it.
    if (!geometry.setGeometrySubtype(keyword.type)) return UNSUPPORTED_TYPE;
    if (keyword.isEmpty) return SUCCESS;
    return visit(geometry, [&](auto& concrete) { return readContent(concrete); });
}

Result WKTReader::readContent(Point& point) {
    std::vector<Point> points;
    const Result result = readPoints(points, point.getGeometryType());
    if (result != SUCCESS) return result;
    // The list may hold any number of tuples, but "POINT(1 2, 3 4)" is not a point, and neither is
    // a list without tuples.
    if (points.size() != 1) return INVALID_DATA;
    point = points.front();
    return SUCCESS;
}

Result WKTReader::readContent(LineString& line) {
    const Result result = readPoints(line._points, line.getPointSubtype());
    // The tuples may have settled a variant the keyword did not state: "LINESTRING(1 2 3, 4 5 6)"
    // becomes a line with heights.
    if (!line.isEmpty()) line.adoptVariant(line[0]);
    return result;
}

Result WKTReader::readContent(Polygon& polygon) {
    bool isFirst = true;
    const Result result = readList(INVALID_DATA, [&] {
        // A flag picks the exterior instead of isEmpty(), so a first ring given as EMPTY still
        // takes that place and the next one is interior.
        LineString& ring = std::exchange(isFirst, false) ? polygon._exteriorRing
                                                         : polygon._interiorRings.emplace_back();
        return readBody(ring, {polygon.getLineStringSubtype(), false});
    });
    if (!polygon.isEmpty()) polygon.adoptVariant(polygon._exteriorRing);
    return result;
}

// Each member has its own parentheses, as in "MULTIPOINT((1 2), (3 4))", so readPoints() runs once
// for each and appends to the same vector.
Result WKTReader::readContent(MultiPoint& points) {
    const Result result = readList(
        NOT_ENOUGH_DATA, [&] { return readPoints(points._members, points.getPointSubtype()); });
    if (!points.isEmpty()) points.adoptVariant(points[0]);
    return result;
}

template <class Member>
Result WKTReader::readContent(MultiGeometryOf<Member>& geometry) {
    return readList(INVALID_DATA, [&] {
        Member& member = geometry._members.emplace_back();
        // Members have no keyword here, so their type comes from the variant of the whole.
        return readBody(member, {geometry.getSubtypeOf(member.getBaseType()), false});
    });
}

Result WKTReader::readContent(GeometryCollection& collection) {
    // Counts as in the binary reader: the limit applies to collections inside collections, the one
    // kind that can recurse without end.
    if (++_nesting > kMaxNesting) return INVALID_DATA;
    const Result result = readList(INVALID_DATA, [&] {
        const std::optional<Keyword> keyword = readKeyword();
        if (!keyword) return UNRECOGNIZED_TYPE;
        // Any keyword in the table has a class, so createGeometry() needs no further check.
        return readBody(collection.add(createGeometry(Geometry::getBaseType(keyword->type))),
                        *keyword);
    });
    --_nesting;
    return result;
}

Result WKTReader::readPoints(std::vector<Point>& points, GeometryType pointType) {
    const bool isMeasured = pointType == POINT_M;
    // A plain POINT leaves the variant open until the first tuple. After that "(1 2 3, 4 5)"
    // fails, because the second tuple lacks the height.
    bool isSettled = pointType != POINT;
    return readList(NOT_ENOUGH_DATA, [&] {
        const std::optional<Point> point = readTuple(readToken(), isMeasured);
        if (!point || (isSettled && point->getGeometryType() != pointType)) return INVALID_DATA;
        pointType = point->getGeometryType();
        isSettled = true;
        points.push_back(*point);
        return SUCCESS;
    });
}

// An empty token means the end of the text. For "linestring (1 2, 3 4)" the tokens are
// "LINESTRING", "(", "1 2", ",", "3 4" and ")", so a tuple stays in one piece.
std::string WKTReader::readToken() {
    const std::size_t start =
        std::min(_text.find_first_not_of(kWhiteSpace, _position), _text.size());
    const std::size_t delimiter = _text.find_first_of(kDelimiters, start);
    // A delimiter is a token by itself; other text runs up to the next delimiter, which is left
    // for the next call.
    _position = delimiter == start ? start + 1 : std::min(delimiter, _text.size());
    const std::string token(_text.substr(start, _position - start));
    return StringUtilities::toUppercase(StringUtilities::trimRight(token));
}

}  // namespace quarnel::gis
