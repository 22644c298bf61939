/*
 * Holds a four-byte identifier, which further information may follow. Both setters build a new
 * body, copy into it the part that they don't change and install the two together, so that setting
 * one keeps the other.
 */
#include "quarnel/codecs/mpeg2/systems/RegistrationDescriptor.h"

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kIdentifierLength = 4;

}  // namespace

RegistrationDescriptor::RegistrationDescriptor() : Descriptor(TAG, Bytes(kIdentifierLength)) {}

bool RegistrationDescriptor::getFormatIdentifier(std::uint32_t& identifier) const {
    if (getLength() < kIdentifierLength) return false;
    identifier = bytes::ByteReader(body()).u32();
    return true;
}

bool RegistrationDescriptor::setFormatIdentifier(std::uint32_t identifier) {
    Bytes changed(body().begin(), body().end());
    // A body too short for an identifier is filled up here, whereas the getters refuse it.
    if (changed.size() < kIdentifierLength) changed.resize(kIdentifierLength);
    bytes::ByteWriter(changed).patch(0, identifier);
    return install(TAG, std::move(changed));
}

bool RegistrationDescriptor::getAdditionalIdentificationInfo(Buffer& out) const {
    return getLength() >= kIdentifierLength && appendBytes(out, body().subspan(kIdentifierLength));
}

bool RegistrationDescriptor::setAdditionalIdentificationInfo(Buffer& info, unsigned char length) {
    // A descriptor's length is a single byte, so at most 251 bytes fit behind the identifier. This
    // is tested before anything is taken from `info`.
    if (getLength() < kIdentifierLength || kIdentifierLength + length > 255) return false;
    auto changed = takeBytes(info, length);
    if (!changed) return false;
    changed->insert(changed->begin(), body().begin(), body().begin() + kIdentifierLength);
    return install(TAG, std::move(*changed));
}

bool RegistrationDescriptor::validate(unsigned char tag, const Buffer&,
                                      unsigned char length) const {
    return tag == TAG && length >= kIdentifierLength;
}

}  // namespace quarnel::codecs::mpeg2
