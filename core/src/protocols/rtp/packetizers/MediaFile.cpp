/*
 * Reads media bytes from a plain file or a sliced one through the same calls. open() settles which
 * of the two is in use, and the other methods ask isSliced() to pick the source. readChunk() fills
 * one shared buffer that readInto() copies from, so a chunk must be used before the next is read.
 */
#include "core/src/protocols/rtp/packetizers/MediaFile.h"

#include <sys/stat.h>

#include <chrono>
#include <filesystem>

namespace quarnel::protocols::rtp {

bool MediaFile::open(const std::string& filename, bool sliced) {
    if (sliced) return _sliced.open(filename, SlicedFile::READ);
    struct stat entry;
    return stat(filename.c_str(), &entry) == 0 && S_ISREG(entry.st_mode) &&
           _plain.open(filename, std::ios::in | std::ios::binary);
}

ByteSpan MediaFile::readChunk() {
    const int size = static_cast<int>(_chunk.size());
    // The stream object is made anew for each read, so an end-of-file state from a short read
    // doesn't stick and bytes written later can still be read.
    const std::streamsize count =
        isSliced()
            ? _sliced.read(_chunk.data(), size)
            : std::istream(&_plain).read(reinterpret_cast<char*>(_chunk.data()), size).gcount();
    // A negative count from the sliced file becomes an empty chunk, just like the end.
    return ByteSpan(_chunk).first(std::max<std::streamsize>(count, 0));
}

bool MediaFile::isAtEnd() {
    return !isSliced() && _plain.sgetc() == std::filebuf::traits_type::eof();
}

// Adds whole chunks, so it can overshoot: with an empty buffer, a request for 20000 bytes from a
// long plain file yields 32768.
bool MediaFile::readInto(Buffer& out, unsigned int length) {
    while (out.getLength() < length) {
        const ByteSpan chunk = readChunk();
        if (chunk.empty() || !appendBytes(out, chunk)) break;
    }
    return out.getLength() > 0;
}

bool isGrowing(const std::string& filename, bool sliced) {
    /// A feed that has been silent for longer may well have ended.
    constexpr std::chrono::seconds kLongestSilence{10};
    std::list<std::string> slices;
    if (!sliced || !SlicedFile::getFilenames(slices, filename) || slices.empty()) return false;
    std::error_code error;
    const auto written = std::filesystem::last_write_time(slices.back(), error);
    return !error && std::filesystem::file_time_type::clock::now() - written < kLongestSilence;
}

void MediaFile::seek(std::uint64_t offset) {
    if (isSliced()) {
        _sliced.seek(static_cast<long long>(offset), SlicedFile::BEGIN);
    } else {
        _plain.pubseekpos(static_cast<std::streamoff>(offset));
    }
}

}  // namespace quarnel::protocols::rtp
