/*
 * Keeps the parameter sets as they arrive and tries each picture set until a slice header parses,
 * so sets must come before the slices that name them.
 */
#include "core/src/codecs/h264/SliceReader.h"

#include "quarnel/codecs/h264/NALU.h"

namespace quarnel::codecs::h264 {

std::optional<SliceHeader> SliceReader::read(const NALU& unit) {
    PictureParameterSet set;
    if (unit.getType() == NALU::SEQUENCE_PARAMETER_SET) _sequence.read(unit);
    if (set.read(unit, _sequence)) _pictureSets[set.getPicParameterSetID()] = set;
    for (const auto& [id, pictureSet] : _pictureSets) {
        if (SliceHeader slice; slice.read(unit, _sequence, pictureSet)) return slice;
    }
    return std::nullopt;
}

}  // namespace quarnel::codecs::h264
