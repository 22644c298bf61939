#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <vector>

#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

// What the indexes of the file utilities share.

namespace quarnel::codecs {

/// An index has an entry at most every so many pictures.
constexpr unsigned int kIndexSpacing = 100;

/// A 32-bit count, then the given fields of each record.
template <class Record, class... Fields>
bool writeRecords(Serializer& serializer, const std::vector<Record>& records,
                  Fields Record::*... fields) {
    return serializer.serialize(static_cast<unsigned int>(records.size())) &&
           std::ranges::all_of(records, [&](const Record& record) {
               return serializer.serializeAll(record.*fields...);
           });
}

template <class Record, class... Fields>
bool readRecords(Deserializer& deserializer, std::vector<Record>& records,
                 Fields Record::*... fields) {
    unsigned int count = 0;
    if (!deserializer.deserialize(count)) return false;
    for (Record record{}; records.size() < count; records.push_back(record)) {
        if (!deserializer.deserializeAll(record.*fields...)) return false;
    }
    return true;
}

/// An enumerator travels as 32 bits.
template <class Enum>
bool readEnum(Deserializer& deserializer, Enum& value) {
    unsigned int number = 0;
    if (!deserializer.deserialize(number)) return false;
    value = static_cast<Enum>(number);
    return true;
}

/// Keeps the list sorted, and equal offsets in the order of their arrival.
template <class Discontinuity>
void insertByOffset(std::vector<Discontinuity>& list, const Discontinuity& added) {
    list.push_back(added);
    std::ranges::stable_sort(list, {}, &Discontinuity::offset);
}

template <class Time>
void applyDiscontinuities(Time& time, std::uint64_t offset, const auto& list) {
    for (const auto& discontinuity : list) {
        if (discontinuity.offset > offset) break;
        time += discontinuity.delta;
    }
}

/// Truncates, and saturates at the type's limits.
template <class Unsigned>
Unsigned truncate(double value) {
    constexpr Unsigned kLargest = std::numeric_limits<Unsigned>::max();
    return value >= static_cast<double>(kLargest) ? kLargest
           : value > 0                            ? static_cast<Unsigned>(value)
                                                  : 0;
}

/// False unless both the offset and the time advance.
inline bool computeBitRate(unsigned int& bitsPerSecond, std::uint64_t start, std::uint64_t end,
                           double seconds) {
    if (start >= end || !(seconds > 0)) return false;
    bitsPerSecond = truncate<unsigned int>(8.0 * (end - start) / seconds);
    return true;
}

}  // namespace quarnel::codecs
