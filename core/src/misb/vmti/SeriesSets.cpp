/*
 * Implements the sets that carry a series of packs: the series itself, and two sets that add their
 * own item tables, keys and checksum to it. An update reads the plain items first and then indexes
 * the series; an encode writes the key, the items, the series and last the checksum. The public
 * methods lock _mutex and the series helpers rely on that lock.
 */
#include "core/src/misb/vmti/Members.h"
#include "quarnel/misb/vmti/VMTIData.h"
#include "quarnel/misb/vmti/VTrack.h"

namespace quarnel::misb {

using namespace items;

unsigned int SeriesSet::countPacks() const {
    const Lock lock(_mutex);
    return _values.has(kSeriesTag) ? static_cast<unsigned int>(_series.packs.size()) : 0;
}

bool SeriesSet::findPack(const klv::Key& key, unsigned int index,
                         klv::FixedLengthPack& wire) const {
    const Lock lock(_mutex);
    if (!_values.has(kSeriesTag) || index >= _series.packs.size()) return false;
    const auto [offset, length] = _series.packs[index];
    return wire.set(key, ByteSpan(_series.bytes).subspan(offset, length));
}

bool SeriesSet::appendPack(ByteSpan value) {
    const Lock lock(_mutex);
    // A series that is marked absent may still have old bytes and table entries, which must not
    // come back with the new pack.
    if (!_values.has(kSeriesTag)) _series = {};
    // Behind the remains of an ill-formed series no reader would find the new pack.
    const auto& packs = _series.packs;
    // Cuts the bytes at the end of the last indexed pack. With values at offset 1, length 5, and
    // offset 7, length 4, that leaves 11 bytes.
    _series.bytes.resize(packs.empty() ? 0 : packs.back().offset + packs.back().length);

    klv::appendBerLength(_series.bytes, static_cast<std::uint32_t>(value.size()));
    _series.packs.push_back({_series.bytes.size(), value.size()});
    bytes::ByteWriter(_series.bytes).bytes(value);
    return markPresent(kSeriesTag);
}

bool SeriesSet::readSeries(const klv::LocalSet& set) {
    _series.packs.clear();
    _values.clear(kSeriesTag);
    set.forEachItem([this](unsigned int tag, ByteSpan wire) {
        // The first series in the set counts and a repeated one is passed over. The bytes are
        // copied because the table refers to them after the received set is gone.
        if (tag != kSeriesTag || _values.has(tag)) return;
        _series.bytes.assign(wire.begin(), wire.end());
        markPresent(tag);
    });
    if (!_values.has(kSeriesTag)) return true;

    bytes::ByteReader reader(_series.bytes);
    while (!reader.atEnd()) {
        const std::size_t length = klv::readBerLength(reader);
        const std::size_t offset = reader.position();
        // Only a pack that fits into the remaining bytes is indexed. When a later length runs past
        // the end, the result is false, but the packs before it stay available.
        if (reader.skip(length)) _series.packs.push_back({offset, length});
    }
    return reader.ok();
}

// A series without bytes is skipped and counts as success. The checksum goes in after the series,
// so nothing may be added to the set afterwards.
bool SeriesSet::writeSeries(klv::LocalSet& set, bool omitChecksum) const {
    const bool hasBytes = _values.has(kSeriesTag) && !_series.bytes.empty();
    if (hasBytes && set.add(kSeriesTag, _series.bytes) != klv::LocalSet::SUCCESS) return false;
    return omitChecksum || _values.format().checksum.appendTo(set);
}

struct VMTIData::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {CHECKSUM,           unsignedInteger(2)},
        {UNIX_TIMESTAMP,     kTime},
        {SYSTEM_NAME,        kShortName},
        {VERSION_NUMBER,     compactInteger(2)},
        {TARGETS_DETECTED,   compactInteger(2)},
        {TARGETS_REPORTED,   compactInteger(2)},
        {VIDEO_FRAME_NUMBER, kUpTo24Bits},
        {FRAME_WIDTH,        kFrameExtent},
        {FRAME_HEIGHT,       kFrameExtent},
        {SOURCE_SENSOR,      kShortName},
        {HORIZONTAL_FOV,     kFieldOfView},
        {VERTICAL_FOV,       kFieldOfView},
        {VTARGET_SERIES,     structured()},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 0B 01 01 0E 01 03 03 06 00 00 00"),
        .update = Format::Update::Replaces,
        .checksum = {CHECKSUM, 2, runningSum},
    };
};

VMTIData::VMTIData() : SeriesSet(Definition::kFormat) {}

void VMTIData::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

bool VMTIData::update(const klv::LocalSet& set) {
    const Lock lock(_mutex);
    return read(set) && readSeries(set);
}

// The tuple of members is empty because the one structured item of this set is the series, which
// writeSeries adds.
bool VMTIData::encode(klv::LocalSet& set, bool omitChecksum) const {
    const Lock lock(_mutex);
    return set.set(_localKey) && writeItems(_values, std::tuple(), set) &&
           writeSeries(set, omitChecksum);
}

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
        .localKey = makeKey("06 0E 2B 34 02 03 01 01 0E 01 03 03 1E 00 00 00"),
        .checksum = {CHECKSUM, 2, runningSum},
    };

    // Ties the tag of a structured item to the field that holds it; taking auto& lets update and
    // the const encode share it. The series is not listed, as readSeries and writeSeries handle
    // it.
    static auto members(auto& track) {
        return std::make_tuple(Member{TRACK_BOUNDING_BOX, track._boundary});
    }
};

VTrack::VTrack() : SeriesSet(Definition::kFormat) {}

void VTrack::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

// The values are cleared before the key is compared, so a set with a foreign key leaves the track
// empty rather than unchanged. Old packs may remain in the table, but without kSeriesTag they are
// not counted or found.
bool VTrack::update(const klv::LocalSet& set) {
    const Lock lock(_mutex);
    _values.clear();
    if (set.getKey() != _localKey) return false;
    readItems(_values, Definition::members(*this), set);
    return readSeries(set);
}

bool VTrack::encode(klv::LocalSet& set, bool omitChecksum) const {
    const Lock lock(_mutex);
    return set.set(_localKey) && writeItems(_values, Definition::members(*this), set) &&
           writeSeries(set, omitChecksum);
}

// The callback brings over what a track holds outside _values, the bounding box and the series.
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

// The argument is written only if there is a status code.
bool VTrack::getTrackStatus(VTracker::DetectionStatusEnum& value) const {
    unsigned char code = 0;
    if (!getTrackStatus(code)) return false;
    value = VTracker::toDetectionStatus(code);
    return true;
}

}  // namespace quarnel::misb
