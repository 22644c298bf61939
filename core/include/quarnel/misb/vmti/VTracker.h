/*
 * Holds one target's tracking record as tagged items of a local set. Accessors pass a tag from
 * LocalDataSetTagEnum to helpers inherited from the base classes; plain values need just the tag,
 * while lists and motion packs also name the private member that stores them. A received set comes
 * in through update and goes out through encode.
 */
#pragma once

#include <list>

#include "quarnel/misb/vmti/Acceleration.h"
#include "quarnel/misb/vmti/Location.h"
#include "quarnel/misb/vmti/VMTISet.h"
#include "quarnel/misb/vmti/Velocity.h"

namespace quarnel::misb {

/// How a target has been followed over time (MISB ST 0903).
class QUARNEL_API VTracker : public VMTISet {
public:
    static constexpr unsigned char LOCAL_SET_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x03,
                                                        0x01, 0x01, 0x0E, 0x01, 0x03, 0x03,
                                                        0x0B, 0x00, 0x00, 0x00};
    /// Tags of its items are below this.
    static constexpr unsigned int MAXIMUM_ITEMS = 12;

    enum LocalDataSetTagEnum : unsigned int {
        TARGET_ID = 1,
        DETECTION_STATUS = 2,
        START_TIME_STAMP = 3,
        END_TIME_STAMP = 4,
        BOUNDING_BOX = 5,
        ALGORITHM = 6,
        CONFIDENCE = 7,
        NUMBER_OF_LOCUS_POINTS = 8,
        LOCUS = 9,
        VELOCITY = 10,
        ACCELERATION = 11,
    };

    /// `UNKNOWN` stands for every other byte, and cannot be set.
    enum DetectionStatusEnum : int { UNKNOWN = -1, INACTIVE, ACTIVE, DROPPED, STOPPED };

    // Codes 0 to 3 map to INACTIVE to STOPPED, so 2 gives DROPPED while 4 or -1 gives UNKNOWN. The
    // range test relies on the four enumerators staying consecutive.
    static constexpr DetectionStatusEnum toDetectionStatus(int code) {
        return code >= INACTIVE && code <= STOPPED ? static_cast<DetectionStatusEnum>(code)
                                                   : UNKNOWN;
    }

    VTracker();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    bool update(const klv::LocalSet& set);
    /// False for an incomplete or empty velocity or acceleration.
    bool encode(klv::LocalSet& set) const;
    bool copy(VTracker& target) const;
    using MetadataSet::clear;
    // Takes this class's enum rather than a bare number, so a tag of another set does not compile.
    // Declaring it would hide the inherited overloads without the using line above.
    void clear(LocalDataSetTagEnum tag) { clearItem(tag); }

    bool getTargetID(unsigned long long& value) const { return get(TARGET_ID, value); }
    bool setTargetID(unsigned long long value) { return set(TARGET_ID, value); }

    bool getDetectionStatus(DetectionStatusEnum& value) const;
    // UNKNOWN is turned down before set is called, so the item keeps its earlier state.
    bool setDetectionStatus(DetectionStatusEnum value) {
        return toDetectionStatus(value) != UNKNOWN && set(DETECTION_STATUS, value);
    }
    bool getDetectionStatus(unsigned char& value) const { return get(DETECTION_STATUS, value); }
    // Skips the enum check, so a code such as 7 can be passed on. A plain integer argument selects
    // this overload, because integers do not convert implicitly to the enum.
    bool setDetectionStatus(unsigned char value) { return set(DETECTION_STATUS, value); }

    bool getStartTimeStamp(unsigned long long& value) const { return get(START_TIME_STAMP, value); }
    bool setStartTimeStamp(unsigned long long value) { return set(START_TIME_STAMP, value); }

    bool getEndTimeStamp(unsigned long long& value) const { return get(END_TIME_STAMP, value); }
    bool setEndTimeStamp(unsigned long long value) { return set(END_TIME_STAMP, value); }

    /// An empty list makes the item absent.
    bool getBoundingBox(std::list<Location>& value) const {
        return getMember(BOUNDING_BOX, _boundary, value);
    }
    bool setBoundingBox(const std::list<Location>& value) {
        return setList(BOUNDING_BOX, _boundary, value);
    }

    bool getAlgorithm(std::string& value) const { return get(ALGORITHM, value); }
    bool setAlgorithm(const std::string& value) { return setText(ALGORITHM, value); }

    /// 0 to 100.
    bool getConfidence(unsigned char& value) const { return get(CONFIDENCE, value); }
    bool setConfidence(unsigned char value) { return set(CONFIDENCE, value); }

    /// The path of the target. An empty list makes the item absent.
    bool getLocus(std::list<Location>& value) const { return getMember(LOCUS, _locus, value); }
    bool setLocus(const std::list<Location>& value) { return setList(LOCUS, _locus, value); }
    /// The length of the locus, whatever count was received with it.
    bool getNumberOfLocusPoints(unsigned short& value) const;

    bool getVelocity(Velocity& value) const { return getMember(VELOCITY, _velocity, value); }
    bool setVelocity(const Velocity& value) { return setMember(VELOCITY, _velocity, value); }

    bool getAcceleration(Acceleration& value) const {
        return getMember(ACCELERATION, _acceleration, value);
    }
    bool setAcceleration(const Acceleration& value) {
        return setMember(ACCELERATION, _acceleration, value);
    }

private:
    struct Definition;

    // These hold values, not presence. Go through getMember, setMember or setList with the
    // matching tag, so that the two stay in step.
    std::list<Location> _boundary;
    std::list<Location> _locus;
    Velocity _velocity;
    Acceleration _acceleration;
};

}  // namespace quarnel::misb
