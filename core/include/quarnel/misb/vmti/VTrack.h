/*
 * Describes one track as a whole, with its identifier, status, time span, boundary and confidence,
 * and holds its sightings as a series of `VTrackItem` packs. Most accessors pass a tag to the
 * inherited functions. The boundary is a list in a member of its own, with only its presence among
 * the tagged values, and the sightings go through `SeriesSet`. Hence `update`, `encode` and `copy`
 * have three kinds of content to carry.
 */
#pragma once

#include "quarnel/base/UUID.h"
#include "quarnel/misb/vmti/SeriesSet.h"
#include "quarnel/misb/vmti/VTrackItem.h"
#include "quarnel/misb/vmti/VTracker.h"

namespace quarnel::misb {

/// One track and its sightings (MISB ST 0903).
class QUARNEL_API VTrack : public SeriesSet {
public:
    static constexpr unsigned char LOCAL_SET_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x03,
                                                        0x01, 0x01, 0x0E, 0x01, 0x03, 0x03,
                                                        0x1E, 0x00, 0x00, 0x00};
    /// Tags of its items are below this.
    static constexpr unsigned int MAXIMUM_ITEMS = 102;

    enum LocalDataSetTagEnum : unsigned int {
        CHECKSUM = 1,
        TRACK_TIMESTAMP = 2,
        TRACK_ID = 3,
        TRACK_STATUS = 4,
        TRACK_START_TIME = 5,
        TRACK_END_TIME = 6,
        TRACK_BOUNDING_BOX = 7,
        TRACKER_ALGORITHM = 8,
        TRACK_CONFIDENCE = 9,
        SYSTEM_NAME = 10,
        VERSION_NUMBER = 11,
        SOURCE_SENSOR = 12,
        // The highest tag. `MAXIMUM_ITEMS` is one more, and has to follow if a higher tag is
        // added.
        VTRACK_ITEM_SERIES = 101,
    };

    VTrack();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    bool update(const klv::LocalSet& set);
    // The checksum is left out only on request, so a caller that puts this set inside another has
    // to pass true.
    bool encode(klv::LocalSet& set, bool omitChecksum = false) const;
    // Has to carry the tagged values, the series and `_boundary`. A new member beside the tagged
    // values needs a step here as well.
    bool copy(VTrack& target) const;
    using MetadataSet::clear;
    void clear(LocalDataSetTagEnum tag) { clearItem(tag); }

    unsigned int getNumberOfVTrackItems() const { return countPacks(); }
    /// False also for an ill-formed item, which does not affect the others.
    bool getVTrackItem(VTrackItem& item, unsigned int index) const { return getPack(item, index); }
    /// False for an item that cannot be encoded.
    bool addVTrackItem(const VTrackItem& item) { return addPack(item); }

    bool getTrackTimestamp(unsigned long long& value) const { return get(TRACK_TIMESTAMP, value); }
    bool setTrackTimestamp(unsigned long long value) { return set(TRACK_TIMESTAMP, value); }

    bool getTrackID(UUID& value) const;
    bool setTrackID(const UUID& value) {
        // Build and use the view within this one expression. A vector returned by value is
        // destroyed at its end, and a view kept longer could refer to freed bytes.
        return set(TRACK_ID, items::Values::View(value.toVector()));
    }

    bool getTrackStatus(VTracker::DetectionStatusEnum& value) const;
    bool setTrackStatus(VTracker::DetectionStatusEnum value) {
        // The check comes first, so a status that `toDetectionStatus` maps to `UNKNOWN` gives
        // false and leaves the stored item as it was.
        return VTracker::toDetectionStatus(value) != VTracker::UNKNOWN && set(TRACK_STATUS, value);
    }
    bool getTrackStatus(unsigned char& value) const { return get(TRACK_STATUS, value); }
    // Takes the raw code without the check for `UNKNOWN`. A plain integer selects this overload,
    // because C++ does not convert integers to an enumeration: `setTrackStatus(1)` comes here.
    bool setTrackStatus(unsigned char value) { return set(TRACK_STATUS, value); }

    bool getTrackStartTime(unsigned long long& value) const { return get(TRACK_START_TIME, value); }
    // Start and end are separate items in microseconds, and neither setter looks at the other. A
    // track of two seconds has an end 2000000 above its start.
    bool setTrackStartTime(unsigned long long value) { return set(TRACK_START_TIME, value); }

    bool getTrackEndTime(unsigned long long& value) const { return get(TRACK_END_TIME, value); }
    bool setTrackEndTime(unsigned long long value) { return set(TRACK_END_TIME, value); }

    /// An empty list makes the item absent.
    bool getTrackBoundingBox(std::list<Location>& value) const {
        // Gives a copy of the whole list, so changing it does not change the track. When the item
        // is absent, `value` keeps its former content.
        return getMember(TRACK_BOUNDING_BOX, _boundary, value);
    }
    bool setTrackBoundingBox(const std::list<Location>& value) {
        // Replaces the whole list and does not append. An empty list gives true as well.
        return setList(TRACK_BOUNDING_BOX, _boundary, value);
    }

    bool getTrackerAlgorithm(std::string& value) const { return get(TRACKER_ALGORITHM, value); }
    bool setTrackerAlgorithm(const std::string& value) { return setText(TRACKER_ALGORITHM, value); }

    /// 0 to 100.
    bool getTrackConfidence(unsigned char& value) const { return get(TRACK_CONFIDENCE, value); }
    // The type reaches 255, but only 0 to 100 are valid, so pass a percentage and not a fraction
    // of 255.
    bool setTrackConfidence(unsigned char value) { return set(TRACK_CONFIDENCE, value); }

    /// Up to 127 bytes.
    bool getVMTISystemName(std::string& value) const { return get(SYSTEM_NAME, value); }
    bool setVMTISystemName(const std::string& value) { return setText(SYSTEM_NAME, value); }
    bool getVMTISourceSensor(std::string& value) const { return get(SOURCE_SENSOR, value); }
    bool setVMTISourceSensor(const std::string& value) { return setText(SOURCE_SENSOR, value); }

    /// The edition of MISB ST 0903, by which `encode` codes real numbers.
    bool getVMTILDSVersionNumber(unsigned short& value) const { return get(VERSION_NUMBER, value); }
    // Has to be set before `encode` to affect how that call codes real numbers.
    bool setVMTILDSVersionNumber(unsigned short value) { return set(VERSION_NUMBER, value); }

private:
    struct Definition;

    // The presence of `TRACK_BOUNDING_BOX` decides whether this counts. `setList` does not assign
    // an empty list to it but clears the item, so do not judge presence by the size of the list.
    std::list<Location> _boundary;
};

}  // namespace quarnel::misb
