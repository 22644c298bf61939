/*
 * Takes an MGRS text apart into grid zone, square and two offsets in metres. set() works on a view
 * of _text and cuts off each part as it is read, and the getters hand out a part only if it is
 * set. A text may stop after the zone or after the square.
 */
#include "quarnel/gis/MGRSCoordinate.h"

#include <string_view>

#include "core/src/gis/coordinates/CopyIf.h"

namespace quarnel::gis {
namespace {

constexpr std::string_view kDigits = "0123456789";

bool isLetter(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

/// The digits of an MGRS offset are the leading ones of a five-digit number of metres.
unsigned int metresInSquare(std::string_view digits) {
    unsigned int metres = 0;
    // Runs through all places however few digits there are, so "48" becomes 48000.
    for (std::size_t i = 0; i < MGRSCoordinate::PRECISION_1M; ++i) {
        metres = metres * 10 + (i < digits.size() ? digits[i] - '0' : 0);
    }
    return metres;
}

}  // namespace

bool MGRSCoordinate::set(const std::string& text) {
    // Two zone digits, three letters and ten offset digits.
    constexpr std::size_t kLongestText = 15;
    constexpr std::size_t kMostZoneDigits = 2;

    const std::size_t first = text.find_first_not_of(' ');
    std::string trimmed;  // A copy, since `text` may be our own.
    if (first != text.npos) trimmed = text.substr(first, text.find_last_not_of(' ') + 1 - first);
    // Drops the parts of an earlier text, which would otherwise outlive an early return below.
    clear();
    _text = std::move(trimmed);
    if (_text.size() > kLongestText) return false;

    std::string_view rest = _text;
    const std::size_t zoneDigits = rest.find_first_not_of(kDigits);
    // With nothing but digits zoneDigits is npos, and the first test returns before it can serve
    // as an index.
    if (zoneDigits > kMostZoneDigits || !isLetter(rest[zoneDigits])) return false;
    _gridZone = rest.substr(0, zoneDigits + 1);
    rest.remove_prefix(_gridZone.size());
    if (rest.empty()) return true;

    if (rest.size() < 2 || !isLetter(rest[0]) || !isLetter(rest[1])) return false;
    _squareId = rest.substr(0, 2);
    rest.remove_prefix(2);

    const std::size_t digits = rest.size() / 2;
    // Both offsets need the same number of digits, five at most.
    if (rest.size() % 2 != 0 || digits > PRECISION_1M) return false;
    // metresInSquare() subtracts '0' without looking, so other characters have to be stopped here.
    if (rest.find_first_not_of(kDigits) != rest.npos) return false;
    _precision = static_cast<PrecisionEnum>(digits);
    // "31UDQ48251193" gives 48250 and 11930, with a precision of 4.
    _easting = metresInSquare(rest.substr(0, digits));
    _northing = metresInSquare(rest.substr(digits));
    return true;
}

bool MGRSCoordinate::getGridZone(std::string& gridZone) const {
    return copyIf(isZoneSet(), gridZone, _gridZone);
}

bool MGRSCoordinate::getSquareId(std::string& squareId) const {
    return copyIf(isSquareIdSet(), squareId, _squareId);
}

bool MGRSCoordinate::getEasting(unsigned int& easting) const {
    return copyIf(isEastingSet(), easting, _easting);
}

bool MGRSCoordinate::getNorthing(unsigned int& northing) const {
    return copyIf(isNorthingSet(), northing, _northing);
}

bool MGRSCoordinate::get(std::string& gridZone, std::string& squareId, unsigned int& easting,
                         unsigned int& northing, PrecisionEnum& precision) const {
    return copyIf(isEastingSet(), precision, _precision) && getGridZone(gridZone) &&
           getSquareId(squareId) && getEasting(easting) && getNorthing(northing);
}

}  // namespace quarnel::gis
