#pragma once

#include <cstdint>

#include "quarnel/codecs/mpeg2/systems/Descriptor.h"

namespace quarnel::codecs::mpeg2 {

/// Names the format of a private stream, such as "KLVA" (ISO/IEC 13818-1 clause 2.6.8).
class QUARNEL_API RegistrationDescriptor : public Descriptor {
public:
    static constexpr unsigned char TAG = 5;

    RegistrationDescriptor();

    bool getFormatIdentifier(std::uint32_t& identifier) const;
    bool setFormatIdentifier(std::uint32_t identifier);
    bool getAdditionalIdentificationInfo(Buffer& out) const;
    /// At most 251 bytes.
    bool setAdditionalIdentificationInfo(Buffer& info, unsigned char length);

protected:
    bool validate(unsigned char tag, const Buffer& data, unsigned char length) const override;
};

}  // namespace quarnel::codecs::mpeg2
