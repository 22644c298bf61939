#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/Deserializer.h"

namespace quarnel {

/// Reads from a borrowed `Buffer`. A number or byte array that is not all there stays unread.
class QUARNEL_API BufferDeserializer : public Deserializer {
public:
    explicit BufferDeserializer(Buffer* buffer) : _buffer(buffer) {}

private:
    int read(unsigned char* data, unsigned int length) override;

    Buffer* _buffer;
};

}  // namespace quarnel
