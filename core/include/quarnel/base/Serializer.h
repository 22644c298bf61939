#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Serial.h"

namespace quarnel {

/// Writes values in big-endian form to a sink that a subclass supplies. Every operation is true
/// when the sink accepted the whole value; after a failure the record cannot be continued.
class QUARNEL_API Serializer {
public:
    virtual ~Serializer();

    bool serialize(const bool& value);
    bool serialize(const char& value);
    bool serialize(const unsigned char& value);
    bool serialize(const short& value);
    bool serialize(const unsigned short& value);
    bool serialize(const int& value);
    bool serialize(const unsigned int& value);
    /// Eight bytes, like `long long`.
    bool serialize(const long& value);
    bool serialize(const unsigned long& value);
    bool serialize(const long long& value);
    bool serialize(const unsigned long long& value);
    bool serialize(const float& value);
    bool serialize(const double& value);
    /// The bytes alone, without their count.
    bool serialize(const unsigned char* data, unsigned int length);
    /// A 32-bit length, then the bytes.
    bool serialize(const std::string& value);
    /// Text, which would otherwise convert to `bool`.
    bool serialize(const char* text) { return serialize(std::string(text)); }
    bool serialize(const Serial& object) { return object.serialize(*this); }

    /// Writes the fields in order, up to the first that fails.
    template <class... Fields>
    bool serializeAll(const Fields&... fields) {
        return (serialize(fields) && ...);
    }

private:
    /// Hands up to `length` bytes to the sink: the count taken, 0 to be called again, or -1.
    virtual int write(const unsigned char* data, unsigned int length) = 0;
};

}  // namespace quarnel
