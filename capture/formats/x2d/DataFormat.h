#pragma once

#include <vector>

#include "capture/formats/x2d/X2DStream.h"

struct VDataFieldInfo {
    static constexpr std::int32_t kVariable = -1;

    std::uint16_t m_Id = 0;
    std::int32_t m_Size = 0;  ///< In bytes, or `kVariable`.
    std::vector<std::uint8_t> m_Extra;

    void Read(X2D::VFile& file);
    void Write(ofstream64& out) const;
};

using VDataFields = std::vector<VDataFieldInfo>;

/// Tells which fields the records of one type have in a file, and in what order.
class VDataFormatInfo {
public:
    /// Fields may be empty, so without a limit every byte of a file could cost a walk over a list
    /// as long as the file. No known record has more than ten.
    static constexpr std::uint32_t kMostFields = 256;

    VDataFormatInfo() = default;
    VDataFormatInfo(std::uint16_t type, VDataFields fields)
        : m_Type(type), m_Fields(std::move(fields)) {}

    std::uint16_t GetTypeId() const { return m_Type; }
    const VDataFields& GetFields() const { return m_Fields; }

    /// No record takes fewer bytes.
    std::uint64_t GetSmallestRecord() const;

    void Read(X2D::VFile& file);
    void Write(ofstream64& out) const;

private:
    std::uint16_t m_Type = 0;
    VDataFields m_Fields;
};

namespace X2D {

/// Reads one record: `decode` is given each field, and those that it declines are skipped.
/// Gives the number of fields decoded.
template <class Decode>
std::uint32_t ReadRecord(VFile& file, const VDataFields& fields, Decode decode) {
    std::uint32_t decoded = 0;
    for (const VDataFieldInfo& field : fields) {
        if (decode(field)) {
            ++decoded;
        } else {
            Skip(file, field.m_Size == VDataFieldInfo::kVariable ? ReadLength(file) : field.m_Size);
        }
    }
    return decoded;
}

/// Reads a number from a field of any fixed size; declines a variable-sized one.
template <class T>
bool ReadField(VFile& file, const VDataFieldInfo& field, T& value) {
    if (field.m_Size < 0) return false;
    const std::uint64_t stored = ReadUnsigned(file, field.m_Size);
    if constexpr (std::is_same_v<T, float>) {
        value = std::bit_cast<float>(static_cast<std::uint32_t>(stored));
    } else if constexpr (std::is_same_v<T, double>) {
        value = std::bit_cast<double>(stored);
    } else {
        value = static_cast<T>(stored);
    }
    return true;
}

inline bool ReadField(VFile& file, const VDataFieldInfo&, std::string& text) {
    text = ReadText(file);
    return true;
}

}  // namespace X2D
