#pragma once

#include <array>
#include <span>

#include "quarnel/Export.h"

namespace quarnel::codecs::mpeg2 {

/// A picture header with its extensions (ISO/IEC 13818-2, 6.2.3). In MPEG-1 the structure is a
/// frame, and all else that the extensions would tell is 0.
class QUARNEL_API Picture {
public:
    enum CodingTypeEnum { CODING_I = 1, CODING_P = 2, CODING_B = 3, CODING_D = 4 };
    enum StructureEnum {
        STRUCTURE_TOP_FIELD = 1,
        STRUCTURE_BOTTOM_FIELD = 2,
        STRUCTURE_FRAME = 3,
    };

    unsigned int getTemporalReference() const { return _temporalReference; }
    CodingTypeEnum getCodingType() const { return _codingType; }
    unsigned int getVBVDelay() const { return _vbvDelay; }
    /// 0 to 3, for 8 to 11 bits.
    unsigned char getIntraDCPrecision() const { return _intraDCPrecision; }
    StructureEnum getStructure() const { return _structure; }

    bool getTopFieldFirstFlag() const { return _topFieldFirst; }
    bool getFramePredictionFrameDCTFlag() const { return _framePredictionFrameDCT; }
    bool getConcealmentMotionVectorsFlag() const { return _concealmentMotionVectors; }
    bool getQScaleTypeFlag() const { return _qScaleType; }
    bool getIntraVLCFormatFlag() const { return _intraVLCFormat; }
    bool getAlternateScanFlag() const { return _alternateScan; }
    bool getRepeatFirstFieldFlag() const { return _repeatFirstField; }
    bool getChroma420TypeFlag() const { return _chroma420Type; }
    bool getProgressiveFrameFlag() const { return _progressiveFrame; }
    bool getCompositeDisplayFlag() const { return _compositeDisplay; }

    /// Frame centre offset 0, 1 or 2, as 16 bits that are not sign-extended. Any other index
    /// writes nothing.
    void getDisplayOffset(unsigned int index, int& horizontal, int& vertical) const;

    unsigned char getVAxis() const { return _vAxis; }
    unsigned char getFieldSequence() const { return _fieldSequence; }
    unsigned char getSubCarrier() const { return _subCarrier; }
    unsigned char getBurstAmplitude() const { return _burstAmplitude; }
    unsigned char getSubCarrierPhase() const { return _subCarrierPhase; }

    /// `direction` is 0 forward or 1 backward, `axis` 0 horizontal or 1 vertical; else 0.
    unsigned char getFCode(unsigned int direction, unsigned int axis) const {
        return direction < 2 && axis < 2 ? _fCodes[direction][axis] : 0;
    }

private:
    friend class MotionPredictor;
    friend class SliceDecoder;
    friend class StreamParser;

    struct DisplayOffset {
        unsigned short horizontal = 0;
        unsigned short vertical = 0;
    };
    /// How the picture header itself, which is all that MPEG-1 has, codes one direction's vectors.
    struct VectorCoding {
        bool fullPel = false;
        unsigned char fCode = 0;
    };

    bool parseHeader(std::span<const unsigned char> unit);
    bool parseCodingExtension(std::span<const unsigned char> unit);
    /// Leaves the last offset read in `last`.
    bool parseDisplayExtension(std::span<const unsigned char> unit, bool progressiveSequence,
                               DisplayOffset& last);
    /// For how many field periods the picture is shown.
    unsigned int getNumberOfFields(bool progressiveSequence) const;

    unsigned int _temporalReference = 0;
    CodingTypeEnum _codingType{};
    unsigned int _vbvDelay = 0;
    std::array<VectorCoding, 2> _vectorCodings{};
    bool _hasCodingExtension = false;
    unsigned char _fCodes[2][2] = {};
    unsigned char _intraDCPrecision = 0;
    StructureEnum _structure{};
    bool _topFieldFirst = false;
    bool _framePredictionFrameDCT = false;
    bool _concealmentMotionVectors = false;
    bool _qScaleType = false;
    bool _intraVLCFormat = false;
    bool _alternateScan = false;
    bool _repeatFirstField = false;
    bool _chroma420Type = false;
    bool _progressiveFrame = false;
    bool _compositeDisplay = false;
    std::array<DisplayOffset, 3> _displayOffsets{};
    unsigned char _vAxis = 0;
    unsigned char _fieldSequence = 0;
    unsigned char _subCarrier = 0;
    unsigned char _burstAmplitude = 0;
    unsigned char _subCarrierPhase = 0;
};

}  // namespace quarnel::codecs::mpeg2
