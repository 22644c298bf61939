#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/codecs/h264/BitBuffer.h"
#include "quarnel/codecs/h264/NALU.h"

namespace quarnel::codecs::h264 {

/// Reads syntax elements by the descriptors of H.264 clause 7.2, so that a parser reads like the
/// standard's table. After the first element that is missing or out of range, nothing more is
/// stored and every value is 0: a parser need only ask `ok` in its loops and at its end.
///
/// Each reading stores the value's low bits in `field`, and returns what it stored.
class SyntaxReader {
public:
    explicit SyntaxReader(BitBuffer& bits) : _bits(bits) {}

    bool ok() const { return _ok; }
    void require(bool condition) { _ok = _ok && condition; }
    bool moreData() { return _ok && _bits.moreRBSPData(); }

    template <class T>
    T u(T& field, unsigned int bits, std::uint64_t highest = kAnyUnsigned) {
        return store(field, readU(bits, highest));
    }
    template <class T>
    T ue(T& field, std::uint64_t highest = kAnyUnsigned) {
        return store(field, readUE(highest));
    }
    template <class T>
    T se(T& field, std::int64_t lowest = -kAnySigned, std::int64_t highest = kAnySigned) {
        return store(field, readSE(lowest, highest));
    }
    bool flag(bool& field) { return u(field, 1); }

    /// Has a nested syntax structure read itself.
    template <class Structure>
    void nested(Structure& structure) {
        _ok = _ok && structure.read(_bits);
    }

    /// Adds a value that was just read to `list`, unless that reading failed.
    template <class T, class Value>
    void append(std::vector<T>& list, Value value) const {
        if (_ok) list.push_back(static_cast<T>(value));
    }

    // For elements that no field keeps.
    bool readFlag() { return readU(1) != 0; }
    std::uint64_t readU(unsigned int bits, std::uint64_t highest = kAnyUnsigned);
    std::uint64_t readUE(std::uint64_t highest = kAnyUnsigned);
    std::int64_t readSE(std::int64_t lowest = -kAnySigned, std::int64_t highest = kAnySigned);

    /// `count` present flags, each with its scaling_list() of clause 7.3.2.1.1.1.
    void scalingLists(unsigned int count, std::vector<bool>& present, std::vector<Bytes>& lists);

    static constexpr std::uint64_t kAnyUnsigned = std::numeric_limits<std::uint64_t>::max();
    static constexpr std::int64_t kAnySigned = std::numeric_limits<std::int64_t>::max();

private:
    template <class T, class Value>
    T store(T& field, Value value) const {
        if (!_ok) return T{};
        field = static_cast<T>(value);
        return field;
    }
    Bytes readScalingList(std::size_t size);

    BitBuffer& _bits;
    bool _ok = true;
};

/// Bytes in memory, put into the `Buffer` that the parsers read.
struct RBSP {
    /// What follows the first header byte, within the first `limit` bytes of the unit.
    explicit RBSP(const NALU& unit, unsigned int limit = std::numeric_limits<unsigned int>::max());
    /// Empty for a null pointer.
    RBSP(const unsigned char* data, unsigned int length);

    Buffer buffer;
};

}  // namespace quarnel::codecs::h264
