#pragma once

#include "core/src/misb/items/Format.h"

namespace quarnel::misb::photogrammetry {

constexpr items::Coding kCorrelation = items::imapb(2, {-1, 1}, 14);

/// For the codings that are read with a decimal constant, a hair off the power of two.
constexpr items::Coding readWith(double reverseScale, items::Coding coding) {
    coding.toValue = reverseScale;
    return coding;
}

inline bool isKey(const klv::Key& expected, const unsigned char* key) {
    return key && klv::toKey(key) == expected;
}

/// The key of a truncation pack, and its elements, which follow one another without gaps.
struct Layout {
    struct Place {
        std::size_t offset;
        items::Coding coding;
    };

    klv::Key key;
    std::span<const items::Item> elements;
    unsigned int headerLength = 10;  ///< The timestamp and the version.

    unsigned int length() const;
    std::optional<Place> find(unsigned int element) const;
};

}  // namespace quarnel::misb::photogrammetry
