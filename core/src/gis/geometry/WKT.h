#pragma once

#include <optional>
#include <string_view>

#include "core/src/gis/geometry/Kinds.h"

namespace quarnel::gis {

/// Reads well-known text (ISO 19125-1, 7.2), whatever its case.
class WKTReader {
public:
    struct Keyword {
        GeometryType type;
        bool isEmpty;
    };

    explicit WKTReader(std::string_view text) : _text(text) {}

    /// A failure leaves the position at the start of the body, or of the text if it has none.
    Result read(Geometry& geometry);
    /// A name with its Z, M and EMPTY, each after a single blank.
    std::optional<Keyword> readKeyword();
    std::size_t position() const { return _position; }

private:
    Result readBody(Geometry& geometry, Keyword keyword);
    Result readContent(Point& point);
    Result readContent(LineString& line);
    Result readContent(Polygon& polygon);
    Result readContent(MultiPoint& points);
    template <class Member>
    Result readContent(MultiGeometryOf<Member>& geometry);
    Result readContent(GeometryCollection& collection);

    /// Appends a list of coordinate tuples. Under a plain `POINT`, the first sets the variant.
    Result readPoints(std::vector<Point>& points, GeometryType pointType);

    /// Reads "EMPTY", or parenthesised items between commas. `atEnd` is the result where the text
    /// ends too early.
    Result readList(Result atEnd, auto readItem);

    /// A delimiter, or all up to the next one, trimmed and in upper case. Empty at the end.
    std::string readToken();

    std::string_view _text;
    std::size_t _position = 0;
    int _nesting = 0;
};

std::string writeWKT(const Geometry& geometry, unsigned int precision, bool iso);

}  // namespace quarnel::gis
