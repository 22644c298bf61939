#pragma once

#include <array>
#include <optional>

#include "quarnel/misb/ItemValues.h"

namespace quarnel::misb {

/// What `Location`, `Velocity` and `Acceleration` share: three groups of three fields, namely the
/// values, their standard deviations (0 to 650) and their correlations (-1 to 1). On the wire a
/// pack may end after any field. Packs are values, and take no lock.
///
/// A getter is false for an unset field. A setter is false, and changes nothing, out of range.
class QUARNEL_API KinematicPack {
public:
    static constexpr unsigned int MAX_FIELDS = 9;
    /// Leaves a field unset when given to a constructor, as does any other value out of range.
    static constexpr double NOT_SET = -10000000.0;

    void getPackKey(unsigned char key[16]) const;
    void setPackKey(const unsigned char key[16]);

    /// Another key or too long a value is false and changes nothing. A value that ends inside a
    /// field is false and unsets all fields.
    bool update(const klv::FixedLengthPack& pack);
    bool update(std::span<const std::uint8_t> value);

    /// Writes whole groups. False for a group that is partly set, and for one that follows an
    /// unset group, for which a reader would take it. The pack then stays as it was, and the other
    /// two targets keep the groups that were appended before.
    bool encode(klv::FixedLengthPack& pack) const;
    bool encode(Buffer& value) const;
    bool encode(std::vector<std::uint8_t>& value) const;

    void clear() { _fields = {}; }

protected:
    struct Layout;

    explicit KinematicPack(const Layout& layout);

    void clearField(unsigned int index);
    bool hasField(unsigned int index) const { return index < MAX_FIELDS && _fields[index]; }
    bool getField(unsigned int index, double& value) const;
    bool setField(unsigned int index, double value);
    /// Each serves every field that it can, and is true when that was all.
    bool getGroup(unsigned int first, double& a, double& b, double& c) const;
    bool setFields(unsigned int first, std::initializer_list<double> values);

private:
    const Layout* _layout;
    klv::Key _key;
    std::array<std::optional<double>, MAX_FIELDS> _fields;
};

}  // namespace quarnel::misb
