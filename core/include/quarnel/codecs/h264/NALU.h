#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::h264 {

/// One NAL unit: its header byte and payload, without a start code.
class QUARNEL_API NALU {
public:
    /// The values of nal_unit_type (H.264 table 7-1) that the SDK tells apart.
    enum TypeEnum : std::uint8_t {
        NON_IDR_SLICE = 1,
        SLICE_PARTITION_A = 2,
        IDR_SLICE = 5,
        SEI = 6,
        SEQUENCE_PARAMETER_SET = 7,
        PICTURE_PARAMETER_SET = 8,
        ACCESS_UNIT_DELIMITER = 9,
        AUXILIARY_SLICE = 19,
        SLICE_EXTENSION = 20,
    };

    bool isValid() const { return !_bytes.empty(); }
    /// nal_ref_idc; 0 when not valid.
    std::uint8_t getReferenceIDC() const { return isValid() ? _bytes[0] >> 5 : 0; }
    /// nal_unit_type; 0 when not valid.
    std::uint8_t getType() const { return isValid() ? _bytes[0] & 0x1F : 0; }
    /// The length in the form in which the unit was set.
    unsigned int getLength() const { return static_cast<unsigned int>(_bytes.size()); }
    /// Whether it was set without emulation prevention bytes.
    bool isRBSP() const { return _isRBSP; }
    /// The unit in the form in which it was set.
    std::span<const std::uint8_t> getBytes() const { return _bytes; }

    /// Appends the unit to `out`, with emulation prevention bytes or as RBSP. False when not valid.
    bool get(Buffer& out, bool withEmulationPrevention) const;

    /// Takes `length` bytes, which have no emulation prevention bytes if `isRBSP`. False, leaving
    /// the unit not valid, when there are none or too few, or when the forbidden bit is set.
    bool set(Buffer& source, unsigned int length, bool isRBSP);
    bool set(const unsigned char* data, unsigned int length, bool isRBSP);
    void reset() { _bytes.clear(); }

private:
    std::vector<std::uint8_t> _bytes;
    bool _isRBSP = false;
};

}  // namespace quarnel::codecs::h264
