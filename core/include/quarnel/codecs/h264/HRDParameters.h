/*
 * Holds the parameters of the H.264 hypothetical reference decoder, filled either by parsing or
 * through setters. Parsing starts wherever the bit reader stands, so the caller must have consumed
 * everything before this structure. The validity flag is kept apart from the values: no value
 * setter touches it.
 */
#pragma once

#include <cstdint>
#include <vector>

#include "quarnel/Export.h"

namespace quarnel::codecs::h264 {

// A reference parameter needs no full definition, which keeps the bit reader out of this header.
class BitBuffer;

/// hrd_parameters() of H.264 clause E.1.2. The accessors are named after the syntax elements, and
/// the setters check nothing.
class QUARNEL_API HRDParameters {
public:
    /// Parses at the position of `bits`; false when they are cut short or a value is out of range.
    bool read(BitBuffer& bits);

    bool isValid() const { return _valid; }
    void setValidity(bool valid) { _valid = valid; }
    // Assigns a fresh object, so the flag turns false, the numbers return to 0 and the lists
    // become empty.
    void reset() { *this = {}; }

    // One less than the number of buffers: 0 stands for one. Setting it does not resize the three
    // lists below, which must be kept in step by the caller.
    std::uint8_t getCPBCntMinus1() const { return _cpbCntMinus1; }
    void setCPBCntMinus1(std::uint8_t value) { _cpbCntMinus1 = value; }
    // The standard gives a rate as (value + 1) * 2^(6 + scale) bits a second: value 15624 with
    // scale 0 is 15625 * 64 = 1000000.
    std::uint8_t getBitRateScale() const { return _bitRateScale; }
    void setBitRateScale(std::uint8_t value) { _bitRateScale = value; }
    std::uint8_t getCPBSizeScale() const { return _cpbSizeScale; }
    void setCPBSizeScale(std::uint8_t value) { _cpbSizeScale = value; }

    // One entry for each coded picture buffer.
    std::vector<std::uint32_t> getBitRateValueMinus1() const { return _bitRateValueMinus1; }
    void setBitRateValueMinus1(const std::vector<std::uint32_t>& value) {
        _bitRateValueMinus1 = value;
    }
    std::vector<std::uint32_t> getCPBSizeValueMinus1() const { return _cpbSizeValueMinus1; }
    void setCPBSizeValueMinus1(const std::vector<std::uint32_t>& value) {
        _cpbSizeValueMinus1 = value;
    }
    // Returns a copy, so changes to it reach the object only through the setter.
    std::vector<bool> getCBRFlag() const { return _cbrFlag; }
    void setCBRFlag(const std::vector<bool>& value) { _cbrFlag = value; }

    std::uint8_t getInitialCPBRemovalDelayLengthMinus1() const {
        return _initialCPBRemovalDelayLengthMinus1;
    }
    void setInitialCPBRemovalDelayLengthMinus1(std::uint8_t value) {
        _initialCPBRemovalDelayLengthMinus1 = value;
    }
    std::uint8_t getCPBRemovalDelayLengthMinus1() const { return _cpbRemovalDelayLengthMinus1; }
    void setCPBRemovalDelayLengthMinus1(std::uint8_t value) {
        _cpbRemovalDelayLengthMinus1 = value;
    }
    std::uint8_t getDPBOutputDelayLengthMinus1() const { return _dpbOutputDelayLengthMinus1; }
    void setDPBOutputDelayLengthMinus1(std::uint8_t value) { _dpbOutputDelayLengthMinus1 = value; }
    // A plain length, unlike the three before it, where 23 means 24 bits. Here 0 means that no
    // time offset is coded.
    std::uint8_t getTimeOffsetLength() const { return _timeOffsetLength; }
    void setTimeOffsetLength(std::uint8_t value) { _timeOffsetLength = value; }

private:
    bool _valid = false;
    std::uint8_t _cpbCntMinus1 = 0;
    std::uint8_t _bitRateScale = 0;
    std::uint8_t _cpbSizeScale = 0;
    std::vector<std::uint32_t> _bitRateValueMinus1;
    std::vector<std::uint32_t> _cpbSizeValueMinus1;
    std::vector<bool> _cbrFlag;
    std::uint8_t _initialCPBRemovalDelayLengthMinus1 = 0;
    std::uint8_t _cpbRemovalDelayLengthMinus1 = 0;
    std::uint8_t _dpbOutputDelayLengthMinus1 = 0;
    std::uint8_t _timeOffsetLength = 0;
};

}  // namespace quarnel::codecs::h264
