/*
 * Reads a picture's header, coding extension and display extension into one record, in that order.
 * `parseHeader` assumes a whole frame, `parseCodingExtension` replaces that structure and sets the
 * flags, and `parseDisplayExtension` derives its number of offsets from them through
 * `getNumberOfFields`. Values are stored as they are read, so the record may be half filled after
 * a false return.
 */
#include "quarnel/codecs/mpeg2/video/Picture.h"

#include "core/src/codecs/mpeg2/video/stream/HeaderBits.h"
#include "core/src/codecs/stream/GroupTimeCode.h"
#include "libs/bytes/BitReader.h"

namespace quarnel::codecs::mpeg2 {

using bytes::BitReader;

void Picture::getDisplayOffset(unsigned int index, int& horizontal, int& vertical) const {
    if (index >= _displayOffsets.size()) return;
    horizontal = _displayOffsets[index].horizontal;
    vertical = _displayOffsets[index].vertical;
}

bool Picture::parseHeader(std::span<const unsigned char> unit) {
    BitReader bits(unit);
    _temporalReference = bits.read(10);
    const unsigned type = bits.read(3);
    if (type < CODING_I || type > CODING_D) return false;
    _codingType = CodingTypeEnum(type);
    _vbvDelay = bits.read(16);
    const int directions = type == CODING_B ? 2 : type == CODING_P ? 1 : 0;
    // `first` limits the loop to the directions coded for this type; reading more would take bits
    // that belong to the next field.
    for (VectorCoding& coding : std::span(_vectorCodings).first(directions)) {
        coding.fullPel = bits.flag();
        coding.fCode = bits.read(3);
    }
    _structure = STRUCTURE_FRAME;
    return bits.ok();
}

bool Picture::parseCodingExtension(std::span<const unsigned char> unit) {
    BitReader bits = afterIdentifier(unit);
    _hasCodingExtension = true;
    for (auto& direction : _fCodes) {
        for (unsigned char& code : direction) code = bits.read(4);
    }
    _intraDCPrecision = bits.read(2);
    _structure = StructureEnum(bits.read(2));
    // Stream order again matters here: swapping two entries would swap their meanings without any
    // failure.
    for (bool* flag : {&_topFieldFirst, &_framePredictionFrameDCT, &_concealmentMotionVectors,
                       &_qScaleType, &_intraVLCFormat, &_alternateScan, &_repeatFirstField,
                       &_chroma420Type, &_progressiveFrame, &_compositeDisplay}) {
        *flag = bits.flag();
    }
    if (_compositeDisplay) {
        _vAxis = bits.read(1);
        _fieldSequence = bits.read(3);
        _subCarrier = bits.read(1);
        _burstAmplitude = bits.read(7);
        _subCarrierPhase = bits.read(8);
    }
    return bits.ok() && _structure != StructureEnum{};
}

bool Picture::parseDisplayExtension(std::span<const unsigned char> unit, bool progressiveSequence,
                                    DisplayOffset& last) {
    BitReader bits = afterIdentifier(unit);
    const unsigned count = getNumberOfFields(progressiveSequence) / (progressiveSequence ? 2 : 1);
    for (unsigned index = 0; index < _displayOffsets.size(); ++index) {
        if (index < count) {
            DisplayOffset offset;
            offset.horizontal = bits.read(16);
            const bool marker = bits.flag();
            offset.vertical = bits.read(16);
            // Each half of an offset is followed by a marker bit. On failure `last` keeps the
            // latest complete offset.
            if (!marker || !bits.flag()) return false;
            last = offset;
        }
        _displayOffsets[index] = last;
    }
    return true;
}

// A progressive sequence repeats whole frames, so it yields 2, 4 or 6 fields. Otherwise only the
// first field is repeated, which makes 3.
unsigned int Picture::getNumberOfFields(bool progressiveSequence) const {
    if (_structure != STRUCTURE_FRAME) return 1;
    if (!_repeatFirstField) return 2;
    if (!progressiveSequence) return 3;
    return _topFieldFirst ? 6 : 4;
}

}  // namespace quarnel::codecs::mpeg2
