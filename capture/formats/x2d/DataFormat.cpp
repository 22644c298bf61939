/*
 * Stores the description of a record type: its id, then a counted list of fields, each with id,
 * size and extra bytes. Reading and writing must keep the same order and widths.
 */
#include "capture/formats/x2d/DataFormat.h"

#include <algorithm>

void VDataFieldInfo::Read(X2D::VFile& file) {
    m_Id = X2D::Read<std::uint16_t>(file);
    m_Size = X2D::Read<std::int32_t>(file);
    m_Extra.clear();
    X2D::AppendBytes(file, X2D::Read<std::uint32_t>(file), m_Extra);
}

void VDataFieldInfo::Write(ofstream64& out) const {
    X2D::Write(out, m_Id);
    X2D::Write(out, m_Size);
    X2D::Write<std::uint32_t>(out, m_Extra.size());
    out.Write(m_Extra.data(), m_Extra.size());
}

std::uint64_t VDataFormatInfo::GetSmallestRecord() const {
    std::uint64_t size = 0;
    for (const VDataFieldInfo& field : m_Fields) {
        // A variable field takes at least its length prefix. Negative sizes other than `kVariable`
        // count as 0 and so cannot shrink the sum.
        size += field.m_Size == VDataFieldInfo::kVariable ? X2D::kLengthSize
                                                          : std::max(field.m_Size, 0);
    }
    return size;
}

void VDataFormatInfo::Read(X2D::VFile& file) {
    m_Type = X2D::Read<std::uint16_t>(file);
    const auto count = X2D::Read<std::uint32_t>(file);
    m_Fields.clear();
    // Checked before the loop, so that the count from the file cannot drive it.
    if (count > kMostFields) X2D::GiveUp(file);
    while (m_Fields.size() < count && !X2D::HasOverrun(file)) m_Fields.emplace_back().Read(file);
}

void VDataFormatInfo::Write(ofstream64& out) const {
    X2D::Write(out, m_Type);
    X2D::Write<std::uint32_t>(out, m_Fields.size());
    for (const VDataFieldInfo& field : m_Fields) field.Write(out);
}
