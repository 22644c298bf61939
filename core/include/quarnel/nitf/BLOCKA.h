#pragma once

#include <array>
#include <string>

#include "quarnel/gis/GeoCoordinate.h"
#include "quarnel/nitf/TypedExtension.h"

namespace quarnel::nitf {

/// Image block information (STDI-0002). A new one is valid. A setter or a record that is refused
/// changes nothing.
class QUARNEL_API BLOCKA : public TypedExtension {
public:
    static const std::string IDENTIFIER;

    BLOCKA();
    using TaggedRecordExtension::operator=;

    /// 1 to 99.
    bool setBlockInstance(unsigned int value) { return _fields.set(BLOCK_INSTANCE, value); }
    unsigned int getBlockInstance() const { return _fields.getNumber(BLOCK_INSTANCE); }
    /// Fill pixels: 0 to 99999.
    bool setNGray(unsigned int value) { return _fields.set(N_GRAY, value); }
    unsigned int getNGray() const { return _fields.getNumber(N_GRAY); }
    /// 1 to 99999.
    bool setLLines(unsigned int value) { return _fields.set(L_LINES, value); }
    unsigned int getLLines() const { return _fields.getNumber(L_LINES); }

    /// In degrees. 360, which any larger value becomes, stands for none.
    bool setLayoverAngle(unsigned int degrees) { return setAngle(LAYOVER_ANGLE, degrees); }
    unsigned int getLayoverAngle() const { return getAngle(LAYOVER_ANGLE); }
    bool setShadowAngle(unsigned int degrees) { return setAngle(SHADOW_ANGLE, degrees); }
    unsigned int getShadowAngle() const { return getAngle(SHADOW_ANGLE); }

    /// The corners, by First or Last Row and Column. One is written, with six decimals and no
    /// altitude, when it has both a latitude and a longitude.
    void setFRLCLocation(const gis::GeoCoordinate& location) { _corners[0] = location; }
    gis::GeoCoordinate getFRLCLocation() const { return _corners[0]; }
    void setLRLCLocation(const gis::GeoCoordinate& location) { _corners[1] = location; }
    gis::GeoCoordinate getLRLCLocation() const { return _corners[1]; }
    void setLRFCLocation(const gis::GeoCoordinate& location) { _corners[2] = location; }
    gis::GeoCoordinate getLRFCLocation() const { return _corners[2]; }
    void setFRFCLocation(const gis::GeoCoordinate& location) { _corners[3] = location; }
    gis::GeoCoordinate getFRFCLocation() const { return _corners[3]; }

private:
    enum FieldEnum : unsigned int {
        BLOCK_INSTANCE,
        N_GRAY,
        L_LINES,
        LAYOVER_ANGLE,
        SHADOW_ANGLE,
        RESERVED_1,
        FRLC,
        LRLC,
        LRFC,
        FRFC,
        RESERVED_2
    };
    static const FieldRow FIELDS[];

    bool setAngle(FieldEnum id, unsigned int degrees);
    unsigned int getAngle(FieldEnum id) const;

    void format(FieldWriter& out) const override;
    bool parse(FieldReader& in) override;

    /// The corners are not kept as text, which would round them.
    FieldSet _fields;
    std::array<gis::GeoCoordinate, 4> _corners;
};

}  // namespace quarnel::nitf
