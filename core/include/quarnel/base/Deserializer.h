#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Serial.h"

namespace quarnel {

/// Reads what a `Serializer` wrote, from a source that a subclass supplies. Every operation is true
/// when the whole value was read. A failure leaves a number or a string as it was, and the rest of
/// the record unreadable.
class QUARNEL_API Deserializer {
public:
    virtual ~Deserializer();

    bool deserialize(bool& value);
    bool deserialize(char& value);
    bool deserialize(unsigned char& value);
    bool deserialize(short& value);
    bool deserialize(unsigned short& value);
    bool deserialize(int& value);
    bool deserialize(unsigned int& value);
    bool deserialize(long& value);
    bool deserialize(unsigned long& value);
    bool deserialize(long long& value);
    bool deserialize(unsigned long long& value);
    bool deserialize(float& value);
    bool deserialize(double& value);
    bool deserialize(unsigned char* data, unsigned int length);
    /// For a `length` that came from outside: memory is taken only as the bytes arrive.
    bool deserialize(std::vector<unsigned char>& data, unsigned int length);
    bool deserialize(std::string& value);
    bool deserialize(Serial& object) { return object.deserialize(*this); }

    /// Reads the fields in order, up to the first that fails.
    template <class... Fields>
    bool deserializeAll(Fields&... fields) {
        return (deserialize(fields) && ...);
    }

private:
    /// Takes up to `length` bytes from the source: the count taken, 0 to be called again, or -1.
    virtual int read(unsigned char* data, unsigned int length) = 0;
};

}  // namespace quarnel
