#pragma once

#include <array>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/UUID.h"

namespace quarnel::misb {

/// The sensor, platform, window and minor identifiers that name the source of motion imagery (MISB
/// ST 1204). An absent identifier is nil. A value, without a lock.
class QUARNEL_API CoreIdentifier {
public:
    enum TypeEnum { NONE, MANAGED, VIRTUAL, PHYSICAL };

    /// Reads one binary form. False, with this object unchanged, when it is cut short.
    bool update(Buffer& data);
    /// Appends the binary form.
    bool encode(Buffer& data) const;
    /// Keeps the version.
    void clear();

    unsigned int getVersion() const { return _version; }
    void setVersion(unsigned int version) { _version = version; }
    /// The byte that says which identifiers follow.
    unsigned char getUsageValue() const { return _usage; }

    bool hasSensorID() const { return usageOf(SENSOR) != 0; }
    UUID getSensorID() const { return _ids[SENSOR]; }
    TypeEnum getSensorIDType() const { return static_cast<TypeEnum>(usageOf(SENSOR)); }
    void setSensorID(const UUID& id, TypeEnum type) { set(SENSOR, id, type); }
    void clearSensorID() { set(SENSOR, {}, 0); }

    bool hasPlatformID() const { return usageOf(PLATFORM) != 0; }
    UUID getPlatformID() const { return _ids[PLATFORM]; }
    TypeEnum getPlatformIDType() const { return static_cast<TypeEnum>(usageOf(PLATFORM)); }
    void setPlatformID(const UUID& id, TypeEnum type) { set(PLATFORM, id, type); }
    void clearPlatformID() { set(PLATFORM, {}, 0); }

    bool hasWindowID() const { return usageOf(WINDOW) != 0; }
    UUID getWindowID() const { return _ids[WINDOW]; }
    void setWindowID(const UUID& id) { set(WINDOW, id, 1); }
    void clearWindowID() { set(WINDOW, {}, 0); }

    bool hasMinorID() const { return usageOf(MINOR) != 0; }
    UUID getMinorID() const { return _ids[MINOR]; }
    void setMinorID(const UUID& id) { set(MINOR, id, 1); }
    void clearMinorID() { set(MINOR, {}, 0); }

private:
    enum Role { SENSOR, PLATFORM, WINDOW, MINOR };

    unsigned int usageOf(Role role) const;
    void set(Role role, const UUID& id, unsigned int usage);

    unsigned int _version = 1;
    unsigned char _usage = 0;
    std::array<UUID, 4> _ids;
};

}  // namespace quarnel::misb
