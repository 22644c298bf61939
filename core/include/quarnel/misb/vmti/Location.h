/*
 * Names the nine fields of a target's position and forwards each accessor to the indexed storage
 * of `KinematicPack`. Fields may be set in any order, unlike the elements of a `TruncationPack`;
 * completeness matters only when the pack is encoded. Then the coordinates, the sigmas and the
 * rhos each have to be whole or absent, and no group may follow an absent one.
 */
#pragma once

#include "quarnel/misb/vmti/KinematicPack.h"

namespace quarnel::misb {

/// A position on the earth with its uncertainty (MISB ST 0903): degrees of latitude and longitude,
/// and a height of -900 to 19000 metres.
class QUARNEL_API Location : public KinematicPack {
public:
    // Differs from the key of `Acceleration` in one byte, 0x14 against 0x16, which is enough for
    // `update` to refuse the other pack.
    static constexpr unsigned char PACK_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x05, 0x01, 0x01,
                                                   0x0E, 0x01, 0x03, 0x03, 0x14, 0x00, 0x00, 0x00};
    static constexpr unsigned int MAX_PACK_LENGTH = 22;

    // The values index the fields of the base, where each run of three is one group: 0 to 2, 3 to
    // 5 and 6 to 8.
    enum FieldEnum : unsigned int {
        LATITUDE,
        LONGITUDE,
        HEIGHT,
        SIGMA_LATITUDE,
        SIGMA_LONGITUDE,
        SIGMA_HEIGHT,
        RHO_LAT_LON,
        RHO_LAT_HT,
        RHO_LON_HT,
    };

    Location();
    // Reports no error for a bad value. A height of 20000 leaves `HEIGHT` unset, so
    // `isSet(HEIGHT)` is false and `encode` fails on the partly set first group.
    Location(double latitude, double longitude, double height, double sigmaLatitude = NOT_SET,
             double sigmaLongitude = NOT_SET, double sigmaHeight = NOT_SET,
             double rhoLatLon = NOT_SET, double rhoLatHt = NOT_SET, double rhoLonHt = NOT_SET);

    static void getDefaultPackKey(unsigned char key[16]);

    using KinematicPack::update;
    /// Consumes the unread bytes, but no more than `MAX_PACK_LENGTH`.
    bool update(Buffer& value);
    bool update(Buffer& value, unsigned int length);

    using KinematicPack::clear;
    // Clearing one field of a full group makes `encode` false until it is set again or the rest of
    // its group, and any later group, is cleared too.
    void clear(FieldEnum field) { clearField(field); }
    bool isSet(FieldEnum field) const { return hasField(field); }
    bool getValue(double& value, FieldEnum field) const { return getField(field, value); }
    // False leaves the former value in place, so the field may still be set after a refusal.
    bool setValue(double value, FieldEnum field) { return setField(field, value); }

    bool getLatitude(double& value) const { return getValue(value, LATITUDE); }
    bool setLatitude(double value) { return setValue(value, LATITUDE); }
    bool getLongitude(double& value) const { return getValue(value, LONGITUDE); }
    bool setLongitude(double value) { return setValue(value, LONGITUDE); }
    bool getHeight(double& value) const { return getValue(value, HEIGHT); }
    bool setHeight(double value) { return setValue(value, HEIGHT); }

    bool getSigmaLatitude(double& value) const { return getValue(value, SIGMA_LATITUDE); }
    bool setSigmaLatitude(double value) { return setValue(value, SIGMA_LATITUDE); }
    bool getSigmaLongitude(double& value) const { return getValue(value, SIGMA_LONGITUDE); }
    bool setSigmaLongitude(double value) { return setValue(value, SIGMA_LONGITUDE); }
    bool getSigmaHeight(double& value) const { return getValue(value, SIGMA_HEIGHT); }
    bool setSigmaHeight(double value) { return setValue(value, SIGMA_HEIGHT); }

    bool getRhoLatLon(double& value) const { return getValue(value, RHO_LAT_LON); }
    bool setRhoLatLon(double value) { return setValue(value, RHO_LAT_LON); }
    bool getRhoLatHt(double& value) const { return getValue(value, RHO_LAT_HT); }
    bool setRhoLatHt(double value) { return setValue(value, RHO_LAT_HT); }
    bool getRhoLonHt(double& value) const { return getValue(value, RHO_LON_HT); }
    bool setRhoLonHt(double value) { return setValue(value, RHO_LON_HT); }
};

}  // namespace quarnel::misb
