/*
 * Parses the header at the front of an H.264 slice into the fields of `SliceHeader`, guided by the
 * sequence and picture parameter sets that the caller supplies. The overloads of `read` all end in
 * `Parser::parse`, which takes the elements in bitstream order, since the presence and width of
 * later ones depend on earlier ones. Elements that no field keeps are still decoded, because the
 * next one starts where they end. The first failure sticks in the `SyntaxReader`, so most steps do
 * not check for it and `parse` reports it at the end.
 */
#include "quarnel/codecs/h264/SliceHeader.h"

#include <bit>

#include "core/src/codecs/h264/SyntaxReader.h"
#include "quarnel/codecs/h264/PictureParameterSet.h"
#include "quarnel/codecs/h264/SequenceParameterSet.h"

namespace quarnel::codecs::h264 {
namespace {

/// More than the longest lists of modifications, weights and markings can take, so that the slice
/// data need not be copied.
constexpr unsigned int kLongestHeader = 4096;

// Data partitions B and C are absent because they begin with a slice_id and carry no slice header
// of their own.
bool holdsSliceHeader(std::uint8_t type) {
    return type == NALU::NON_IDR_SLICE || type == NALU::SLICE_PARTITION_A ||
           type == NALU::IDR_SLICE || type == NALU::AUXILIARY_SLICE ||
           type == NALU::SLICE_EXTENSION;
}

/// What the NAL unit's header says about the slice in it.
struct UnitFacts {
    bool reference;
    bool idr;
    bool multiview;
};

// A slice extension comes out as not IDR here; `read` corrects that from the extension bytes,
// which hold the flag for such units.
UnitFacts factsOf(std::uint8_t referenceIDC, std::uint8_t type) {
    return {referenceIDC != 0, type == NALU::IDR_SLICE, type == NALU::SLICE_EXTENSION};
}

}  // namespace

class SliceHeader::Parser {
public:
    Parser(SliceHeader& header, const SequenceParameterSet& sps, const PictureParameterSet& pps,
           UnitFacts unit)
        : _header(header), _sps(sps), _pps(pps), _unit(unit) {}

    bool parse(Buffer& rbsp, unsigned int length) {
        _header.reset();
        // A failed condition does not return at once: the steps below still run, but store nothing
        // and read every value as 0.
        _in.require(_bits.initialize(&rbsp, length) && _sps.isValid() && _pps.isValid() &&
                    _pps.getSeqParameterSetID() == _sps.getSeqParameterSetID());
        readPictureIdentity();
        readPictureOrder();
        if (_pps.getRedundantPicCntPresentFlag()) _in.ue(_header._redundantPicCnt, 127);
        readReferenceCounts();
        if (isPredicted()) skipListModification();
        if (is(B)) skipListModification();
        if (isWeighted()) skipWeightTable();
        if (_unit.reference) readReferenceMarking();
        readQuantisation();
        if (_pps.getDeblockingFilterControlPresentFlag()) readDeblocking();
        readSliceGroupChangeCycle();
        // Fields read before a failure keep their values, so a caller has to go by the result or
        // the valid flag.
        return _header._valid = _in.ok();
    }

private:
    enum SliceType { P, B, I, SP, SI };

    // Types 5 to 9 mean the same as 0 to 4, with the promise that the whole picture has that type:
    // 7 % 5 = 2 is I. The enumerators must keep this order.
    bool is(SliceType type) const { return _header._sliceType % 5 == type; }
    bool isPredicted() const { return !is(I) && !is(SI); }
    // For B slices only mode 1 sends a table; mode 2 derives the weights from picture distances.
    bool isWeighted() const {
        return is(B) ? _pps.getWeightedBipredIDC() == 1
                     : isPredicted() && _pps.getWeightedPredFlag();
    }

    void readPictureIdentity() {
        _in.ue(_header._firstMBInSlice);
        _in.ue(_header._sliceType, 9);
        // A slice parses only with the picture set it names, which lets callers try their sets one
        // after another. If the reading fails, the 0 returned may equal the set's ID, but the
        // reader has already failed.
        _in.require(_in.ue(_header._picParameterSetID, 255) == _pps.getPicParameterSetID());
        if (_sps.getSeparateColourPlaneFlag()) _in.u(_header._colourPlaneID, 2, 2);
        // The sequence set gives the width: a stored 0 means 4 bits, so numbers run from 0 to 15.
        _in.u(_header._frameNum, _sps.getLog2MaxFrameNumMinus4() + 4u);
        if (!_sps.getFrameMBSOnlyFlag() && _in.flag(_header._fieldPicFlag)) {
            _in.flag(_header._bottomFieldFlag);
        }
        if (_unit.idr) _in.ue(_header._idrPicID, 65535);
    }

    // Type 2 derives the order from frame_num and sends nothing here. A field never carries the
    // delta for the bottom field.
    void readPictureOrder() {
        const bool hasBottomDelta = _pps.getPicOrderPresentFlag() && !_header._fieldPicFlag;
        if (_sps.getPicOrderCntType() == 0) {
            _in.u(_header._picOrderCntLSB, _sps.getLog2MaxPicOrderCntLSBMinus4() + 4u);
            if (hasBottomDelta) _in.se(_header._deltaPicOrderCntBottom);
        } else if (_sps.getPicOrderCntType() == 1 && !_sps.getDeltaPicOrderAlwaysZeroFlag()) {
            _in.se(_header._deltaPicOrderCnt[0]);
            if (hasBottomDelta) _in.se(_header._deltaPicOrderCnt[1]);
        }
    }

    void readReferenceCounts() {
        if (is(B)) _in.flag(_header._directSpatialMVPredFlag);
        // The defaults below are assigned directly, past the reader's check, so a failed header
        // has to leave before them.
        if (!_in.ok()) return;
        _header._numRefIdxl0ActiveMinus1 = _pps.getNumRefIdxl0ActiveMinus1();
        _header._numRefIdxl1ActiveMinus1 = _pps.getNumRefIdxl1ActiveMinus1();
        // Without the override flag, the picture set's counts stand. They must be settled before
        // the weight table, whose length they give.
        if (isPredicted() && _in.flag(_header._numRefIdxActiveOverrideFlag)) {
            _in.ue(_header._numRefIdxl0ActiveMinus1, 31);
            if (is(B)) _in.ue(_header._numRefIdxl1ActiveMinus1, 31);
        }
    }

    // One list of H.264 clause 7.3.3.1 or H.7.3.3.1.1.
    void skipListModification() {
        constexpr std::uint64_t kEndOfList = 3;
        // Each code but 3 is followed by one operand: 0, 4, 3 is one modification by 4, then the
        // end. Multiview slices may also use 4 and 5. A failed reading yields 0, not 3, so the
        // loop needs its `ok` test to stop.
        if (!_in.readFlag()) return;
        while (_in.ok() && _in.readUE(_unit.multiview ? 5 : 3) != kEndOfList) _in.readUE();
    }

    // Clause 7.3.3.2.
    void skipWeightTable() {
        const bool hasChroma = !_sps.getSeparateColourPlaneFlag() && _sps.getChromaFormatIDC() != 0;
        _in.readUE(7);
        if (hasChroma) _in.readUE(7);
        // Both lists have the same layout, so one loop takes them together: with stored counts 1
        // and 0, a B slice has 2 + 1 = 3 entries.
        int references = _header._numRefIdxl0ActiveMinus1 + 1;
        if (is(B)) references += _header._numRefIdxl1ActiveMinus1 + 1;
        for (; references > 0; --references) {
            // Luma has a weight and an offset; chroma has such a pair for each of its two
            // components.
            if (_in.readFlag()) skipCodes(2);
            if (hasChroma && _in.readFlag()) skipCodes(4);
        }
    }

    // Clause 7.3.3.3.
    void readReferenceMarking() {
        constexpr int kOperandsOfOperation[] = {0, 1, 1, 2, 1, 0, 1};
        if (_unit.idr) {
            _in.readU(2);  // no_output_of_prior_pics_flag, long_term_reference_flag
        } else if (_in.readFlag()) {
            // Operation 0 ends the list, and so does a failed reading, which also returns 0.
            while (const std::uint64_t operation = _in.readUE()) {
                // Operation 5 drops all reference pictures and restarts frame_num; the flag stays
                // set whatever operations follow.
                _header._restartsNumbers |= operation == 5;
                // The bound keeps an operation above 6 from indexing past the table.
                if (operation < std::size(kOperandsOfOperation)) {
                    skipCodes(kOperandsOfOperation[operation]);
                }
            }
        }
    }

    void skipCodes(int count) {
        for (; count > 0; --count) _in.readUE();
    }

    void readQuantisation() {
        if (_pps.getEntropyCodingModeFlag() && isPredicted()) _in.ue(_header._cabacInitIDC, 2);
        _in.se(_header._sliceQPDelta);
        if (is(SP)) _in.flag(_header._spForSwitchFlag);
        if (is(SP) || is(SI)) _in.se(_header._sliceQSDelta);
    }

    void readDeblocking() {
        // 1 turns the filter off, and then no offsets follow.
        if (_in.ue(_header._disableDeblockingFilterIDC, 2) == 1) return;
        _in.se(_header._sliceAlphaC0OffsetDiv2, -6, 6);
        _in.se(_header._sliceBetaOffsetDiv2, -6, 6);
    }

    // Clause 7.4.3 gives the element Ceil(Log2(units / rate + 1)) bits.
    void readSliceGroupChangeCycle() {
        const int mapType = _pps.getSliceGroupMapType();
        // Only map types 3 to 5 have groups that change from picture to picture.
        if (_pps.getNumSliceGroupsMinus1() == 0 || mapType < 3 || mapType > 5) return;
        const std::uint64_t units = (std::uint64_t{_sps.getPicWidthInMBSMinus1()} + 1) *
                                    (std::uint64_t{_sps.getPicHeightInMapUnitsMinus1()} + 1);
        const std::uint64_t rate = std::uint64_t{_pps.getSliceGroupChangeRateMinus1()} + 1;
        // This rounds units / rate up, and the bit width of that equals the clause's formula. With
        // 99 units and a rate of 10, cycles is 98 / 10 + 1 = 10, which takes 4 bits, as does
        // Ceil(Log2(10.9)).
        const std::uint64_t cycles = (units - 1) / rate + 1;
        _in.u(_header._sliceGroupChangeCycle, static_cast<unsigned int>(std::bit_width(cycles)));
    }

    SliceHeader& _header;
    const SequenceParameterSet& _sps;
    const PictureParameterSet& _pps;
    UnitFacts _unit;
    BitBuffer _bits;
    SyntaxReader _in{_bits};
};

bool SliceHeader::read(const NALU& unit, const SequenceParameterSet& sps,
                       const PictureParameterSet& pps) {
    // Clears the old values even when the unit is turned away before `parse` runs.
    reset();
    if (!holdsSliceHeader(unit.getType())) return false;
    RBSP rbsp(unit, kLongestHeader);
    UnitFacts facts = factsOf(unit.getReferenceIDC(), unit.getType());
    // The extension stands between the unit's first byte and the slice header. A set top bit marks
    // a scalable slice, whose header differs, so it is refused.
    if (facts.multiview) {
        constexpr std::uint8_t kScalableFlag = 0x80;
        constexpr std::uint8_t kNonIDRFlag = 0x40;
        const auto extension = takeBytes(rbsp.buffer, 3);  // nal_unit_header_mvc_extension()
        if (!extension || (extension->front() & kScalableFlag)) return false;
        facts.idr = !(extension->front() & kNonIDRFlag);
    }
    return Parser(*this, sps, pps, facts).parse(rbsp.buffer, rbsp.buffer.getLength());
}

// Takes the unit type as given and expects the bits to begin at the slice header itself, behind
// any NAL unit header.
bool SliceHeader::read(Buffer& rbsp, unsigned int length, const SequenceParameterSet& sps,
                       const PictureParameterSet& pps, std::uint8_t referenceIDC,
                       std::uint8_t unitType) {
    return Parser(*this, sps, pps, factsOf(referenceIDC, unitType)).parse(rbsp, length);
}

bool SliceHeader::read(const unsigned char* rbsp, unsigned int length,
                       const SequenceParameterSet& sps, const PictureParameterSet& pps,
                       std::uint8_t referenceIDC, std::uint8_t unitType) {
    RBSP copy(rbsp, length);
    return read(copy.buffer, length, sps, pps, referenceIDC, unitType);
}

// An index past the array reads as 0, and the setter ignores it.
std::int32_t SliceHeader::getDeltaPicOrderCnt(unsigned int index) const {
    return index < _deltaPicOrderCnt.size() ? _deltaPicOrderCnt[index] : 0;
}

void SliceHeader::setDeltaPicOrderCnt(std::int32_t value, unsigned int index) {
    if (index < _deltaPicOrderCnt.size()) _deltaPicOrderCnt[index] = value;
}

}  // namespace quarnel::codecs::h264
