/*
 * Parses a picture parameter set, whose layout depends in part on the sequence parameter set that
 * it refers to. The overloads for a unit and for plain bytes make a buffer and pass it to the
 * third, which does the parsing. Optional parts have their own methods, which continue on the same
 * SyntaxReader, so the order of the calls is the order of the bitstream.
 */
#include "quarnel/codecs/h264/PictureParameterSet.h"

#include <bit>

#include "core/src/codecs/h264/SyntaxReader.h"
#include "quarnel/codecs/h264/SequenceParameterSet.h"

namespace quarnel::codecs::h264 {
namespace {

/// slice_group_map_type
enum SliceGroupMap { Interleaved, Dispersed, Foreground, BoxOut, RasterScan, Wipe, Explicit };

}  // namespace

// Resets before the type is checked, so a refused unit does not leave the previous contents
// behind.
bool PictureParameterSet::read(const NALU& unit, const SequenceParameterSet& sps) {
    reset();
    if (unit.getType() != NALU::PICTURE_PARAMETER_SET) return false;
    RBSP rbsp(unit);
    return read(rbsp.buffer, rbsp.buffer.getLength(), sps);
}

bool PictureParameterSet::read(const unsigned char* rbsp, unsigned int length,
                               const SequenceParameterSet& sps) {
    RBSP copy(rbsp, length);
    return read(copy.buffer, length, sps);
}

bool PictureParameterSet::read(Buffer& rbsp, unsigned int length, const SequenceParameterSet& sps) {
    reset();
    BitBuffer bits;
    if (!bits.initialize(&rbsp, length) || !sps.isValid()) return false;

    SyntaxReader in(bits);
    in.ue(_picParameterSetID, 255);
    // The chroma format of another sequence could lead to a wrong number of scaling lists below.
    in.require(in.ue(_seqParameterSetID, 31) == sps.getSeqParameterSetID());
    in.flag(_entropyCodingModeFlag);
    in.flag(_picOrderPresentFlag);
    if (in.ue(_numSliceGroupsMinus1) > 0) readSliceGroups(in);
    in.ue(_numRefIdxl0ActiveMinus1, 31);
    in.ue(_numRefIdxl1ActiveMinus1, 31);
    in.flag(_weightedPredFlag);
    in.u(_weightedBipredIDC, 2, 2);
    // The lowest value allowed depends on the sequence's luma bit depth, so only the upper bound
    // is fixed here.
    in.se(_picInitQPMinus26, -SyntaxReader::kAnySigned, 25);
    in.se(_picInitQSMinus26, -26, 25);
    in.se(_chromaQPIndexOffset, -12, 12);
    in.flag(_deblockingFilterControlPresentFlag);
    in.flag(_constrainedIntraPredFlag);
    in.flag(_redundantPicCntPresentFlag);
    if (in.moreData()) {
        readHighProfileElements(in, sps);
    } else if (in.ok()) {
        // Streams without the later elements use one offset for both chroma components.
        _secondChromaQPIndexOffset = _chromaQPIndexOffset;
    }
    return _valid = in.ok();
}

void PictureParameterSet::readSliceGroups(SyntaxReader& in) {
    switch (in.ue(_sliceGroupMapType, Explicit)) {
        case Interleaved:
            // Each group has a run length, hence `<=` with a number that is one too small. in.ok()
            // ends the loop at the first failed read, however large the count is.
            while (in.ok() && _runLengthMinus1.size() <= _numSliceGroupsMinus1) {
                in.append(_runLengthMinus1, in.readUE());
            }
            break;
        case Foreground:
            // The last group is the background and has no rectangle, hence `<`: three groups have
            // two.
            while (in.ok() && _topLeft.size() < _numSliceGroupsMinus1) {
                in.append(_topLeft, in.readUE());
                in.append(_bottomRight, in.readUE());
            }
            break;
        case BoxOut:
        case RasterScan:
        case Wipe:
            in.flag(_sliceGroupChangeDirectionFlag);
            in.ue(_sliceGroupChangeRateMinus1);
            break;
        case Explicit:
            in.ue(_picSizeInMapUnitsMinus1);
            while (in.ok() && _sliceGroupID.size() <= _picSizeInMapUnitsMinus1) {
                // Just enough bits for the highest group number: three groups make it 2, which
                // takes 2 bits, and five make it 4, which takes 3.
                in.append(_sliceGroupID,
                          in.readU(std::bit_width(_numSliceGroupsMinus1), _numSliceGroupsMinus1));
            }
            break;
        // Dispersed has no further elements.
        default: break;
    }
}

void PictureParameterSet::readHighProfileElements(SyntaxReader& in,
                                                  const SequenceParameterSet& sps) {
    in.flag(_transform8x8ModeFlag);
    if (in.flag(_picScalingMatrixPresentFlag)) {
        // Six 4x4 lists come first. Those for 8x8 blocks follow only if that transform is on: two,
        // or six for 4:4:4, which makes 6, 8 or 12 in all.
        const unsigned int largeLists = sps.getChromaFormatIDC() == 3 ? 6 : 2;
        in.scalingLists(6 + (_transform8x8ModeFlag ? largeLists : 0), _picScalingListPresentFlag,
                        _scalingList);
    }
    in.se(_secondChromaQPIndexOffset);
}

}  // namespace quarnel::codecs::h264
