#include "quarnel/base/Serializer.h"

#include <climits>

#include "core/src/base/serial/Transfer.h"
#include "libs/bytes/Endian.h"

namespace quarnel {
namespace {

template <class T>
bool writeNumber(Serializer& serializer, T value) {
    unsigned char raw[sizeof value];
    bytes::store(raw, value);
    return serializer.serialize(raw, sizeof raw);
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

}  // namespace quarnel
