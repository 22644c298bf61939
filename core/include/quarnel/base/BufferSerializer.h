#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel {

/// Appends to a borrowed `Buffer`.
class QUARNEL_API BufferSerializer : public Serializer {
public:
    explicit BufferSerializer(Buffer* buffer) : _buffer(buffer) {}

private:
    int write(const unsigned char* data, unsigned int length) override;

    Buffer* _buffer;
};

}  // namespace quarnel
