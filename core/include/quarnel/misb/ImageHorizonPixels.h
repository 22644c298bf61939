#pragma once

#include "quarnel/misb/MetadataSet.h"

namespace quarnel::misb {

/// The line of the horizon in the image (item 81 of MISB ST 0601): its two ends in percent of the
/// image size and, optionally, where they lie on the ground, in degrees.
class QUARNEL_API ImageHorizonPixels : public MetadataSet {
public:
    enum StatusEnum { NOT_SET, VALID, OUT_OF_RANGE };

    enum FieldEnum : unsigned int {
        START_X0 = 0,
        START_Y0 = 1,
        END_X1 = 2,
        END_Y1 = 3,
        START_LATITUDE = 4,
        START_LONGITUDE = 5,
        END_LATITUDE = 6,
        END_LONGITUDE = 7,
    };

    ImageHorizonPixels();

    static void getDefaultPackKey(unsigned char key[16]);
    using MetadataSet::getPackKey;
    using MetadataSet::setPackKey;

    /// First clears. False also for more than 20 bytes.
    bool update(const klv::FixedLengthPack& pack);
    /// Needs all four image coordinates; locations are written up to the first that is absent.
    bool encode(klv::FixedLengthPack& pack) const;
    bool copy(ImageHorizonPixels& target) const { return copyTo(target); }
    using MetadataSet::clear;
    void clear(FieldEnum field) { clearItem(field); }

    bool getStartX0(unsigned char& value) const { return get(START_X0, value); }
    bool getStartY0(unsigned char& value) const { return get(START_Y0, value); }
    bool getEndX1(unsigned char& value) const { return get(END_X1, value); }
    bool getEndY1(unsigned char& value) const { return get(END_Y1, value); }
    /// False above 100.
    bool setStartCoordinates(unsigned char x, unsigned char y) {
        return setCoordinates(START_X0, x, y);
    }
    bool setEndCoordinates(unsigned char x, unsigned char y) {
        return setCoordinates(END_X1, x, y);
    }

    StatusEnum getStartLatitude(double& value) const {
        return measure<StatusEnum>(START_LATITUDE, value);
    }
    StatusEnum getStartLongitude(double& value) const {
        return measure<StatusEnum>(START_LONGITUDE, value);
    }
    StatusEnum getEndLatitude(double& value) const {
        return measure<StatusEnum>(END_LATITUDE, value);
    }
    StatusEnum getEndLongitude(double& value) const {
        return measure<StatusEnum>(END_LONGITUDE, value);
    }
    bool setStartLocation(double latitude, double longitude) {
        return setPair(START_LATITUDE, latitude, longitude);
    }
    bool setEndLocation(double latitude, double longitude) {
        return setPair(END_LATITUDE, latitude, longitude);
    }

private:
    struct Definition;

    bool setCoordinates(FieldEnum first, unsigned char x, unsigned char y);
    bool setPair(FieldEnum first, double firstValue, double secondValue);
};

}  // namespace quarnel::misb
