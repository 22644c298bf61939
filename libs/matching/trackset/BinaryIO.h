#pragma once

#include <bit>
#include <cstdint>
#include <fstream>
#include <stdexcept>
#include <string>
#include <type_traits>

/// Files of little-endian 32-bit fields. A short read or write shows in the stream's state.
namespace BinaryIO {

class Exception : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// Replaces the file. Throws `Exception` when it cannot be opened.
class OutputStream : public std::ofstream {
public:
    explicit OutputStream(const std::string& path);
};

/// Throws `Exception` when the file cannot be opened.
class InputStream : public std::ifstream {
public:
    explicit InputStream(const std::string& path);

    /// Reads the count of a list whose elements take at least `elementSize` bytes each. A count
    /// that is negative, or more than the rest of the file can hold, fails the stream and gives 0.
    std::int32_t readCount(std::size_t elementSize);
    /// Fails the stream, and gives 0, under the same rule.
    std::int32_t checkCount(std::int32_t count, std::size_t elementSize);

private:
    std::streamoff _size = 0;
};

/// A 32-bit number or a plain struct of such numbers: its memory is its form in the file.
template <class T>
concept Record = std::is_trivially_copyable_v<T> && alignof(T) == 4 && std::endian::native
                                                                           == std::endian::little;

template <Record T>
void Write(std::ostream& stream, const T& value) {
    stream.write(reinterpret_cast<const char*>(&value), sizeof value);
}

/// The count, then the elements.
template <Record T>
void Write(std::ostream& stream, const T* elements, std::int32_t count) {
    Write(stream, count);
    stream.write(reinterpret_cast<const char*>(elements), count * sizeof(T));
}

template <Record T>
T Read(std::istream& stream) {
    T value{};
    stream.read(reinterpret_cast<char*>(&value), sizeof value);
    return value;
}

/// Throws `Exception` when the stored count is not `expectedCount`.
template <Record T>
void Read(std::istream& stream, T* elements, std::int32_t expectedCount) {
    const auto count = Read<std::int32_t>(stream);
    if (!stream) return;
    if (count != expectedCount) throw Exception("BinaryIO::Read Number of elements disagreement");
    stream.read(reinterpret_cast<char*>(elements), count * sizeof(T));
}

}  // namespace BinaryIO
