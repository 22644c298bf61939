/*
 * Records a target at one moment of a track, together with the frame and the view in which it was
 * seen. Unlike a `VTarget`, it carries its own time, frame number, frame size and fields of view,
 * so sightings from different frames can stand in one series. Single values go by tag through the
 * inherited functions, while velocity and acceleration are structures in members, with only their
 * presence among the tagged values.
 */
#pragma once

#include "quarnel/misb/vmti/Acceleration.h"
#include "quarnel/misb/vmti/TargetPack.h"
#include "quarnel/misb/vmti/Velocity.h"

namespace quarnel::misb {

/// One sighting in a `VTrack` (MISB ST 0903), with the frame in which it was made.
class QUARNEL_API VTrackItem : public TargetPack {
public:
    static constexpr unsigned char PACK_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x05, 0x01, 0x01,
                                                   0x0E, 0x01, 0x03, 0x03, 0x20, 0x00, 0x00, 0x00};
    /// Tags of its items are below this.
    static constexpr unsigned int MAXIMUM_ITEMS = 106;

    enum LocalDataSetTagEnum : unsigned int {
        TARGET_ID_NUMBER = 0,
        TIMESTAMP = 1,
        // The numbers differ from those of `VTarget` although many names agree: this item is 1
        // there and `PRIORITY` is 4 there but 7 here. Do not carry a tag from one class to the
        // other.
        CENTROID_PIXEL_NUMBER = 2,
        CENTROID_PIXEL_ROW = 3,
        CENTROID_PIXEL_COLUMN = 4,
        TOP_LEFT_PIXEL_NUMBER = 5,
        BOTTOM_RIGHT_PIXEL_NUMBER = 6,
        PRIORITY = 7,
        CONFIDENCE = 8,
        HISTORY = 9,
        PERCENTAGE_OF_PIXELS = 10,
        COLOR = 11,
        INTENSITY = 12,
        LOCATION = 13,
        BOUNDARY = 14,
        VELOCITY = 15,
        ACCELERATION = 16,
        WAMI_FPA_INDEX = 17,
        VIDEO_FRAME_NUMBER = 18,
        VIDEO_ESSENCE = 19,
        FRAME_WIDTH = 20,
        FRAME_HEIGHT = 21,
        HORIZONTAL_FOV = 22,
        VERTICAL_FOV = 23,
        VMASK = 101,
        VOBJECT = 102,
        VFEATURE = 103,
        // Keeps the number that it has in `VTarget`. Tag 104, the tracker there, is not used here.
        VCHIP = 105,
    };

    VTrackItem();

    static void getDefaultPackKey(unsigned char key[16]);
    using MetadataSet::getPackKey;
    using MetadataSet::setPackKey;

    bool update(const klv::FixedLengthPack& pack);
    bool encode(klv::FixedLengthPack& pack) const;
    // Velocity and acceleration lie outside the tagged values and have to be copied along with
    // their presence.
    bool copy(VTrackItem& target) const;
    using MetadataSet::clear;
    void clear(LocalDataSetTagEnum tag) { clearItem(tag); }

    bool getTargetTimestamp(unsigned long long& value) const { return get(TIMESTAMP, value); }
    // In microseconds, so sightings 40 milliseconds apart differ by 40000.
    bool setTargetTimestamp(unsigned long long value) { return set(TIMESTAMP, value); }

    bool getVelocity(Velocity& value) const { return getMember(VELOCITY, _velocity, value); }
    // Stores a copy and marks the item present under one lock. Later changes to the caller's
    // object need another call.
    bool setVelocity(const Velocity& value) { return setMember(VELOCITY, _velocity, value); }

    // Leaves `value` untouched and gives false while the item is absent.
    bool getAcceleration(Acceleration& value) const {
        return getMember(ACCELERATION, _acceleration, value);
    }
    bool setAcceleration(const Acceleration& value) {
        return setMember(ACCELERATION, _acceleration, value);
    }

    /// 24 bits.
    bool getVideoFrameNumber(unsigned int& value) const { return get(VIDEO_FRAME_NUMBER, value); }
    bool setVideoFrameNumber(unsigned int value) { return set(VIDEO_FRAME_NUMBER, value); }

    bool getVideoEssence(std::string& value) const { return get(VIDEO_ESSENCE, value); }
    // An empty text removes the item and gives true.
    bool setVideoEssence(const std::string& value) { return setText(VIDEO_ESSENCE, value); }

    /// 1 to 0xFFFFFF.
    bool getFrameWidth(unsigned int& value) const { return get(FRAME_WIDTH, value); }
    // Zero is outside the range. To say that the width is unknown, clear the item.
    bool setFrameWidth(unsigned int value) { return set(FRAME_WIDTH, value); }
    bool getFrameHeight(unsigned int& value) const { return get(FRAME_HEIGHT, value); }
    bool setFrameHeight(unsigned int value) { return set(FRAME_HEIGHT, value); }

    /// Degrees, 0 to 180.
    bool getSensorHorizontalFOV(double& value) const { return get(HORIZONTAL_FOV, value); }
    bool setSensorHorizontalFOV(double value) { return set(HORIZONTAL_FOV, value); }
    bool getSensorVerticalFOV(double& value) const { return get(VERTICAL_FOV, value); }
    bool setSensorVerticalFOV(double value) { return set(VERTICAL_FOV, value); }

private:
    struct Definition;

    // This and `_acceleration` count only while their tags are present, so default content in them
    // does not mean a measured zero.
    Velocity _velocity;
    Acceleration _acceleration;
};

}  // namespace quarnel::misb
