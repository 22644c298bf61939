#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "libs/memory/HugePages.h"
#include "quarnel/base/Serializer.h"

namespace quarnel::nitf {

/// The data of a segment. They are filled once and never changed, so copies share them.
class Payload {
public:
    Payload() = default;
    /// Uninitialised, as clearing a large image would cost as much as reading it.
    explicit Payload(std::size_t size) : _bytes(new std::uint8_t[size]), _size(size) {
        preferHugePages(_bytes.get(), size);
    }
    explicit Payload(std::span<const std::uint8_t> bytes) : Payload(bytes.size()) {
        std::ranges::copy(bytes, _bytes.get());
    }
    explicit Payload(std::string_view text) : Payload(text.size()) {
        std::ranges::copy(text, _bytes.get());
    }

    std::size_t size() const { return _size; }
    std::span<const std::uint8_t> bytes() const { return {_bytes.get(), _size}; }
    std::span<std::uint8_t> toFill() { return {_bytes.get(), _size}; }

    bool writeTo(Serializer& out) const;

private:
    std::shared_ptr<std::uint8_t[]> _bytes;
    std::size_t _size = 0;
};

}  // namespace quarnel::nitf
