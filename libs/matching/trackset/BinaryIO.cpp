/*
 * Opens binary files and checks stored counts against the bytes left, before a caller relies on
 * them.
 */
#include "libs/matching/trackset/BinaryIO.h"

namespace BinaryIO {

OutputStream::OutputStream(const std::string& path) : std::ofstream(path, std::ios::binary) {
    if (fail()) throw Exception("BinaryIO::OutputStream failed");
}

InputStream::InputStream(const std::string& path)
    : std::ifstream(path, std::ios::binary | std::ios::ate) {
    if (fail()) throw Exception("BinaryIO::InputStream failed");
    // The file was opened at its end, so this position is its size.
    _size = tellg();
    seekg(0);
}

std::int32_t InputStream::readCount(std::size_t elementSize) {
    return checkCount(Read<std::int32_t>(*this), elementSize);
}

std::int32_t InputStream::checkCount(std::int32_t count, std::size_t elementSize) {
    // With 100 bytes left, 10 elements of 12 bytes fail.
    if (count < 0 || std::streamoff(count * elementSize) > _size - tellg()) setstate(failbit);
    return fail() ? 0 : count;
}

}  // namespace BinaryIO
