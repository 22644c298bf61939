#include <algorithm>
#include <climits>
#include <new>

#include "libs/bytes/Endian.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel {

namespace {

static_assert(sizeof(long) == sizeof(long long), "both travel as eight bytes");

/// The most that the `int` result of one transfer can report.
constexpr unsigned int kLargestTransfer = INT_MAX;

template <class Byte, class Step>
bool transferAll(Byte* data, unsigned int length, Step step) {
    while (length > 0) {
        const int moved = step(data, std::min(length, kLargestTransfer));
        if (moved < 0 || static_cast<unsigned int>(moved) > length) return false;
        data += moved;
        length -= static_cast<unsigned int>(moved);
    }
    return true;
}

template <class T>
bool writeNumber(Serializer& serializer, T value) {
    unsigned char raw[sizeof value];
    bytes::store(raw, value);
    return serializer.serialize(raw, sizeof raw);
}

template <class T>
bool readNumber(Deserializer& deserializer, T& value) {
    unsigned char raw[sizeof value];
    if (!deserializer.deserialize(raw, sizeof raw)) return false;
    value = bytes::load<T>(raw);
    return true;
}

/// Grows by no more than has already arrived, so that a false length cannot claim much memory.
template <class Container>
bool readGrowing(Deserializer& deserializer, Container& result, unsigned int length) try {
    constexpr unsigned int kFirstStep = 64 * 1024;
    Container arrived;
    for (unsigned int size = 0; size < length;) {
        const unsigned int step = std::min(length - size, std::max(size, kFirstStep));
        arrived.resize(size + step);
        auto* const tail = reinterpret_cast<unsigned char*>(arrived.data()) + size;
        if (!deserializer.deserialize(tail, step)) return false;
        size += step;
    }
    result = std::move(arrived);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

}  // namespace

Serializer::~Serializer() = default;

bool Serializer::serialize(const bool& value) {
    return writeNumber<unsigned char>(*this, value);
}
bool Serializer::serialize(const char& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const unsigned char& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const short& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const unsigned short& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const int& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const unsigned int& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const long& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const unsigned long& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const long long& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const unsigned long long& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const float& value) {
    return writeNumber(*this, value);
}
bool Serializer::serialize(const double& value) {
    return writeNumber(*this, value);
}

bool Serializer::serialize(const unsigned char* data, unsigned int length) {
    return transferAll(data, length, [this](auto* next, auto count) { return write(next, count); });
}

bool Serializer::serialize(const std::string& value) {
    if (value.size() > UINT_MAX) return false;
    const auto length = static_cast<unsigned int>(value.size());
    return serialize(length) &&
           serialize(reinterpret_cast<const unsigned char*>(value.data()), length);
}

Deserializer::~Deserializer() = default;

bool Deserializer::deserialize(bool& value) {
    unsigned char byte = 0;
    if (!readNumber(*this, byte)) return false;
    value = byte != 0;
    return true;
}

bool Deserializer::deserialize(char& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(unsigned char& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(short& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(unsigned short& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(int& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(unsigned int& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(long& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(unsigned long& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(long long& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(unsigned long long& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(float& value) {
    return readNumber(*this, value);
}
bool Deserializer::deserialize(double& value) {
    return readNumber(*this, value);
}

bool Deserializer::deserialize(unsigned char* data, unsigned int length) {
    return transferAll(data, length, [this](auto* next, auto count) { return read(next, count); });
}

bool Deserializer::deserialize(std::vector<unsigned char>& data, unsigned int length) {
    return readGrowing(*this, data, length);
}

bool Deserializer::deserialize(std::string& value) {
    unsigned int length = 0;
    return deserialize(length) && readGrowing(*this, value, length);
}

}  // namespace quarnel
