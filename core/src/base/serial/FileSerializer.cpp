#include "quarnel/base/FileSerializer.h"

#include <fstream>

namespace quarnel {

int FileSerializer::write(const unsigned char* data, unsigned int length) {
    if (!_stream || !data) return -1;
    return _stream->write(reinterpret_cast<const char*>(data), length) ? static_cast<int>(length)
                                                                       : -1;
}

}  // namespace quarnel
