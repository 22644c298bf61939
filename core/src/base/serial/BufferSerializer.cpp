#include "quarnel/base/BufferSerializer.h"

namespace quarnel {

int BufferSerializer::write(const unsigned char* data, unsigned int length) {
    return _buffer ? _buffer->write(data, length) : -1;
}

}  // namespace quarnel
