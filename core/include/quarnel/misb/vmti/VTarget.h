/*
 * Describes one target as a pack, adding position offsets, elevation and a tracker to what
 * `TargetPack` provides. Offsets pass through one pair of private helpers that take the tag,
 * elevation is a plain tagged value, and the tracker is a set of its own, held in a member beside
 * the tagged values. `update` and `encode` convert between this object and a klv pack, which
 * `VMTIData` holds in its series.
 */
#pragma once

#include "quarnel/misb/vmti/TargetPack.h"
#include "quarnel/misb/vmti/VTracker.h"

namespace quarnel::misb {

/// One target of a `VMTIData` set (MISB ST 0903).
class QUARNEL_API VTarget : public TargetPack {
public:
    static constexpr unsigned char PACK_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x05, 0x01, 0x01,
                                                   0x0E, 0x01, 0x03, 0x03, 0x07, 0x00, 0x00, 0x00};
    // The sets inside it.
    static constexpr auto& VMASK_LOCAL_SET_KEY = VMask::LOCAL_SET_KEY;
    // These are references and not copies, so each name denotes the very array of the other class
    // and cannot drift from it.
    static constexpr auto& VOBJECT_LOCAL_SET_KEY = VObject::LOCAL_SET_KEY;
    static constexpr auto& VFEATURE_LOCAL_SET_KEY = VFeature::LOCAL_SET_KEY;
    static constexpr auto& VTRACKER_LOCAL_SET_KEY = VTracker::LOCAL_SET_KEY;
    static constexpr auto& VCHIP_LOCAL_SET_KEY = VChip::LOCAL_SET_KEY;
    /// Tags of its items are below this.
    static constexpr unsigned int MAXIMUM_ITEMS = 106;

    enum LocalDataSetTagEnum : unsigned int {
        // ST 0903 puts this number at the head of the pack without a tag. The value 0 keeps it
        // apart from the tagged items, which start at 1.
        TARGET_ID_NUMBER = 0,
        CENTROID_PIXEL_NUMBER = 1,
        TOP_LEFT_PIXEL_NUMBER = 2,
        BOTTOM_RIGHT_PIXEL_NUMBER = 3,
        PRIORITY = 4,
        CONFIDENCE = 5,
        HISTORY = 6,
        PERCENTAGE_OF_PIXELS = 7,
        COLOR = 8,
        INTENSITY = 9,
        LATITUDE_OFFSET = 10,
        LONGITUDE_OFFSET = 11,
        ELEVATION = 12,
        TOP_LEFT_LATITUDE_OFFSET = 13,
        TOP_LEFT_LONGITUDE_OFFSET = 14,
        BOTTOM_RIGHT_LATITUDE_OFFSET = 15,
        BOTTOM_RIGHT_LONGITUDE_OFFSET = 16,
        LOCATION = 17,
        BOUNDARY = 18,
        CENTROID_PIXEL_ROW = 19,
        CENTROID_PIXEL_COLUMN = 20,
        WAMI_FPA_INDEX = 21,
        VMASK = 101,
        VOBJECT = 102,
        VFEATURE = 103,
        VTRACKER = 104,
        // The highest tag, from which `MAXIMUM_ITEMS` is 106.
        VCHIP = 105,
    };

    /// `ERROR_INDICATOR`: the sender gave the code that carries no value.
    enum StatusEnum { NOT_SET, VALID, ERROR_INDICATOR };

    VTarget();

    static void getDefaultPackKey(unsigned char key[16]);
    using MetadataSet::getPackKey;
    using MetadataSet::setPackKey;

    bool update(const klv::FixedLengthPack& pack);
    bool encode(klv::FixedLengthPack& pack) const;
    // `_tracker` lies outside the tagged values, so copying those alone would mark a tracker as
    // present without its content.
    bool copy(VTarget& target) const;
    using MetadataSet::clear;
    void clear(LocalDataSetTagEnum tag) { clearItem(tag); }

    /// Offsets from the centre of the frame. Their setters are false beyond 19.2 degrees.
    StatusEnum getTargetLocationLatitudeOffset(double& degrees) const {
        return getOffset(LATITUDE_OFFSET, degrees);
    }
    bool setTargetLocationLatitudeOffset(double degrees) {
        return setOffset(LATITUDE_OFFSET, degrees);
    }
    StatusEnum getTargetLocationLongitudeOffset(double& degrees) const {
        return getOffset(LONGITUDE_OFFSET, degrees);
    }
    bool setTargetLocationLongitudeOffset(double degrees) {
        return setOffset(LONGITUDE_OFFSET, degrees);
    }

    // Compare the result with `VALID` and do not use it as a condition. `NOT_SET` is 0, but
    // `ERROR_INDICATOR` is 2 and would count as true although there is no value to read.
    StatusEnum getBoundingBoxTopLeftLatitudeOffset(double& degrees) const {
        return getOffset(TOP_LEFT_LATITUDE_OFFSET, degrees);
    }
    // The corner is given relative to the frame centre, not as a latitude. With the centre at 40
    // degrees and the corner at 40.25, pass 0.25.
    bool setBoundingBoxTopLeftLatitudeOffset(double degrees) {
        return setOffset(TOP_LEFT_LATITUDE_OFFSET, degrees);
    }
    StatusEnum getBoundingBoxTopLeftLongitudeOffset(double& degrees) const {
        return getOffset(TOP_LEFT_LONGITUDE_OFFSET, degrees);
    }
    bool setBoundingBoxTopLeftLongitudeOffset(double degrees) {
        return setOffset(TOP_LEFT_LONGITUDE_OFFSET, degrees);
    }

    StatusEnum getBoundingBoxBottomRightLatitudeOffset(double& degrees) const {
        return getOffset(BOTTOM_RIGHT_LATITUDE_OFFSET, degrees);
    }
    bool setBoundingBoxBottomRightLatitudeOffset(double degrees) {
        return setOffset(BOTTOM_RIGHT_LATITUDE_OFFSET, degrees);
    }
    StatusEnum getBoundingBoxBottomRightLongitudeOffset(double& degrees) const {
        return getOffset(BOTTOM_RIGHT_LONGITUDE_OFFSET, degrees);
    }
    bool setBoundingBoxBottomRightLongitudeOffset(double degrees) {
        return setOffset(BOTTOM_RIGHT_LONGITUDE_OFFSET, degrees);
    }

    /// Metres, -900 to 19000.
    bool getTargetElevation(double& value) const { return get(ELEVATION, value); }
    bool setTargetElevation(double value) { return set(ELEVATION, value); }

    bool getVTracker(VTracker& value) const { return getMember(VTRACKER, _tracker, value); }
    // Copies the tracker and then marks the item present, both under one lock, so no reader that
    // takes the lock sees the mark without the content. If the copy fails, the mark is not made.
    bool setVTracker(const VTracker& value) { return setMember(VTRACKER, _tracker, value); }

private:
    struct Definition;

    // Serves all six offset getters, which differ only in the tag. Pass only tags of offsets.
    StatusEnum getOffset(LocalDataSetTagEnum tag, double& degrees) const;
    bool setOffset(LocalDataSetTagEnum tag, double degrees);

    // Meaningful only while `VTRACKER` is present, so read it through `getVTracker` or test the
    // tag first.
    VTracker _tracker;
};

}  // namespace quarnel::misb
