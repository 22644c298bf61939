#include "quarnel/base/Deserializer.h"

#include <algorithm>
#include <new>

#include "core/src/base/serial/Transfer.h"
#include "libs/bytes/Endian.h"
#include "libs/checks/Guarded.h"

namespace quarnel {
namespace {

template <class T>
bool readNumber(Deserializer& deserializer, T& value) {
    unsigned char raw[sizeof value];
    if (!deserializer.deserialize(raw, sizeof raw)) return false;
    value = bytes::load<T>(raw);
    return true;
}

/// Grows by no more than has already arrived, so that a false length cannot claim much memory.
template <class Container>
bool readGrowing(Deserializer& deserializer, Container& result, unsigned int length) {
    return checks::guarded([&] {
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
    });
}

}  // namespace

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
