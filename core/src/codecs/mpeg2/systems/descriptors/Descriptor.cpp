/*
 * Holds a descriptor as a tag and a body of raw bytes, with the length derived from the body when
 * written. The setters and the edits of derived classes pass through install, which asks the
 * virtual validate before it changes anything. Reading from a buffer stores the bytes without that
 * check.
 */
#include "quarnel/codecs/mpeg2/systems/Descriptor.h"

#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs::mpeg2 {

Descriptor::Descriptor(unsigned char tag, Bytes body) : _tag(tag), _body(std::move(body)) {}

Descriptor::~Descriptor() = default;

bool Descriptor::read(Buffer& source) {
    const auto header = takeBytes(source, 2);
    // The second header byte is the body's length. Tag and body change only once both parts have
    // been taken.
    auto body = header ? takeBytes(source, header->back()) : std::nullopt;
    if (!body) return false;
    _tag = header->front();
    _body = std::move(*body);
    return true;
}

bool Descriptor::write(Buffer& destination) const {
    const std::uint8_t header[] = {_tag, getLength()};
    return appendBytes(destination, header) && getData(destination);
}

bool Descriptor::set(unsigned char tag, Buffer& data, unsigned char length) {
    auto body = takeBytes(data, length);
    if (!body) return false;
    if (install(tag, std::move(*body))) return true;
    data.seek(length, false);
    return false;
}

bool Descriptor::set(const Descriptor& other) {
    return install(other._tag, other._body);
}

bool Descriptor::getData(Buffer& destination) const {
    return appendBytes(destination, _body);
}

// The base class accepts any content; derived classes override this to refuse malformed bodies.
bool Descriptor::validate(unsigned char, const Buffer&, unsigned char) const {
    return true;
}

bool Descriptor::install(unsigned char tag, Bytes body) {
    Buffer data;
    // The length field has one byte, hence the limit of 255. A refusal leaves the old tag and body
    // in place.
    if (body.size() > 255 || !appendBytes(data, body) || !validate(tag, data, body.size())) {
        return false;
    }
    _tag = tag;
    _body = std::move(body);
    return true;
}

}  // namespace quarnel::codecs::mpeg2
