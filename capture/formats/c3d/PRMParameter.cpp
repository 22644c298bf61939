/*
 * Stores a typed array as plain bytes and gives access to it by element, by row of characters or
 * as text. `DataSize` is the one place that decides whether a type and shape are valid and how
 * many bytes they take; the constructor, `Read` and `FitsFormat` rely on it. Getters and setters
 * check type and index through `Has` or `HasRow` before they touch the bytes. `Read` converts the
 * data from the file's processor to `EC3DIntel`, and `Write` converts a copy back.
 */
#include "capture/formats/c3d/PRMParameter.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <istream>
#include <optional>
#include <sstream>

#include "capture/formats/c3d/Processor.h"
#include "libs/bytes/Endian.h"
#include "libs/diagnostics/Log.h"

namespace {

using quarnel::bytes::load;
using quarnel::bytes::store;

constexpr auto kHost = std::endian::native;
constexpr std::size_t kMostDimensions = 7;
// The offset, the type, the number of dimensions and the description's length take 5 bytes. At
// least one more follows: without dimensions there is one element, and an empty array needs a
// dimension of zero.
constexpr int kSmallestOffset = 6;

/// In bytes; nothing for an invalid type or shape, or more than 31 bits can count.
std::optional<std::size_t> DataSize(int type, const VPRMDimensions& dimensions) {
    const bool isKnown =
        type == EPRMChar || type == EPRMByte || type == EPRMInt16 || type == EPRMFloat;
    if (!isKnown || dimensions.size() > kMostDimensions) return std::nullopt;
    // Tested before the product is formed, so that large dimensions next to a zero still give an
    // empty array: 255 * 255 * 255 * 255 alone would already exceed the limit.
    if (std::ranges::count(dimensions, 0) > 0) return 0;
    std::int64_t size = std::abs(type);
    for (const int dimension : dimensions) {
        size *= dimension;
        // Checked after each factor, so the 64-bit product cannot overflow and two negative
        // dimensions cannot cancel out.
        if (size < 0 || size > INT32_MAX) return std::nullopt;
    }
    return size;
}

void Convert(std::span<std::uint8_t> data, int type, int from, int to) {
    if (type == EPRMInt16) ConvertWords(data, from, to);
    if (type == EPRMFloat) ConvertFloats(data, from, to);
}

// Reads the number at the start and ignores the rest: "12 mm" gives 12, and a text without a
// number gives 0. The classic locale keeps the point as decimal sign whatever the global locale
// is.
template <class T>
T LeadingNumber(const std::string& text) {
    std::istringstream in(text);
    in.imbue(std::locale::classic());
    T number{};
    in >> number;
    return number;
}

// The whole text must match, in any case: "yes" and "ON" are true, "2" is false.
bool MeansTrue(const std::string& text) {
    return std::ranges::any_of(std::array{"True", "1", "On", "Yes"}, [&](const char* word) {
        return strcasecmp(text.c_str(), word) == 0;
    });
}

bool ContinuesCharacter(char byte) {
    return (byte & 0xC0) == 0x80;
}

}  // namespace

// `text[width]` is the first byte to be cut off. While it continues a character, the cut moves
// back to where that character starts: "aé" is 3 bytes long, and a width of 2 leaves just "a".
std::string CutToWidth(const std::string& text, std::size_t width) {
    if (text.size() <= width) return text;
    while (width > 0 && ContinuesCharacter(text[width])) --width;
    return text.substr(0, width);
}

// The size is taken from `m_Dimensions`, as the argument has been moved from by then; this needs
// `m_Dimensions` declared before `m_Data`. An invalid shape gives no data, and `FitsFormat` then
// reports false.
VPRMParameter::VPRMParameter(std::string name, std::string description, int type, int groupId,
                             VPRMDimensions dimensions, bool locked)
    : VPRMRecord(std::move(name), std::move(description), locked),
      m_GroupId(groupId),
      m_Type(type),
      m_Dimensions(std::move(dimensions)),
      m_Data(DataSize(type, m_Dimensions).value_or(0), type == EPRMChar ? ' ' : 0) {}

std::string VPRMParameter::GetTypeName() const {
    switch (m_Type) {
        case EPRMChar: return "Character";
        case EPRMByte: return "Logical (Boolean)";
        case EPRMInt16: return "Integer";
        case EPRMFloat: return "Real";
        default: return {};
    }
}

std::string VPRMParameter::GetDimensionsText() const {
    std::string text;
    for (const int dimension : m_Dimensions) text += ',' + std::to_string(dimension);
    return text.empty() ? "(none)" : text.substr(1);
}

char VPRMParameter::GetChar(int index) const {
    return Has(EPRMChar, index) ? m_Data[index] : 0;
}

bool VPRMParameter::GetBool(int index) const {
    return Has(EPRMByte, index) && m_Data[index] != 0;
}

std::int16_t VPRMParameter::GetInt16(int index) const {
    return Has(EPRMInt16, index) ? load<std::int16_t, kHost>(&m_Data[2 * index]) : 0;
}

float VPRMParameter::GetFloat(int index) const {
    return Has(EPRMFloat, index) ? load<float, kHost>(&m_Data[4 * index]) : 0;
}

std::string VPRMParameter::GetString(int row) const {
    if (!HasRow(row)) return {};
    const auto start = m_Data.begin() + row * Dimension(0);
    const std::string text(start, start + Dimension(0));
    // In a row of blanks nothing is found, and adding 1 to `npos` wraps to 0, which gives the
    // empty text.
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

std::string VPRMParameter::GetValueText(int index) const {
    switch (m_Type) {
        case EPRMChar: return {GetChar(index)};
        case EPRMByte: return GetBool(index) ? "True" : "False";
        case EPRMInt16: return std::to_string(GetInt16(index));
        case EPRMFloat: return Vantrace::Format("%f", GetFloat(index));
        default: return {};
    }
}

void VPRMParameter::SetChar(char value, int index) {
    if (Has(EPRMChar, index)) m_Data[index] = value;
}

void VPRMParameter::SetBool(bool value, int index) {
    if (Has(EPRMByte, index)) m_Data[index] = value;
}

// 40000 is stored as the same bits as -25536, which `GetUInt16` turns back into 40000.
void VPRMParameter::SetInt16(int value, int index) {
    if (Has(EPRMInt16, index)) store<std::int16_t, kHost>(&m_Data[2 * index], value);
}

void VPRMParameter::SetFloat(float value, int index) {
    if (Has(EPRMFloat, index)) store<float, kHost>(&m_Data[4 * index], value);
}

void VPRMParameter::SetString(const std::string& text, int row) {
    if (!HasRow(row)) return;
    std::string padded = CutToWidth(text, Dimension(0));
    // The padding also wipes what a longer earlier text left in the row.
    padded.resize(Dimension(0), ' ');
    std::ranges::copy(padded, m_Data.begin() + row * Dimension(0));
}

void VPRMParameter::SetValueFromText(const std::string& text, int index) {
    switch (m_Type) {
        case EPRMChar: return SetChar(text.empty() ? ' ' : text.front(), index);
        case EPRMByte: return SetBool(MeansTrue(text), index);
        case EPRMInt16: return SetInt16(LeadingNumber<int>(text), index);
        case EPRMFloat: return SetFloat(LeadingNumber<float>(text), index);
    }
}

// Rows are compared without their trailing blanks, so a `text` that ends in a blank is never
// found, nor is one longer than a row. A negative `firstRow` counts as 0.
int VPRMParameter::FindString(const std::string& text, int firstRow) const {
    for (int row = std::max(firstRow, 0); HasRow(row); ++row) {
        if (GetString(row) == text) return row;
    }
    return -1;
}

// Each dimension is one byte in the file, so a row of 300 characters is refused even though
// `DataSize` accepts it.
bool VPRMParameter::FitsFormat() const {
    return DataSize(m_Type, m_Dimensions) == m_Data.size() && FitsWith(m_GroupId, GetBodySize()) &&
           std::ranges::all_of(m_Dimensions,
                               [](int size) { return size >= 0 && size <= UINT8_MAX; });
}

EPRMResult VPRMParameter::Read(std::istream& in, int processor, std::int8_t nameLength, int groupId,
                               bool& isLast) {
    if (!ReadHead(in, processor, nameLength, kSmallestOffset, isLast)) return EPRMInvalid;
    // The sign matters, as characters have type -1. At the end of the stream `get` gives -1 too,
    // but the test of `in` below catches that.
    const auto type = static_cast<std::int8_t>(in.get());
    const auto stored = ReadBytes(in, static_cast<std::uint8_t>(in.get()));
    VPRMDimensions dimensions(stored.begin(), stored.end());
    const auto size = DataSize(type, dimensions);
    auto data = ReadBytes(in, size.value_or(0));
    // Type, dimensions and data are replaced only after this check. The name and the lock have
    // already changed in `ReadHead`.
    if (!size || !in) return EPRMInvalid;

    Convert(data, type, processor, EC3DIntel);
    m_GroupId = groupId;
    m_Type = type;
    m_Dimensions = std::move(dimensions);
    m_Data = std::move(data);
    return ReadDescription(in);
}

// Expects `FitsFormat` to hold, since sizes are narrowed to bytes without a check: a dimension of
// 300 would be written as 44.
void VPRMParameter::Write(std::ostream& out, int processor) const {
    std::vector<std::uint8_t> body{static_cast<std::uint8_t>(m_Type),
                                   static_cast<std::uint8_t>(m_Dimensions.size())};
    body.insert(body.end(), m_Dimensions.begin(), m_Dimensions.end());
    body.insert(body.end(), m_Data.begin(), m_Data.end());
    Convert(std::span(body).last(m_Data.size()), m_Type, EC3DIntel, processor);
    WriteWith(out, processor, m_GroupId, body);
}
