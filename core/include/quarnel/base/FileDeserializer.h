#pragma once

#include <iosfwd>

#include "quarnel/Export.h"
#include "quarnel/base/Deserializer.h"

namespace quarnel {

/// Reads from a borrowed file stream.
class QUARNEL_API FileDeserializer : public Deserializer {
public:
    explicit FileDeserializer(std::ifstream* stream) : _stream(stream) {}

private:
    int read(unsigned char* data, unsigned int length) override;

    std::ifstream* _stream;
};

}  // namespace quarnel
