#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Serial.h"
#include "quarnel/base/UUID.h"

namespace quarnel::strell {

/// Names an archive by a number or by a UUID. An ID of one type never equals one of the other.
class QUARNEL_API ArchiveID : public Serial {
public:
    enum TypeEnum : unsigned int { NUMERIC_ID = 0, UUID_ID = 1 };

    ArchiveID() = default;
    explicit ArchiveID(unsigned int number) { set(number); }
    explicit ArchiveID(const UUID& uuid) { set(uuid); }

    TypeEnum getType() const { return _type; }
    void set(unsigned int number);
    void set(const UUID& uuid);
    /// Each is false for an ID of the other type.
    bool get(unsigned int& number) const;
    bool get(UUID& uuid) const;
    /// The decimal number, or the UUID's text form.
    std::string toString() const;

    bool operator==(const ArchiveID& other) const;
    /// Numbers come before UUIDs.
    bool operator<(const ArchiveID& other) const;

    bool serialize(Serializer& serializer) const override;
    bool deserialize(Deserializer& deserializer) override;

private:
    TypeEnum _type = NUMERIC_ID;
    unsigned int _number = 0;
    UUID _uuid;
};

}  // namespace quarnel::strell
