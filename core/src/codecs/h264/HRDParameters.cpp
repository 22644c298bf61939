/*
 * Reads the elements in the order of the bitstream. Single reads are not checked; in.ok() at the
 * end decides whether the whole is valid.
 */
#include "quarnel/codecs/h264/HRDParameters.h"

#include "core/src/codecs/h264/SyntaxReader.h"

namespace quarnel::codecs::h264 {

bool HRDParameters::read(BitBuffer& bits) {
    reset();
    SyntaxReader in(bits);
    in.ue(_cpbCntMinus1, 31);
    in.u(_bitRateScale, 4);
    in.u(_cpbSizeScale, 4);
    // The element is one less than the number of entries, so 0 still reads one.
    for (unsigned int index = 0; index <= _cpbCntMinus1; ++index) {
        in.append(_bitRateValueMinus1, in.readUE());
        in.append(_cpbSizeValueMinus1, in.readUE());
        in.append(_cbrFlag, in.readFlag());
    }
    in.u(_initialCPBRemovalDelayLengthMinus1, 5);
    in.u(_cpbRemovalDelayLengthMinus1, 5);
    in.u(_dpbOutputDelayLengthMinus1, 5);
    in.u(_timeOffsetLength, 5);
    return _valid = in.ok();
}

}  // namespace quarnel::codecs::h264
