#pragma once

/// The little-endian values of an X2D file. A read that does not fit the file yields zeros and
/// leaves the position past its end, where every later read fails too. So a decoder reads a whole
/// record, and its caller asks `HasOverrun` once.

#include <cstdint>
#include <string>

#include "capture/utils/FileStreams.h"
#include "capture/utils/MemoryMappedFile.h"
#include "libs/bytes/Endian.h"

namespace X2D {

using VFile = UtilsIO::VMemoryMappedFileReadOnly;

/// The length that begins a text or a variable-sized field counts its own bytes.
inline constexpr std::uint32_t kLengthSize = 4;

bool HasOverrun(const VFile& file);

/// Ends the reading of a file that makes no sense, as an overrun.
void GiveUp(VFile& file);

/// Whether `count` more bytes exist. When not, the reading has overrun.
bool Require(VFile& file, std::uint64_t count);

void Skip(VFile& file, std::uint64_t count);

/// An unsigned integer of `size` bytes; those beyond the eighth are skipped.
std::uint64_t ReadUnsigned(VFile& file, std::uint64_t size);

template <class T>
T Read(VFile& file) {
    std::uint8_t stored[sizeof(T)] = {};
    if (Require(file, sizeof(T))) file.Read(sizeof(T), stored);
    return quarnel::bytes::load<T, std::endian::little>(stored);
}

/// Appends `count` bytes to a string or a vector.
template <class Bytes>
void AppendBytes(VFile& file, std::uint64_t count, Bytes& bytes) {
    if (!Require(file, count)) return;
    bytes.resize(bytes.size() + count);
    file.Read(count, bytes.data() + bytes.size() - count);
}

/// Reads a length and gives the number of bytes that follow it.
std::uint64_t ReadLength(VFile& file);
std::string ReadText(VFile& file);
/// A file offset of 64 or 32 bits; -1 stands for none.
std::int64_t ReadOffset(VFile& file, bool wide);

template <class T>
void Write(ofstream64& out, T value) {
    std::uint8_t stored[sizeof(T)];
    quarnel::bytes::store<T, std::endian::little>(stored, value);
    out.Write(stored, sizeof(T));
}

void WriteText(ofstream64& out, const std::string& text);

}  // namespace X2D

struct VX2DItemHeader {
    std::uint16_t m_Id = 0;
    std::int32_t m_Size = 0;

    void Read(X2D::VFile& file);
    void Write(ofstream64& out) const;
};

struct VX2DBlockHeader {
    static constexpr std::uint64_t kStoredSize = 10;

    std::uint16_t m_Id = 0;
    std::int32_t m_Size = 0;  ///< The bytes that follow the header.
    std::int32_t m_Value = 0;

    void Read(X2D::VFile& file);
    void Write(ofstream64& out) const;
};
