/*
 * Reads and writes the set for one track, whose contents lie in three places: _values, the
 * boundary object and the series kept by the SeriesSet base. update first translates the received
 * codes to the linear ones used inside, then reads items and series. encode goes the opposite way
 * and ends with the checksum.
 */
#include "quarnel/misb/vmti/VTrack.h"

#include "core/src/misb/vmti/Editions.h"
#include "core/src/misb/vmti/Members.h"

namespace quarnel::misb {

using namespace items;

struct VTrack::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {CHECKSUM,           unsignedInteger(2)},
        {TRACK_TIMESTAMP,    kTime},
        {TRACK_ID,           opaque().within(16, 16).alsoOnReceipt()},
        {TRACK_STATUS,       unsignedInteger(1)},
        {TRACK_START_TIME,   kTime},
        {TRACK_END_TIME,     kTime},
        {TRACK_BOUNDING_BOX, structured()},
        {TRACKER_ALGORITHM,  text()},
        {TRACK_CONFIDENCE,   kPercentage},
        {SYSTEM_NAME,        kShortName},
        {VERSION_NUMBER,     compactInteger(2)},
        {SOURCE_SENSOR,      kShortName},
        {VTRACK_ITEM_SERIES, structured()},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = std::to_array(LOCAL_SET_KEY),
        .checksum = {CHECKSUM, 2, runningSum},
    };

    // The item series is structured as well but has no pair here, because readSeries, writeSeries
    // and copySeries carry it.
    static auto members(auto& track) {
        return std::make_tuple(Member{TRACK_BOUNDING_BOX, track._boundary});
    }
};

VTrack::VTrack() : SeriesSet(Definition::kFormat) {}

void VTrack::getDefaultLocalSetKey(unsigned char key[16]) {
    std::ranges::copy(LOCAL_SET_KEY, key);
}

bool VTrack::update(const klv::LocalSet& received) {
    const Lock lock(_mutex);
    // Cleared before the key is compared, so a set with a foreign key still costs the old values.
    _values.clear();
    if (received.getKey() != _localKey) return false;
    const auto translated = toLinearCodes(received, kVTrackTranslation);
    // Holds the translated copy, if there is one, for as long as the reference below may point
    // into it.
    const klv::LocalSet& set = translated ? *translated : received;
    readItems(_values, Definition::members(*this), set);
    return readSeries(set);
}

bool VTrack::encode(klv::LocalSet& set, bool omitChecksum) const {
    const Lock lock(_mutex);
    // The order matters: the translation needs the items and the series in place, and the checksum
    // has to cover the codes as they are finally sent. A failing step ends the chain and may leave
    // the set partly filled.
    return set.set(_localKey) && writeItems(_values, Definition::members(*this), set) &&
           writeSeries(set) && toCodesOfItsEdition(set, kVTrackTranslation) &&
           (omitChecksum || writeChecksum(set));
}

bool VTrack::copy(VTrack& target) const {
    return copyTo(target, [&] {
        copyMembers(_values, Definition::members(*this), Definition::members(target));
        copySeries(target);
    });
}

bool VTrack::getTrackID(UUID& value) const {
    const Lock lock(_mutex);
    return value.set(codecs::toBytes(_values.bytes(TRACK_ID)));
}

bool VTrack::getTrackStatus(VTracker::DetectionStatusEnum& value) const {
    unsigned char code = 0;
    if (!getTrackStatus(code)) return false;
    value = VTracker::toDetectionStatus(code);
    return true;
}

}  // namespace quarnel::misb
