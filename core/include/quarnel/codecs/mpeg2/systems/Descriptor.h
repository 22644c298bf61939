#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::mpeg2 {

/// A tag and a body of up to 255 bytes (ISO/IEC 13818-1 clause 2.6).
///
/// Typed descriptors keep nothing else, so they may be stored as this class. To get one back:
///
///     RegistrationDescriptor registration;
///     if (registration.set(descriptor)) registration.getFormatIdentifier(identifier);
///
/// Getters append to a `Buffer`, setters take their bytes out of one, and a setter that answers
/// false has changed nothing.
class QUARNEL_API Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(unsigned char tag) : _tag(tag) {}
    Descriptor(const Descriptor&) = default;
    Descriptor& operator=(const Descriptor&) = default;
    virtual ~Descriptor();

    /// Takes any descriptor, without validation. When the body is cut short, the tag and length
    /// bytes stay consumed.
    bool read(Buffer& source);
    bool write(Buffer& destination) const;

    /// False when the tag and body are not those of this type of descriptor.
    bool set(unsigned char tag, Buffer& data, unsigned char length);
    bool set(const Descriptor& other);

    unsigned char getTag() const { return _tag; }
    unsigned char getLength() const { return static_cast<unsigned char>(_body.size()); }
    bool getData(Buffer& destination) const;

protected:
    Descriptor(unsigned char tag, std::vector<std::uint8_t> body);

    /// `data` holds exactly the `length` bytes of the proposed body. The base accepts everything.
    virtual bool validate(unsigned char tag, const Buffer& data, unsigned char length) const;

    std::span<const std::uint8_t> body() const { return _body; }
    /// `set` for a body in memory; false also when it is too long.
    bool install(unsigned char tag, std::vector<std::uint8_t> body);

private:
    unsigned char _tag = 0;
    std::vector<std::uint8_t> _body;
};

}  // namespace quarnel::codecs::mpeg2
