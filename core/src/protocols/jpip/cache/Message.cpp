/*
 * Parses JPIP messages from a buffer, one for each read(). A header may omit its class and code
 * stream, which then carry over from the message before, so one Message object has to read a
 * sequence from its start and in order. The result is built in `next` and assigned last: a failure
 * leaves the object as it was, though the buffer has moved on.
 */
#include "quarnel/protocols/jpip/Message.h"

#include <algorithm>
#include <limits>

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/protocols/jpip/Bin.h"

namespace quarnel::protocols::jpip {

namespace {

constexpr unsigned char kMore = 0x80;

/// Shifts a variable-length byte-aligned segment into `value`. False when it does not fit.
template <class T>
bool continueVBAS(T& value, Buffer& buffer) {
    for (unsigned char byte = kMore; byte & kMore; value = value << 7 | (byte & ~kMore)) {
        // Tested before the shift, while the top seven bits must still be free. The bytes 0x81
        // 0x02 give 1 * 128 + 2 = 130.
        if (buffer.read(&byte, 1) != 1 || value > std::numeric_limits<T>::max() >> 7) return false;
    }
    return true;
}

bool readVBAS(unsigned int& value, Buffer& buffer) {
    value = 0;
    return continueVBAS(value, buffer);
}

}  // namespace

bool Message::read(Buffer& buffer) {
    unsigned char first = 0;
    if (buffer.read(&first, 1) != 1) return false;
    Message next;
    if (first != 0) {
        next._classID = _classID;
        next._codeStream = _codeStream;
    }
    unsigned int length = 0;
    if (!(first == 0 ? next.readEndHeader(buffer, length)
                     : next.readHeader(buffer, first, length))) {
        return false;
    }
    auto body = codecs::takeBytes(buffer, length);
    if (!body) return false;
    next._body = std::move(*body);
    next._valid = true;
    *this = std::move(next);
    return true;
}

bool Message::readHeader(Buffer& buffer, unsigned char first, unsigned int& length) {
    enum Form { kProhibited, kPlain, kWithClass, kWithClassAndCodeStream };
    // 0x35 has form 1, the last-byte bit and bin 5. With the top bit set as well, 0xB5 followed by
    // 0x01 gives bin 5 * 128 + 1 = 641.
    const int form = first >> 5 & 3;
    _lastByte = first & 0x10;
    _binID = first & 0x0F;
    // Each term consumes its field only if those before it succeeded, so their order is the order
    // in the stream.
    return form != kProhibited && (!(first & kMore) || continueVBAS(_binID, buffer)) &&
           (form < kWithClass || readVBAS(_classID, buffer)) &&
           (form < kWithClassAndCodeStream || readVBAS(_codeStream, buffer)) &&
           readVBAS(_offset, buffer) && readVBAS(length, buffer) && Bin::getTypeOfClass(_classID) &&
           (!isAuxiliarySet() || readVBAS(_auxiliary, buffer));
}

bool Message::readEndHeader(Buffer& buffer, unsigned int& length) {
    unsigned char reason = 0;
    if (buffer.read(&reason, 1) != 1) return false;
    _reason = reason;
    _endOfResponse = true;
    return readVBAS(length, buffer);
}

void Message::getData(Buffer& data) const {
    codecs::appendBytes(data, _body);
}

void Message::getData(unsigned char* data) const {
    std::ranges::copy(_body, data);
}

}  // namespace quarnel::protocols::jpip
