#include <fstream>

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/FileDeserializer.h"
#include "quarnel/base/FileSerializer.h"

namespace quarnel {

int BufferSerializer::write(const unsigned char* data, unsigned int length) {
    return _buffer ? _buffer->write(data, length) : -1;
}

int BufferDeserializer::read(unsigned char* data, unsigned int length) {
    return _buffer && _buffer->getLength() >= length ? _buffer->read(data, length) : -1;
}

int FileSerializer::write(const unsigned char* data, unsigned int length) {
    if (!_stream || !data) return -1;
    return _stream->write(reinterpret_cast<const char*>(data), length) ? static_cast<int>(length)
                                                                       : -1;
}

int FileDeserializer::read(unsigned char* data, unsigned int length) {
    if (!_stream || !data) return -1;
    const auto count = _stream->read(reinterpret_cast<char*>(data), length).gcount();
    return count > 0 ? static_cast<int>(count) : -1;
}

}  // namespace quarnel
