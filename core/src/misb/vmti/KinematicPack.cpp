/*
 * Keeps up to nine optional numbers, a triple of values with their deviations and correlations,
 * and converts them to and from linear fixed-point codes. Location, Velocity and Acceleration
 * share this logic and differ in the Layout they pass to the base: default key, field widths and
 * ranges, and longest value. Each form of update ends in the one that takes a ByteSpan, and each
 * form of encode starts from the one that fills Bytes. Reading accepts a value that stops after
 * any field, while writing produces whole groups of three.
 */
#include "core/src/misb/items/Format.h"
#include "core/src/misb/vmti/Codings.h"
#include "quarnel/misb/vmti/Acceleration.h"
#include "quarnel/misb/vmti/Location.h"
#include "quarnel/misb/vmti/VMTIFixedPoint.h"
#include "quarnel/misb/vmti/Velocity.h"

namespace quarnel::misb {

using namespace items;

struct KinematicPack::Layout {
    klv::Key key;
    const KinematicFields& fields;
    unsigned int longestValue;

    static const Layout kLocation, kVelocity, kAcceleration;
};

// Layout is incomplete inside its own body, so the constants are just const there and become
// constexpr here. Constant initialization makes them ready for packs that are built during static
// initialization.
constexpr KinematicPack::Layout KinematicPack::Layout::kLocation{
    std::to_array(Location::PACK_KEY), kLocationFields, Location::MAX_PACK_LENGTH};
constexpr KinematicPack::Layout KinematicPack::Layout::kVelocity{
    std::to_array(Velocity::PACK_KEY), kMotionFields, Velocity::MAX_PACK_LENGTH};
constexpr KinematicPack::Layout KinematicPack::Layout::kAcceleration{
    std::to_array(Acceleration::PACK_KEY), kMotionFields, Acceleration::MAX_PACK_LENGTH};

// The key is copied because setPackKey may replace it for this pack; the layout is shared and
// stays as it is.
KinematicPack::KinematicPack(const Layout& layout) : _layout(&layout), _key(layout.key) {}

void KinematicPack::getPackKey(unsigned char key[16]) const {
    copyKey(_key, key);
}

void KinematicPack::setPackKey(const unsigned char key[16]) {
    _key = klv::toKey(key);
}

bool KinematicPack::update(const klv::FixedLengthPack& pack) {
    return pack.getKey() == _key && update(pack.getBytes());
}

bool KinematicPack::update(ByteSpan value) {
    // This also bounds `index` below, so longestValue must not exceed the sum of the field widths:
    // 22 bytes for a location, 18 for a velocity or acceleration. A value that is too long leaves
    // the old fields untouched.
    if (value.size() > _layout->longestValue) return false;
    clear();
    bytes::ByteReader reader(value);
    for (unsigned int index = 0; !reader.atEnd(); ++index) {
        const auto& [width, range] = _layout->fields[index];
        const auto code = static_cast<unsigned int>(reader.unsignedOf(width));
        VMTIFixedPoint::toFloatingPoint(_fields[index].emplace(), code, range.minimum,
                                        range.maximum, width);
    }
    // A value that ends inside a field leaves nothing behind. A location of 9 bytes fails in its
    // third field, and the two already read are cleared as well.
    if (!reader.ok()) clear();
    return reader.ok();
}

// Writes groups up to the first incomplete one and returns false if a field that is set was left
// unwritten. Latitude and longitude without height write nothing and give false; an empty pack
// writes nothing and gives true.
bool KinematicPack::encode(Bytes& value) const {
    unsigned int index = 0;
    // After the third group `index` is 9, and the loop relies on hasField refusing it.
    while (hasField(index) && hasField(index + 1) && hasField(index + 2)) {
        for (const unsigned int end = index + kGroupSize; index < end; ++index) {
            const auto& [width, range] = _layout->fields[index];
            unsigned int code = 0;
            VMTIFixedPoint::toUnsignedFixedPoint(code, *_fields[index], range.minimum,
                                                 range.maximum, width);
            bytes::ByteWriter(value).unsignedOf(width, code);
        }
    }
    return std::none_of(_fields.begin() + index, _fields.end(),
                        [](const auto& unwritten) { return unwritten.has_value(); });
}

bool KinematicPack::encode(Buffer& value) const {
    Bytes wire;
    const bool isComplete = encode(wire);
    // The append comes first in the condition, so complete groups reach the buffer even when the
    // result is false. The overload for a FixedLengthPack sets nothing in that case.
    return codecs::appendBytes(value, wire) && isComplete;
}

bool KinematicPack::encode(klv::FixedLengthPack& pack) const {
    Bytes wire;
    return encode(wire) && pack.set(_key, wire);
}

void KinematicPack::clearField(unsigned int index) {
    if (index < MAX_FIELDS) _fields[index].reset();
}

bool KinematicPack::getField(unsigned int index, double& value) const {
    if (!hasField(index)) return false;
    value = *_fields[index];
    return true;
}

bool KinematicPack::setField(unsigned int index, double value) {
    // A refused value leaves the field as it was.
    if (index >= MAX_FIELDS || !_layout->fields[index].range.contains(value)) return false;
    _fields[index] = value;
    return true;
}

bool KinematicPack::getGroup(unsigned int first, double& a, double& b, double& c) const {
    bool hasAll = true;
    // Does not stop at a missing field, so the outputs of those present are filled even when the
    // result is false.
    for (double* value : {&a, &b, &c}) hasAll &= getField(first++, *value);
    return hasAll;
}

// Goes on after a refused value. The constructors ignore the result, so an argument out of range
// just leaves its field unset.
bool KinematicPack::setFields(unsigned int first, std::initializer_list<double> values) {
    bool tookAll = true;
    for (const double value : values) tookAll &= setField(first++, value);
    return tookAll;
}

Location::Location() : KinematicPack(Layout::kLocation) {}

Location::Location(double latitude, double longitude, double height, double sigmaLatitude,
                   double sigmaLongitude, double sigmaHeight, double rhoLatLon, double rhoLatHt,
                   double rhoLonHt)
    : Location() {
    setFields(LATITUDE, {latitude, longitude, height, sigmaLatitude, sigmaLongitude, sigmaHeight,
                         rhoLatLon, rhoLatHt, rhoLonHt});
}

void Location::getDefaultPackKey(unsigned char key[16]) {
    std::ranges::copy(PACK_KEY, key);
}

// Limits itself to the longest pack, whereas MotionPack::update refuses a buffer that is longer.
bool Location::update(Buffer& value) {
    return update(value, std::min(value.getLength(), MAX_PACK_LENGTH));
}

bool Location::update(Buffer& value, unsigned int length) {
    if (length > MAX_PACK_LENGTH) return false;
    // Cleared before the bytes are taken, so a buffer that cannot supply them leaves the pack
    // empty; a length over the maximum leaves it unchanged.
    clear();
    const auto wire = codecs::takeBytes(value, length);
    return wire && update(*wire);
}

bool MotionPack::update(Buffer& value) {
    return value.getLength() <= MAX_PACK_LENGTH && update(codecs::takeUnreadBytes(value));
}

Velocity::Velocity() : MotionPack(Layout::kVelocity) {}

Velocity::Velocity(double x, double y, double z, double sigmaX, double sigmaY, double sigmaZ,
                   double rhoXY, double rhoXZ, double rhoYZ)
    : Velocity() {
    setFields(X, {x, y, z, sigmaX, sigmaY, sigmaZ, rhoXY, rhoXZ, rhoYZ});
}

void Velocity::getDefaultPackKey(unsigned char key[16]) {
    std::ranges::copy(PACK_KEY, key);
}

Acceleration::Acceleration() : MotionPack(Layout::kAcceleration) {}

Acceleration::Acceleration(double x, double y, double z, double sigmaX, double sigmaY,
                           double sigmaZ, double rhoXY, double rhoXZ, double rhoYZ)
    : Acceleration() {
    setFields(X, {x, y, z, sigmaX, sigmaY, sigmaZ, rhoXY, rhoXZ, rhoYZ});
}

void Acceleration::getDefaultPackKey(unsigned char key[16]) {
    std::ranges::copy(PACK_KEY, key);
}

}  // namespace quarnel::misb
