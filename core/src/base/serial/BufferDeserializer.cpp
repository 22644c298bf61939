#include "quarnel/base/BufferDeserializer.h"

namespace quarnel {

int BufferDeserializer::read(unsigned char* data, unsigned int length) {
    return _buffer && _buffer->getLength() >= length ? _buffer->read(data, length) : -1;
}

}  // namespace quarnel
