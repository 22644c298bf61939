/*
 * Reads and writes the tracking details of a target: simple values in _values, and boundary, locus
 * and two motion packs as member objects. The number of locus points is derived, not stored:
 * update drops the received count, encode works it out for the output, and getNumberOfLocusPoints
 * asks the locus itself. So the count cannot disagree with the points held.
 */
#include "quarnel/misb/vmti/VTracker.h"

#include "core/src/misb/vmti/Members.h"

namespace quarnel::misb {

using namespace items;

struct VTracker::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {TARGET_ID,              compactInteger(8)},
        {DETECTION_STATUS,       unsignedInteger(1)},
        {START_TIME_STAMP,       kTime},
        {END_TIME_STAMP,         kTime},
        {BOUNDING_BOX,           structured()},
        {ALGORITHM,              text()},
        {CONFIDENCE,             kPercentage},
        {NUMBER_OF_LOCUS_POINTS, compactInteger(8)},
        {LOCUS,                  structured()},
        {VELOCITY,               structured()},
        {ACCELERATION,           structured()},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = std::to_array(LOCAL_SET_KEY),
    };

    static auto members(auto& tracker) {
        return std::tuple(Member{BOUNDING_BOX, tracker._boundary}, Member{LOCUS, tracker._locus},
                          Member{VELOCITY, tracker._velocity},
                          Member{ACCELERATION, tracker._acceleration});
    }
};

VTracker::VTracker() : VMTISet(Definition::kFormat) {}

void VTracker::getDefaultLocalSetKey(unsigned char key[16]) {
    std::ranges::copy(LOCAL_SET_KEY, key);
}

bool VTracker::update(const klv::LocalSet& set) {
    const Lock lock(_mutex);
    if (set.getKey() != _localKey) return false;
    readItems(_values, Definition::members(*this), set);
    // A count from outside may differ from the points that were read, so it is not kept.
    _values.clear(NUMBER_OF_LOCUS_POINTS);
    return true;
}

bool VTracker::encode(klv::LocalSet& set) const {
    const Lock lock(_mutex);
    // A copy, because this method is const and the count belongs in the output only.
    Values values = _values;
    if (values.has(LOCUS) && !_locus.empty()) values.set(NUMBER_OF_LOCUS_POINTS, _locus.size());
    // Finds a motion pack that is marked as set but has no X. Such a pack makes encode fail,
    // though only after the items have been written, so the set is already filled when false is
    // returned.
    const auto isEmpty = [&](unsigned int tag, const MotionPack& pack) {
        return values.has(tag) && !pack.isSet(MotionPack::X);
    };
    return set.set(_localKey) && writeItems(values, Definition::members(*this), set) &&
           !isEmpty(VELOCITY, _velocity) && !isEmpty(ACCELERATION, _acceleration);
}

bool VTracker::copy(VTracker& target) const {
    return copyTo(target, [&] {
        copyMembers(_values, Definition::members(*this), Definition::members(target));
    });
}

bool VTracker::getDetectionStatus(DetectionStatusEnum& value) const {
    unsigned char code = 0;
    if (!getDetectionStatus(code)) return false;
    value = toDetectionStatus(code);
    return true;
}

bool VTracker::getNumberOfLocusPoints(unsigned short& value) const {
    const Lock lock(_mutex);
    // Without a locus there is no count, whereas a locus that is set but empty gives 0 and true.
    if (!_values.has(LOCUS)) return false;
    value = static_cast<unsigned short>(_locus.size());
    return true;
}

}  // namespace quarnel::misb
