#include "quarnel/nitf/BLOCKA.h"

#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {
namespace {

constexpr char kTag[] = "BLOCKA";
constexpr unsigned int kRecordLength = 123;
constexpr unsigned int kLocationWidth = 21;
constexpr unsigned int kFullCircle = 360;
constexpr char kNoAngle[] = "   ";

/// Degrees, two digits of minutes and five characters of seconds, after the hemisphere's letter.
std::optional<double> readSexagesimal(FieldReader& in, std::string_view hemispheres,
                                      unsigned int degreesWidth, unsigned int limit) {
    const std::size_t hemisphere = hemispheres.find(in.text(1));
    const std::uint64_t degrees = in.count(degreesWidth);
    const std::uint64_t minutes = in.count(2);
    const double seconds = parseDecimal(in.text(5)).value_or(-1);
    if (hemisphere > 1 || degrees >= limit || minutes >= 60 || seconds < 0 || seconds >= 60) {
        return std::nullopt;
    }
    return (hemisphere == 0 ? 1 : -1) * (degrees + minutes / 60.0 + seconds / 3600);
}

bool parseLocation(gis::GeoCoordinate& location, const std::string& text) {
    location.clear();
    if (validate(text, Parser::isAllSpaces)) return true;
    FieldReader in(text);
    const bool isDecimal = text[0] != 'N' && text[0] != 'S';
    const auto latitude = isDecimal ? parseDecimal(in.text(10)) : readSexagesimal(in, "NS", 2, 90);
    const auto longitude =
        isDecimal ? parseDecimal(in.text(11)) : readSexagesimal(in, "EW", 3, 180);
    return latitude && longitude && location.set(*latitude, *longitude);
}

std::string formatLocation(const gis::GeoCoordinate& location) {
    if (!location.isLatitudeSet() || !location.isLongitudeSet()) {
        return std::string(kLocationWidth, ' ');
    }
    return formatFixed(location.getLatitude(), 10, 6, true) +
           formatFixed(location.getLongitude(), 11, 6, true);
}

}  // namespace

const std::string BLOCKA::IDENTIFIER = kTag;

constinit const FieldRow BLOCKA::FIELDS[] = {
    {BLOCK_INSTANCE, count(2, 1, 99).initially("1")},
    {N_GRAY, count(5, 0, 99999)},
    {L_LINES, count(5, 1, 99999).initially("1")},
    {LAYOVER_ANGLE, exactly(3).initially(kNoAngle)},
    {SHADOW_ANGLE, exactly(3).initially(kNoAngle)},
    {RESERVED_1, exactly(16).initially("                ")},
    {FRLC, exactly(kLocationWidth)},
    {LRLC, exactly(kLocationWidth)},
    {LRFC, exactly(kLocationWidth)},
    {FRFC, exactly(kLocationWidth)},
    {RESERVED_2, exactly(5).initially("010.0")},
};

BLOCKA::BLOCKA() : TypedExtension(kTag, kRecordLength, kRecordLength), _fields(FIELDS) {}

bool BLOCKA::setAngle(FieldEnum id, unsigned int degrees) {
    return _fields.set(id, degrees < kFullCircle ? formatInteger(degrees, 3) : kNoAngle);
}

unsigned int BLOCKA::getAngle(FieldEnum id) const {
    return _fields.getBytes(id) == kNoAngle ? kFullCircle : _fields.getNumber(id);
}

void BLOCKA::format(FieldWriter& out) const {
    _fields.write(out, BLOCK_INSTANCE, RESERVED_1);
    for (const gis::GeoCoordinate& corner : _corners) {
        out.text(formatLocation(corner), kLocationWidth);
    }
    _fields.write(out, RESERVED_2, RESERVED_2);
}

bool BLOCKA::parse(FieldReader& in) {
    BLOCKA read;
    if (!read._fields.read(in)) return false;
    for (unsigned int corner = 0; corner < _corners.size(); ++corner) {
        if (!parseLocation(read._corners[corner], read._fields.getBytes(FRLC + corner))) {
            return false;
        }
    }
    for (const FieldEnum id : {LAYOVER_ANGLE, SHADOW_ANGLE}) {
        const std::string& text = read._fields.getBytes(id);
        if (text != kNoAngle && !validate(text, Parser::isBCS_N_POS_INT_Sign)) return false;
    }
    for (const FieldEnum id : {BLOCK_INSTANCE, N_GRAY, L_LINES}) {
        _fields.store(id, read._fields.getBytes(id));
    }
    for (const FieldEnum id : {LAYOVER_ANGLE, SHADOW_ANGLE}) setAngle(id, read.getAngle(id));
    _corners = read._corners;
    return true;
}

}  // namespace quarnel::nitf
