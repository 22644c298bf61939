#include "quarnel/base/FileDeserializer.h"

#include <fstream>

namespace quarnel {

int FileDeserializer::read(unsigned char* data, unsigned int length) {
    if (!_stream || !data) return -1;
    const auto count = _stream->read(reinterpret_cast<char*>(data), length).gcount();
    return count > 0 ? static_cast<int>(count) : -1;
}

}  // namespace quarnel
