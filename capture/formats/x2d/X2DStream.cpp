/*
 * Decodes and encodes the basic values and headers of an X2D file, with the file position itself
 * as the error state. Reads first pass through `Require`, which on failure moves the position one
 * byte past the end, so later reads fail without a separate flag. Texts and headers are built from
 * these checked reads.
 */
#include "capture/formats/x2d/X2DStream.h"

#include <algorithm>

namespace X2D {

bool HasOverrun(const VFile& file) {
    return file.Tell() > file.GetFileSize();
}

void GiveUp(VFile& file) {
    file.Seek(file.GetFileSize() + 1);
}

bool Require(VFile& file, std::uint64_t count) {
    // The overrun test comes first because the unsigned subtraction would wrap. Comparing with the
    // remainder keeps a huge `count` from overflowing a sum.
    if (!HasOverrun(file) && count <= file.GetFileSize() - file.Tell()) return true;
    GiveUp(file);
    return false;
}

void Skip(VFile& file, std::uint64_t count) {
    if (Require(file, count)) file.Seek(file.Tell() + count);
}

std::uint64_t ReadUnsigned(VFile& file, std::uint64_t size) {
    std::uint8_t stored[sizeof(std::uint64_t)] = {};
    if (!Require(file, size)) return 0;
    // A `size` of 10 loads eight bytes and skips two; a `size` of 3 leaves the upper five bytes
    // zero.
    Skip(file, size - file.Read(std::min(size, sizeof stored), stored));
    return quarnel::bytes::load<std::uint64_t, std::endian::little>(stored);
}

std::uint64_t ReadLength(VFile& file) {
    // A length too small to count itself wraps to more than any file holds.
    return std::uint64_t{Read<std::uint32_t>(file)} - kLengthSize;
}

std::string ReadText(VFile& file) {
    std::string text;
    AppendBytes(file, ReadLength(file), text);
    return text;
}

std::int64_t ReadOffset(VFile& file, bool wide) {
    // The narrow form is read as signed, so a stored -1 widens to -1.
    return wide ? Read<std::int64_t>(file) : Read<std::int32_t>(file);
}

void WriteText(ofstream64& out, const std::string& text) {
    Write<std::uint32_t>(out, text.size() + kLengthSize);
    out.Write(text.data(), text.size());
}

}  // namespace X2D

void VX2DItemHeader::Read(X2D::VFile& file) {
    *this = {X2D::Read<std::uint16_t>(file), X2D::Read<std::int32_t>(file)};
}

void VX2DItemHeader::Write(ofstream64& out) const {
    X2D::Write(out, m_Id);
    X2D::Write(out, m_Size);
}

void VX2DBlockHeader::Read(X2D::VFile& file) {
    *this = {X2D::Read<std::uint16_t>(file), X2D::Read<std::int32_t>(file),
             X2D::Read<std::int32_t>(file)};
}

void VX2DBlockHeader::Write(ofstream64& out) const {
    X2D::Write(out, m_Id);
    X2D::Write(out, m_Size);
    X2D::Write(out, m_Value);
}
