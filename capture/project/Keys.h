#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <limits>

struct tdb_columns;

namespace Fenra {

/// An id that cannot be mistaken for one with another tag. Without a value it is invalid: all bits
/// set, which sorts last.
template <class Integer, int Tag>
class VIntegral {
public:
    using integer_type = Integer;

    constexpr VIntegral() = default;
    constexpr explicit VIntegral(Integer value) : m_Value(value) {}

    constexpr Integer Value() const { return m_Value; }
    constexpr explicit operator Integer() const { return m_Value; }
    constexpr bool IsValid() const { return *this != VIntegral(); }

    auto operator<=>(const VIntegral&) const = default;

private:
    Integer m_Value = std::numeric_limits<Integer>::max();
};

using PointId = VIntegral<std::uint64_t, 0>;        ///< a marker on the face or the head bar
using SensorId = VIntegral<std::uint32_t, 1>;       ///< a camera
using SequenceId = VIntegral<std::uint32_t, 2>;     ///< a run of frames
using FrameId = VIntegral<std::uint64_t, 3>;        ///< one instant of all cameras
using StructureId = VIntegral<std::uint32_t, 4>;    ///< a coordinate frame for points and poses
using MotionGroupId = VIntegral<std::uint32_t, 5>;  ///< points that move together
using TransformId = VIntegral<std::uint32_t, 6>;    ///< a rigid transform
using Point2DIndex = VIntegral<std::uint64_t, 7>;   ///< a detection within one image
using StickId = VIntegral<std::uint32_t, 8>;        ///< a line between two points

/// One camera's picture of one frame. Images sort by frame, then by sensor.
struct TImageId {
    FrameId Frame;
    SensorId Sensor;

    auto operator<=>(const TImageId&) const = default;

    /// Lets an index on images find all those of a frame: `equal_range(frame)`.
    constexpr std::weak_ordering operator<=>(FrameId frame) const { return Frame <=> frame; }
};

/// Writes the id's number.
template <class Traits, class Integer, int Tag>
std::basic_ostream<char, Traits>& operator<<(std::basic_ostream<char, Traits>& out,
                                             VIntegral<Integer, Tag> id) {
    return out << id.Value();
}

/// Writes "(frame, sensor)".
template <class Traits>
std::basic_ostream<char, Traits>& operator<<(std::basic_ostream<char, Traits>& out,
                                             const TImageId& image) {
    return out << '(' << image.Frame << ", " << image.Sensor << ')';
}

void AddIdColumn(int tag, std::uint64_t value, tdb_columns& columns);

/// An id is listed as its low 32 bits, read as signed.
template <class Integer, int Tag>
void tdb_add_columns(const VIntegral<Integer, Tag>& id, tdb_columns& columns) {
    AddIdColumn(Tag, id.Value(), columns);
}

/// The sensor, then the frame.
void tdb_add_columns(const TImageId& image, tdb_columns& columns);

}  // namespace Fenra

template <class Integer, int Tag>
struct std::hash<Fenra::VIntegral<Integer, Tag>> {
    std::size_t operator()(Fenra::VIntegral<Integer, Tag> id) const noexcept { return id.Value(); }
};
