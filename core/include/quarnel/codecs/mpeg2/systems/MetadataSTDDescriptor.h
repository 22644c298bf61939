#pragma once

#include <cstdint>

#include "quarnel/codecs/mpeg2/systems/Descriptor.h"

namespace quarnel::codecs::mpeg2 {

/// The buffer model of a metadata stream (ISO/IEC 13818-1 clause 2.6.62). Values have 22 bits and
/// the standard's units: 400 bits a second for the rates, 1024 bytes for the size.
class QUARNEL_API MetadataSTDDescriptor : public Descriptor {
public:
    static constexpr unsigned char TAG = 39;

    MetadataSTDDescriptor();

    bool getMetadataInputLeakRate(std::uint32_t& rate) const { return getValue(INPUT_RATE, rate); }
    bool getMetadataBufferSize(std::uint32_t& size) const { return getValue(BUFFER_SIZE, size); }
    bool getMetadataOutputLeakRate(std::uint32_t& rate) const {
        return getValue(OUTPUT_RATE, rate);
    }
    bool setMetadataInputLeakRate(std::uint32_t rate) { return setValue(INPUT_RATE, rate); }
    bool setMetadataBufferSize(std::uint32_t size) { return setValue(BUFFER_SIZE, size); }
    bool setMetadataOutputLeakRate(std::uint32_t rate) { return setValue(OUTPUT_RATE, rate); }

protected:
    bool validate(unsigned char tag, const Buffer& data, unsigned char length) const override;

private:
    enum Field { INPUT_RATE, BUFFER_SIZE, OUTPUT_RATE };

    bool getValue(Field field, std::uint32_t& value) const;
    bool setValue(Field field, std::uint32_t value);
};

}  // namespace quarnel::codecs::mpeg2
