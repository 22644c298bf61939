#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs {

/// Extracts the line-21 (CEA-608) byte pairs from the ATSC A/53 caption data in video user data.
/// The pairs keep their parity bits and are not interpreted; CEA-708 service data is skipped.
///
/// `read` the user data, cut anywhere, and `decode` each enabled field before the next `read`,
/// which discards the pairs that were not collected.
class QUARNEL_API EIA708Decoder {
public:
    enum ClosedCaptionDataTypeEnum : int { FIELD_1 = 0, FIELD_2 = 1 };
    static constexpr unsigned int MAX_READ_LENGTH = 1 << 20;

    bool initialize() { return true; }
    /// Forgets the input and the pairs, but not which fields are enabled.
    void reset();

    /// No field is enabled at first.
    void setEnabled(ClosedCaptionDataTypeEnum type, bool enabled);
    bool isEnabled(ClosedCaptionDataTypeEnum type) const;

    /// False for a null pointer or more than `MAX_READ_LENGTH` bytes.
    bool read(const unsigned char* data, unsigned int length);
    /// Takes up to `length` bytes out of `data`; false also when it has none to give.
    bool read(Buffer& data, unsigned int length);

    /// Moves the field's pairs to the end of `out`; false when there are none.
    bool decode(ClosedCaptionDataTypeEnum type, Buffer& out);

private:
    struct Field {
        bool enabled = false;
        std::vector<std::uint8_t> pairs;
    };

    void processBuffer();
    void collect(std::span<const std::uint8_t> constructs);

    std::vector<std::uint8_t> _input;
    std::array<Field, 2> _fields;
};

}  // namespace quarnel::codecs
