#pragma once

#include <cstdint>

#include "quarnel/codecs/mpeg2/systems/Descriptor.h"

namespace quarnel::codecs::mpeg2 {

/// Announces a metadata service in an elementary stream (ISO/IEC 13818-1 clause 2.6.60).
///
/// Which fields exist depends on others, as noted below. The accessors of an absent field are
/// false, as are all accessors when `read` has brought in a malformed body.
class QUARNEL_API MetadataDescriptor : public Descriptor {
public:
    static constexpr unsigned char TAG = 38;

    MetadataDescriptor();

    /// An application format of 0xFFFF stands for an identifier, and is set only by setting one.
    bool getMetadataApplicationFormat(std::uint16_t& format) const;
    bool setMetadataApplicationFormat(std::uint16_t format);
    bool getMetadataApplicationFormatIdentifier(std::uint32_t& identifier) const;
    bool setMetadataApplicationFormatIdentifier(std::uint32_t identifier);

    /// The same holds for a format of 0xFF.
    bool getMetadataFormat(std::uint8_t& format) const;
    bool setMetadataFormat(std::uint8_t format);
    bool getMetadataFormatIdentifier(std::uint32_t& identifier) const;
    bool setMetadataFormatIdentifier(std::uint32_t identifier);

    bool getMetadataServiceID(std::uint8_t& id) const;
    bool setMetadataServiceID(std::uint8_t id);

    bool getDSMCCFlag(bool& flag) const;
    bool setDSMCCFlag(bool flag);
    /// With the DSM-CC flag.
    bool getServiceIdentificationRecord(Buffer& out) const;
    bool setServiceIdentificationRecord(Buffer& data, unsigned char length);

    /// Three bits that choose one of the next four fields. A newly chosen field is empty.
    bool getDecoderConfigFlags(std::uint8_t& flags) const;
    bool setDecoderConfigFlags(std::uint8_t flags);
    /// With flags of 1.
    bool getDecoderConfig(Buffer& out) const;
    bool setDecoderConfig(Buffer& data, unsigned char length);
    /// With flags of 3.
    bool getDecoderConfigIdentificationRecord(Buffer& out) const;
    bool setDecoderConfigIdentificationRecord(Buffer& data, unsigned char length);
    /// With flags of 4.
    bool getDecoderConfigMetadataServiceID(std::uint8_t& id) const;
    bool setDecoderConfigMetadataServiceID(std::uint8_t id);
    /// With flags of 5 or 6.
    bool getReservedData(Buffer& out) const;
    bool setReservedData(Buffer& data, unsigned char length);

    bool getPrivateData(Buffer& out) const;
    bool setPrivateData(Buffer& data, unsigned char length);

protected:
    bool validate(unsigned char tag, const Buffer& data, unsigned char length) const override;

private:
    /// Parses the body, lets `change` alter or refuse its values, and installs the result.
    template <class Change>
    bool edit(Change change);
};

}  // namespace quarnel::codecs::mpeg2
