/*
 * Reads and writes the target set while keeping its values in linear codes, whatever codes the set
 * on the wire uses. A received set is translated before its items and series are read, and an
 * encoded one is translated back after they have been written.
 */
#include "quarnel/misb/vmti/VMTIData.h"

#include "core/src/misb/vmti/Editions.h"
#include "core/src/misb/vmti/Members.h"

namespace quarnel::misb {

using namespace items;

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
        .localKey = std::to_array(LOCAL_SET_KEY),
        .update = Format::Update::Replaces,
        .checksum = {CHECKSUM, 2, runningSum},
    };
};

VMTIData::VMTIData() : SeriesSet(Definition::kFormat) {}

void VMTIData::getDefaultLocalSetKey(unsigned char key[16]) {
    std::ranges::copy(LOCAL_SET_KEY, key);
}

bool VMTIData::update(const klv::LocalSet& received) {
    const Lock lock(_mutex);
    const auto translated = toLinearCodes(received, kVMTIDataTranslation);
    // The reference may point into translated, which therefore has to live until both reads are
    // done. If there was nothing to translate, the received set is read directly.
    const klv::LocalSet& set = translated ? *translated : received;
    return read(set) && readSeries(set);
}

bool VMTIData::encode(klv::LocalSet& set, bool omitChecksum) const {
    const Lock lock(_mutex);
    // The checksum must come after the translation, which may change bytes that the sum covers.
    return set.set(_localKey) && writeItems(_values, std::tuple(), set) && writeSeries(set) &&
           toCodesOfItsEdition(set, kVMTIDataTranslation) && (omitChecksum || writeChecksum(set));
}

}  // namespace quarnel::misb
