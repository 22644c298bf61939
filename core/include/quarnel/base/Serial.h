#pragma once

#include "quarnel/Export.h"

namespace quarnel {

class Deserializer;
class Serializer;

/// An object with a serial form: its fields in a fixed order, without tags, padding or version.
/// An enumeration travels as `unsigned int`, an optional object as a `bool` and then the object.
class QUARNEL_API Serial {
public:
    Serial() = default;
    Serial(const Serial&) = default;
    Serial& operator=(const Serial&) = default;
    virtual ~Serial() = default;

    /// True only when every field was written.
    virtual bool serialize(Serializer& serializer) const = 0;
    /// True only when every field was read.
    virtual bool deserialize(Deserializer& deserializer) = 0;
};

}  // namespace quarnel
