/*
 * Converts an identifier between its byte form and its members: a version, a usage byte and up to
 * four UUIDs. The usage byte tells which UUIDs follow, so update and encode both walk the roles in
 * the order SENSOR, PLATFORM, WINDOW, MINOR. Changing the order in one of them breaks the round
 * trip.
 */
#include "quarnel/misb/CoreIdentifier.h"

#include "core/src/codecs/klv/Wire.h"

namespace quarnel::misb {
namespace {

/// The bits of the usage byte, by role.
constexpr unsigned int kUsageMasks[] = {0x60, 0x18, 0x04, 0x02};
// The four masks together: 0x60 | 0x18 | 0x04 | 0x02 = 0x7E.
constexpr unsigned int kAssignedBits = 0x7E;

}  // namespace

bool CoreIdentifier::update(Buffer& data) {
    // Parsed into a local, so a failure leaves this object unchanged.
    CoreIdentifier received;
    received._version = 0;
    // Seven bits a byte, top bit set while more follow: 0x81 0x00 gives 1 << 7 | 0 = 128.
    for (unsigned char byte = 0x80; byte & 0x80;) {
        if (data.read(&byte, 1) != 1) return false;
        received._version = received._version << 7 | (byte & 0x7F);
    }
    if (data.read(&received._usage, 1) != 1) return false;
    for (const Role role : {SENSOR, PLATFORM, WINDOW, MINOR}) {
        if (received.usageOf(role) == 0) continue;
        const auto id = codecs::takeBytes(data, UUID::size());
        if (!id || !received._ids[role].set(*id)) return false;
    }
    *this = received;
    return true;
}

bool CoreIdentifier::encode(Buffer& data) const {
    codecs::Bytes wire;
    codecs::klv::appendOid(wire, _version);
    wire.push_back(_usage);
    for (const Role role : {SENSOR, PLATFORM, WINDOW, MINOR}) {
        if (usageOf(role) != 0) bytes::ByteWriter(wire).bytes(_ids[role].toVector());
    }
    return codecs::appendBytes(data, wire);
}

void CoreIdentifier::clear() {
    _usage = 0;
    _ids.fill({});
}

unsigned int CoreIdentifier::usageOf(Role role) const {
    return (_usage & kUsageMasks[role]) >> std::countr_zero(kUsageMasks[role]);
}

void CoreIdentifier::set(Role role, const UUID& id, unsigned int usage) {
    const unsigned int mask = kUsageMasks[role];
    const bool onlyAddsFlag = role >= WINDOW && usage != 0;
    // A two-bit usage must be cleared before the new one is put in, or 3 replaced by 1 would stay
    // 3.
    const unsigned int kept = onlyAddsFlag ? _usage : _usage & kAssignedBits & ~mask;
    _usage = static_cast<unsigned char>(kept | (usage << std::countr_zero(mask) & mask));
    _ids[role] = usage != 0 ? id : UUID();
}

}  // namespace quarnel::misb
