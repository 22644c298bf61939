#pragma once

#include <iosfwd>

#include "quarnel/Export.h"
#include "quarnel/base/Serializer.h"

namespace quarnel {

/// Writes to a borrowed file stream, and fails once that has. As the stream buffers, its owner
/// still checks it after closing.
class QUARNEL_API FileSerializer : public Serializer {
public:
    explicit FileSerializer(std::ofstream* stream) : _stream(stream) {}

private:
    int write(const unsigned char* data, unsigned int length) override;

    std::ofstream* _stream;
};

}  // namespace quarnel
