/*
 * Stores a sensor's position, attitude and camera model as tagged items, together with the
 * uncertainty of those items. The item values live in the inherited MetadataSet and are reached
 * through typed accessors, while standard deviations and correlation coefficients are kept in two
 * maps of this class, keyed by the same tags. An uncertainty depends on its item, so the item is
 * set first and takes its uncertainty with it when it is cleared. The whole moves to and from a
 * local set, or is exchanged with a CameraMetadata through update and convert.
 */
#pragma once

#include <map>

#include "quarnel/base/Size.h"
#include "quarnel/misb/MetadataSet.h"

namespace quarnel::gis {
// Declared only, because this header uses both types just by reference and pointer. Code that
// creates or reads such an object has to include its full definition.
class CameraMetadata;
class Geodesy;
}  // namespace quarnel::gis

namespace quarnel::misb {

/// The metric geopositioning set (MISB ST 1107): where a sensor is in Earth-centred coordinates,
/// how it is turned, its interior orientation, and how well all that is known.
class QUARNEL_API GeopositioningMetadata : public MetadataSet {
public:
    // Public, unlike the item enums of the sibling sets, because callers name items by tag when
    // they clear one or ask for its uncertainty. Only tags up to SLANT_RANGE, 31, can carry a
    // standard deviation.
    enum TagEnum : unsigned int {
        SENSOR_ECEF_POSITION_X = 1,
        SENSOR_ECEF_POSITION_Y = 2,
        SENSOR_ECEF_POSITION_Z = 3,
        SENSOR_ECEF_VELOCITY_X = 4,
        SENSOR_ECEF_VELOCITY_Y = 5,
        SENSOR_ECEF_VELOCITY_Z = 6,
        SENSOR_ABSOLUTE_HEADING = 7,
        SENSOR_ABSOLUTE_PITCH = 8,
        SENSOR_ABSOLUTE_ROLL = 9,
        SENSOR_ABSOLUTE_HEADING_RATE = 10,
        SENSOR_ABSOLUTE_PITCH_RATE = 11,
        SENSOR_ABSOLUTE_ROLL_RATE = 12,
        BORESIGHT_OFFSET_DELTA_X = 13,
        BORESIGHT_OFFSET_DELTA_Y = 14,
        BORESIGHT_OFFSET_DELTA_Z = 15,
        BORESIGHT_DELTA_ANGLE_1 = 16,
        BORESIGHT_DELTA_ANGLE_2 = 17,
        BORESIGHT_DELTA_ANGLE_3 = 18,
        FOCAL_PLANE_LINE_PRINCIPAL_POINT_OFFSET = 19,
        FOCAL_PLANE_SAMPLE_PRINCIPAL_POINT_OFFSET = 20,
        CALIBRATED_EFFECTIVE_FOCAL_LENGTH = 21,
        RADIAL_DISTORTION_CONSTANT_PARAMETER = 22,
        RADIAL_DISTORTION_FIRST_PARAMETER = 23,
        RADIAL_DISTORTION_SECOND_PARAMETER = 24,
        RADIAL_DISTORTION_THIRD_PARAMETER = 25,
        TANGENTIAL_DECENTERING_FIRST_PARAMETER = 26,
        TANGENTIAL_DECENTERING_SECOND_PARAMETER = 27,
        TANGENTIAL_DECENTERING_THIRD_PARAMETER = 28,
        DIFFERENTIAL_SCALE_AFFINE_PARAMETER = 29,
        SKEWNESS_AFFINE_PARAMETER = 30,
        SLANT_RANGE = 31,
        // Has no accessors of its own: what it carries is held in _deviations and _coefficients,
        // and is reached through the standard deviation and correlation coefficient methods.
        STD_DEV_CORR_COEF_PACK = 32,
        GENERALIZED_TRANSFORMATION = 33,
        IMAGE_ROWS = 34,
        IMAGE_COLUMNS = 35,
        PIXEL_SIZE_X = 36,
        PIXEL_SIZE_Y = 37,
        SLANT_RANGE_PEDIGREE = 38,
        MEASURED_LINE_COORDINATE_FOR_RANGE = 39,
        MEASURED_SAMPLE_COORDINATE_FOR_RANGE = 40,
        LRF_DIVERGENCE = 41,
        RADIAL_DISTORTION_VALID_RANGE = 42,
        POSIX_MICROSECONDS = 43,
        DOCUMENT_VERSION = 44,
        // There is a getCRC but no matching setter, so callers of this class read the value and do
        // not supply it.
        CRC = 45,
    };

    GeopositioningMetadata();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    /// First clears. False also when the set has a CRC and that is wrong; only the CRC is then
    /// held.
    bool update(const klv::LocalSet& set);
    /// A coefficient travels only if both of its items have a standard deviation.
    bool encode(klv::LocalSet& set) const;
    // Not a plain forward to copyTo as in the sibling sets, since this class has two maps besides
    // the items that the base holds.
    bool copy(GeopositioningMetadata& target) const;
    // An override, so that clearing through a MetadataSet reference also reaches this class, whose
    // maps belong to the object's state as much as the items do.
    void clear() override;
    /// Also removes the item's deviation and coefficients; `STD_DEV_CORR_COEF_PACK` removes all.
    void clear(TagEnum tag);

    /// Both add to what their target holds, drop the values that it refuses, and are always true.
    /// The focal plane is taken to be 10 mm wide. No position is converted with a null `geodesy`.
    bool update(const gis::CameraMetadata& camera, const Size& imageSize,
                const gis::Geodesy* geodesy);
    // The opposite direction to the update from a camera. Since the result is always true, it does
    // not reveal that a value was refused; read the target back if a particular value matters. As
    // the target is added to, what it held before stays unless a converted value replaces it, so
    // start from an empty one for a pure conversion.
    bool convert(gis::CameraMetadata& camera, const gis::Geodesy* geodesy) const;

    /// In the item's unit. Only items 1 to 31 have one, and only while they are present.
    bool getStandardDeviation(double& value, TagEnum tag) const;
    // Set the item before its deviation: setSlantRange comes first, then this with SLANT_RANGE.
    // The value precedes the tag, and swapped arguments do not compile, because a double does not
    // convert to an enum implicitly.
    bool setStandardDeviation(double value, TagEnum tag);
    /// -1 to 1, for two different tags in either order.
    bool getCorrelationCoefficient(double& value, TagEnum first, TagEnum second) const;
    // The order of the tags makes no difference: SLANT_RANGE with SENSOR_ECEF_POSITION_X and the
    // reverse both mean the pair (1, 31). Giving the two items their deviations as well is what
    // lets the coefficient be encoded.
    bool setCorrelationCoefficient(double value, TagEnum first, TagEnum second);

    /// Metres, -1e9 to 1e9.
    bool getSensorECEFPositionX(double& value) const { return get(SENSOR_ECEF_POSITION_X, value); }
    // X, Y and Z are separate items, so one can be present without the others. Check all three
    // getters before treating the values as a point.
    bool setSensorECEFPositionX(double value) { return set(SENSOR_ECEF_POSITION_X, value); }
    bool getSensorECEFPositionY(double& value) const { return get(SENSOR_ECEF_POSITION_Y, value); }
    bool setSensorECEFPositionY(double value) { return set(SENSOR_ECEF_POSITION_Y, value); }
    bool getSensorECEFPositionZ(double& value) const { return get(SENSOR_ECEF_POSITION_Z, value); }
    bool setSensorECEFPositionZ(double value) { return set(SENSOR_ECEF_POSITION_Z, value); }

    /// -25000 to 25000.
    bool getSensorECEFVelocityX(double& value) const { return get(SENSOR_ECEF_VELOCITY_X, value); }
    bool setSensorECEFVelocityX(double value) { return set(SENSOR_ECEF_VELOCITY_X, value); }
    bool getSensorECEFVelocityY(double& value) const { return get(SENSOR_ECEF_VELOCITY_Y, value); }
    bool setSensorECEFVelocityY(double value) { return set(SENSOR_ECEF_VELOCITY_Y, value); }
    bool getSensorECEFVelocityZ(double& value) const { return get(SENSOR_ECEF_VELOCITY_Z, value); }
    bool setSensorECEFVelocityZ(double value) { return set(SENSOR_ECEF_VELOCITY_Z, value); }

    /// Half-circles, 0 to 2.
    bool getSensorAbsoluteHeading(double& value) const {
        return get(SENSOR_ABSOLUTE_HEADING, value);
    }
    // A half-circle is 180 degrees, so divide degrees by 180: 270 degrees is 1.5. The range has no
    // negative values, so a heading of -90 degrees must first become 270.
    bool setSensorAbsoluteHeading(double value) { return set(SENSOR_ABSOLUTE_HEADING, value); }

    /// Half-circles, -1 to 1.
    bool getSensorAbsolutePitch(double& value) const { return get(SENSOR_ABSOLUTE_PITCH, value); }
    // Signed, unlike the heading: 45 degrees downward from level has the size 0.25, and the limits
    // of -1 and 1 are half a turn either way.
    bool setSensorAbsolutePitch(double value) { return set(SENSOR_ABSOLUTE_PITCH, value); }
    bool getSensorAbsoluteRoll(double& value) const { return get(SENSOR_ABSOLUTE_ROLL, value); }
    bool setSensorAbsoluteRoll(double value) { return set(SENSOR_ABSOLUTE_ROLL, value); }

    /// -1 to 1.
    bool getSensorAbsoluteHeadingRate(double& value) const {
        return get(SENSOR_ABSOLUTE_HEADING_RATE, value);
    }
    // Signed although the heading itself is not, since a turn can go either way.
    bool setSensorAbsoluteHeadingRate(double value) {
        return set(SENSOR_ABSOLUTE_HEADING_RATE, value);
    }
    bool getSensorAbsolutePitchRate(double& value) const {
        return get(SENSOR_ABSOLUTE_PITCH_RATE, value);
    }
    bool setSensorAbsolutePitchRate(double value) { return set(SENSOR_ABSOLUTE_PITCH_RATE, value); }
    bool getSensorAbsoluteRollRate(double& value) const {
        return get(SENSOR_ABSOLUTE_ROLL_RATE, value);
    }
    bool setSensorAbsoluteRollRate(double value) { return set(SENSOR_ABSOLUTE_ROLL_RATE, value); }

    /// -300 to 300.
    bool getBoresightOffsetDeltaX(double& value) const {
        return get(BORESIGHT_OFFSET_DELTA_X, value);
    }
    bool setBoresightOffsetDeltaX(double value) { return set(BORESIGHT_OFFSET_DELTA_X, value); }
    bool getBoresightOffsetDeltaY(double& value) const {
        return get(BORESIGHT_OFFSET_DELTA_Y, value);
    }
    bool setBoresightOffsetDeltaY(double value) { return set(BORESIGHT_OFFSET_DELTA_Y, value); }
    bool getBoresightOffsetDeltaZ(double& value) const {
        return get(BORESIGHT_OFFSET_DELTA_Z, value);
    }
    bool setBoresightOffsetDeltaZ(double value) { return set(BORESIGHT_OFFSET_DELTA_Z, value); }

    /// -0.25 to 0.25.
    bool getBoresightDeltaAngle1(double& value) const {
        return get(BORESIGHT_DELTA_ANGLE_1, value);
    }
    // Much narrower than the range for pitch and roll: 0.5 fits there but not here.
    bool setBoresightDeltaAngle1(double value) { return set(BORESIGHT_DELTA_ANGLE_1, value); }
    bool getBoresightDeltaAngle2(double& value) const {
        return get(BORESIGHT_DELTA_ANGLE_2, value);
    }
    bool setBoresightDeltaAngle2(double value) { return set(BORESIGHT_DELTA_ANGLE_2, value); }
    bool getBoresightDeltaAngle3(double& value) const {
        return get(BORESIGHT_DELTA_ANGLE_3, value);
    }
    bool setBoresightDeltaAngle3(double value) { return set(BORESIGHT_DELTA_ANGLE_3, value); }

    /// Millimetres, -25 to 25.
    bool getFocalPlaneLinePrincipalPointOffset(double& value) const {
        return get(FOCAL_PLANE_LINE_PRINCIPAL_POINT_OFFSET, value);
    }
    // Line offsets run along the rows' direction of counting and sample offsets along the
    // columns'. Dividing by the pixel size, also in millimetres, gives pixels: 0.5 mm with pixels
    // of 0.005 mm is 100 pixels.
    bool setFocalPlaneLinePrincipalPointOffset(double value) {
        return set(FOCAL_PLANE_LINE_PRINCIPAL_POINT_OFFSET, value);
    }
    bool getFocalPlaneSamplePrincipalPointOffset(double& value) const {
        return get(FOCAL_PLANE_SAMPLE_PRINCIPAL_POINT_OFFSET, value);
    }
    bool setFocalPlaneSamplePrincipalPointOffset(double value) {
        return set(FOCAL_PLANE_SAMPLE_PRINCIPAL_POINT_OFFSET, value);
    }

    /// Millimetres, 0 to 10000.
    bool getCalibratedEffectiveFocalLength(double& value) const {
        return get(CALIBRATED_EFFECTIVE_FOCAL_LENGTH, value);
    }
    // The range includes 0, so code that divides by the focal length has to rule that out first.
    bool setCalibratedEffectiveFocalLength(double value) {
        return set(CALIBRATED_EFFECTIVE_FOCAL_LENGTH, value);
    }

    bool getRadialDistortionConstantParameter(float& value) const {
        return get(RADIAL_DISTORTION_CONSTANT_PARAMETER, value);
    }
    // The distortion and affine parameters are float, unlike the double items above. A double
    // argument is narrowed to about seven significant digits, and the getters need a float
    // variable, as a double does not bind to float&.
    bool setRadialDistortionConstantParameter(float value) {
        return set(RADIAL_DISTORTION_CONSTANT_PARAMETER, value);
    }

    bool getRadialDistortionFirstParameter(float& value) const {
        return get(RADIAL_DISTORTION_FIRST_PARAMETER, value);
    }
    bool setRadialDistortionFirstParameter(float value) {
        return set(RADIAL_DISTORTION_FIRST_PARAMETER, value);
    }

    bool getRadialDistortionSecondParameter(float& value) const {
        return get(RADIAL_DISTORTION_SECOND_PARAMETER, value);
    }
    bool setRadialDistortionSecondParameter(float value) {
        return set(RADIAL_DISTORTION_SECOND_PARAMETER, value);
    }

    bool getRadialDistortionThirdParameter(float& value) const {
        return get(RADIAL_DISTORTION_THIRD_PARAMETER, value);
    }
    bool setRadialDistortionThirdParameter(float value) {
        return set(RADIAL_DISTORTION_THIRD_PARAMETER, value);
    }

    bool getTangentialDecenteringFirstParameter(float& value) const {
        return get(TANGENTIAL_DECENTERING_FIRST_PARAMETER, value);
    }
    bool setTangentialDecenteringFirstParameter(float value) {
        return set(TANGENTIAL_DECENTERING_FIRST_PARAMETER, value);
    }

    bool getTangentialDecenteringSecondParameter(float& value) const {
        return get(TANGENTIAL_DECENTERING_SECOND_PARAMETER, value);
    }
    bool setTangentialDecenteringSecondParameter(float value) {
        return set(TANGENTIAL_DECENTERING_SECOND_PARAMETER, value);
    }

    bool getTangentialDecenteringThirdParameter(float& value) const {
        return get(TANGENTIAL_DECENTERING_THIRD_PARAMETER, value);
    }
    bool setTangentialDecenteringThirdParameter(float value) {
        return set(TANGENTIAL_DECENTERING_THIRD_PARAMETER, value);
    }

    bool getDifferentialScaleAffineParameter(float& value) const {
        return get(DIFFERENTIAL_SCALE_AFFINE_PARAMETER, value);
    }
    bool setDifferentialScaleAffineParameter(float value) {
        return set(DIFFERENTIAL_SCALE_AFFINE_PARAMETER, value);
    }

    bool getSkewnessAffineParameter(float& value) const {
        return get(SKEWNESS_AFFINE_PARAMETER, value);
    }
    bool setSkewnessAffineParameter(float value) { return set(SKEWNESS_AFFINE_PARAMETER, value); }

    bool getSlantRange(float& value) const { return get(SLANT_RANGE, value); }
    // A float has 24 significant bits, so from 65536 up to 131072 neighbouring values are 1/128
    // apart, and finer differences are lost.
    bool setSlantRange(float value) { return set(SLANT_RANGE, value); }

    bool getGeneralizedTransformation(Buffer& value) const {
        return get(GENERALIZED_TRANSFORMATION, value);
    }
    // Passed as raw bytes: this class declares no accessors for the parts inside, so callers build
    // and parse the content themselves.
    bool setGeneralizedTransformation(const Buffer& value) {
        return set(GENERALIZED_TRANSFORMATION, value);
    }

    bool getImageRows(unsigned short& value) const { return get(IMAGE_ROWS, value); }
    // The type ends at 65535, and a larger count is reduced modulo 65536 before the call sees it:
    // 70000 arrives as 4464.
    bool setImageRows(unsigned short value) { return set(IMAGE_ROWS, value); }

    bool getImageColumns(unsigned short& value) const { return get(IMAGE_COLUMNS, value); }
    bool setImageColumns(unsigned short value) { return set(IMAGE_COLUMNS, value); }

    /// Millimetres, 0.0001 to 0.1.
    bool getPixelSizeX(double& value) const { return get(PIXEL_SIZE_X, value); }
    // With a focal plane 10 mm wide, as assumed for a camera, 2000 columns make pixels of 0.005
    // mm, which is in range, but 64 columns make 0.15625 mm, which is above the limit.
    bool setPixelSizeX(double value) { return set(PIXEL_SIZE_X, value); }
    bool getPixelSizeY(double& value) const { return get(PIXEL_SIZE_Y, value); }
    bool setPixelSizeY(double value) { return set(PIXEL_SIZE_Y, value); }

    bool getSlantRangePedigree(unsigned char& value) const {
        return get(SLANT_RANGE_PEDIGREE, value);
    }
    // A bare number, since no enum for its meanings is declared here.
    bool setSlantRangePedigree(unsigned char value) { return set(SLANT_RANGE_PEDIGREE, value); }

    bool getMeasuredLineCoordinateForRange(float& value) const {
        return get(MEASURED_LINE_COORDINATE_FOR_RANGE, value);
    }
    // The line and the sample are separate items, so set both to name one point in the image.
    // Being float, they can express positions between whole pixels.
    bool setMeasuredLineCoordinateForRange(float value) {
        return set(MEASURED_LINE_COORDINATE_FOR_RANGE, value);
    }

    bool getMeasuredSampleCoordinateForRange(float& value) const {
        return get(MEASURED_SAMPLE_COORDINATE_FOR_RANGE, value);
    }
    bool setMeasuredSampleCoordinateForRange(float value) {
        return set(MEASURED_SAMPLE_COORDINATE_FOR_RANGE, value);
    }

    bool getLRFDivergence(float& value) const { return get(LRF_DIVERGENCE, value); }
    bool setLRFDivergence(float value) { return set(LRF_DIVERGENCE, value); }

    bool getRadialDistortionValidRange(float& value) const {
        return get(RADIAL_DISTORTION_VALID_RANGE, value);
    }
    bool setRadialDistortionValidRange(float value) {
        return set(RADIAL_DISTORTION_VALID_RANGE, value);
    }

    bool getPOSIXMicroseconds(unsigned long long& value) const {
        return get(POSIX_MICROSECONDS, value);
    }
    // An unsigned 64-bit count of microseconds, so multiply a time in seconds by 1000000 before
    // passing it.
    bool setPOSIXMicroseconds(unsigned long long value) { return set(POSIX_MICROSECONDS, value); }

    bool getDocumentVersion(unsigned char& value) const { return get(DOCUMENT_VERSION, value); }
    bool setDocumentVersion(unsigned char value) { return set(DOCUMENT_VERSION, value); }

    /// As received.
    bool getCRC(unsigned short& value) const { return get(CRC, value); }

private:
    struct Definition;

    // These expect the lock to be held.
    void clearAll();
    // This and the next method take plain numbers, not TagEnum, so tags taken from a received set
    // can be passed without a cast.
    bool storeDeviation(double value, unsigned int tag);
    bool storeCoefficient(double value, unsigned int first, unsigned int second);
    // The tags are passed in because the pack's values are matched to items by position, so their
    // order must be the order in the set. With n tags there are at most n deviations and n(n -
    // 1)/2 pairs: 4 tags give 4 and 6, and all 31 give 31 and 465.
    void readUncertainty(std::span<const std::uint8_t> value,
                         std::span<const unsigned int> precedingTags);
    // Because a pack is read against the tags that precede it, the items it describes have to be
    // in the set before this adds it.
    bool writeUncertainty(klv::LocalSet& set) const;

    // Keyed by item tag. An entry is meaningful only while its item is present, so code that
    // removes an item must erase the entry too. Iteration runs in ascending tag order, whatever
    // the order of setting.
    std::map<unsigned int, double> _deviations;
    // The fixed order gives each pair a single key: tags 7 and 3 are stored as (3, 7), and without
    // that the same pair could hold two different values. To drop an item's coefficients, test
    // both halves of the key, as tag 7 is second in (3, 7) but first in (7, 9).
    std::map<std::pair<unsigned int, unsigned int>, double> _coefficients;  ///< Lower tag first.
};

}  // namespace quarnel::misb
