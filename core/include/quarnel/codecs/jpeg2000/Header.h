#pragma once

#include <map>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Size.h"

namespace quarnel::codecs::jpeg2000 {

/// The coding parameters that a main header and a tile-part header can both carry (ISO/IEC 15444-1
/// Annex A). A query for a component or a resolution level that does not exist answers zeros or an
/// empty list. Resolution level 0 is the smallest.
class QUARNEL_API Header {
public:
    /// The second byte of each marker; the first is 0xFF.
    static constexpr unsigned char SOC = 0x4F, SIZ = 0x51, COD = 0x52, COC = 0x53, TLM = 0x55,
                                   PLM = 0x57, PLT = 0x58, QCD = 0x5C, QCC = 0x5D, RGN = 0x5E,
                                   POC = 0x5F, PPM = 0x60, PPT = 0x61, CRG = 0x63, COM = 0x64,
                                   SOT = 0x90, SOP = 0x91, EPH = 0x92, SOD = 0x93, EOC = 0xD9;

    enum ProgressionOrderEnum { LRCP = 0, RLCP = 1, RPCL = 2, PCRL = 3, CPRL = 4 };
    enum TransformEnum { IRREVERSIBLE_9_7 = 0, REVERSIBLE_5_3 = 1 };

    /// The bits of `getCodingStyle`.
    static constexpr unsigned char STYLE_PRECINCTS = 1, STYLE_SOP = 2, STYLE_EPH = 4;
    /// The bits of `getCodeBlockStyle`.
    static constexpr unsigned char BLOCK_BYPASS = 1, BLOCK_RESET = 2, BLOCK_TERMINATE = 4,
                                   BLOCK_CAUSAL = 8, BLOCK_PREDICTABLE = 16,
                                   BLOCK_SEGMENTATION = 32;

    virtual ~Header();
    virtual void clear() = 0;

    /// A whole header was read.
    bool isValid() const { return _valid; }

    ProgressionOrderEnum getProgressionOrder() const { return _coding.order; }
    unsigned int getNumberOfLayers() const { return _coding.layers; }
    unsigned char getMultipleComponentTransform() const { return _coding.componentTransform; }

    unsigned char getCodingStyle(unsigned int component) const;
    unsigned int getNumberOfDecompositionLevels(unsigned int component) const;
    /// One more than the decomposition levels, so never 0.
    unsigned int getNumberOfResolutions(unsigned int component) const;
    /// A nominal code-block is 2^x by 2^y samples.
    Point<unsigned int> getCodeBlockExponents(unsigned int component) const;
    unsigned char getCodeBlockStyle(unsigned int component) const;
    TransformEnum getTransform(unsigned int component) const;
    Size getPrecinctSize(unsigned int component, unsigned int resolution) const;
    Point<unsigned int> getPrecinctExponents(unsigned int component, unsigned int resolution) const;
    /// Of the whole image, without regard to the component's sub-sampling.
    Size getResolutionSize(unsigned int component, unsigned int resolution) const;

    /// 0 none, 1 scalar derived, 2 scalar expounded.
    unsigned char getQuantizationStyle(unsigned int component) const;
    unsigned char getQuantizationGuardBits(unsigned int component) const;
    /// One for each subband: LL, then HL, LH and HH of each level from the lowest.
    std::vector<unsigned int> getQuantizationExponents(unsigned int component) const;
    std::vector<unsigned int> getQuantizationMantissas(unsigned int component) const;

    bool hasRGN(unsigned int component) const { return _coding.regions.contains(component); }
    unsigned char getRegionOfInterestStyle(unsigned int component) const;
    /// The shift, in bit-planes.
    unsigned char getRegionOfInterestParameter(unsigned int component) const;

    bool hasPOC() const { return !_changes.empty(); }
    unsigned int getNumberOfProgressionOrderChanges() const { return _changes.size(); }
    /// The ends are exclusive.
    bool getProgressionOrderChange(unsigned int& firstComponent, unsigned int& endComponent,
                                   unsigned int& firstResolution, unsigned int& endResolution,
                                   unsigned int& endLayer, ProgressionOrderEnum& order,
                                   unsigned int index) const;

    /// Only the last comment is kept.
    bool hasCOM() const { return !_comment.empty(); }
    unsigned short getCommentRegistration() const { return _commentRegistration; }
    /// Appends.
    bool getComment(Buffer& comment) const;

protected:
    using Segment = std::vector<unsigned char>;

    Header() = default;
    Header(const Header&) = default;
    Header& operator=(const Header&) = default;

    /// Consumes two bytes, also when they are no marker.
    static bool getCode(unsigned char& code, Buffer& buffer);
    static bool getUInt16(unsigned short& value, Buffer& buffer);
    static bool getUInt32(unsigned int& value, Buffer& buffer);
    /// Reads a length field that lies in the range given; `length` is what follows that field, and
    /// is all there.
    static bool getLength(unsigned short& length, Buffer& buffer, unsigned short minimum,
                          unsigned short maximum);
    static bool setUInt16(Buffer& buffer, unsigned short value);
    /// `getLength`, and then those bytes.
    static std::optional<Segment> takeSegment(Buffer& buffer, unsigned short minimum,
                                              unsigned short maximum = 0xFFFF);
    /// Appends a segment, with its length field, to `stored`.
    static bool storeSegment(Segment& stored, Buffer& buffer, unsigned short minimum);
    static bool skipSegment(Buffer& buffer, unsigned char code);

    /// Each starts at the length field and consumes the whole segment.
    bool readCOD(Buffer& buffer, unsigned int components);
    bool readCOC(Buffer& buffer, unsigned int components);
    bool readQCD(Buffer& buffer, unsigned int components);
    bool readQCC(Buffer& buffer, unsigned int components);
    bool readRGN(Buffer& buffer, unsigned int components);
    bool readPOC(Buffer& buffer, unsigned int components);
    bool readCOM(Buffer& buffer);

    /// Inherits all but the progression order changes and the comment.
    bool initialize(const Header& other);
    bool finalize(unsigned int components, const Size& grid, const Point<unsigned int>& offset);
    void reset();
    void setValid(bool valid) { _valid = valid; }

private:
    struct CodingStyleStruct {
        unsigned char style = 0;
        unsigned int levels = 0;
        Point<unsigned int> blockExponents;
        unsigned char blockStyle = 0;
        TransformEnum transform = IRREVERSIBLE_9_7;
        std::vector<unsigned char> precinctExponents;  ///< PPy in the high nibble, PPx in the low.
    };

    struct QuantizationStruct {
        unsigned char style = 0;
        unsigned char guardBits = 0;
        std::vector<unsigned int> exponents;
        std::vector<unsigned int> mantissas;
    };

    /// What a tile inherits.
    struct Coding {
        ProgressionOrderEnum order = LRCP;
        unsigned int layers = 0;
        unsigned char componentTransform = 0;
        std::vector<CodingStyleStruct> styles;
        std::vector<QuantizationStruct> quantizations;
        std::map<unsigned int, std::pair<unsigned char, unsigned char>> regions;
    };

    struct Change {
        unsigned int firstResolution, firstComponent, endLayer, endResolution, endComponent, order;
    };

    static bool read(CodingStyleStruct& coding, std::span<const unsigned char> fields,
                     unsigned char style);
    static bool read(QuantizationStruct& quantization, std::span<const unsigned char> fields);
    const CodingStyleStruct& styleOf(unsigned int component) const;
    const QuantizationStruct& quantizationOf(unsigned int component) const;

    bool _valid = false;
    Coding _coding;
    Size _grid;
    Point<unsigned int> _offset;
    std::vector<Change> _changes;
    unsigned short _commentRegistration = 0;
    Segment _comment;
};

}  // namespace quarnel::codecs::jpeg2000
