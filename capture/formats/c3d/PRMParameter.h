#pragma once

#include "capture/formats/c3d/PRMRecord.h"

enum EPRMType : std::int32_t { EPRMChar = -1, EPRMByte = 1, EPRMInt16 = 2, EPRMFloat = 4 };

/// The first varies fastest; none at all means one element.
using VPRMDimensions = std::vector<int>;

/// As much of a UTF-8 text as `width` bytes hold, without a part of a character.
std::string CutToWidth(const std::string& text, std::size_t width);

/// A typed array in the parameter section of a C3D file. With another type or an index out of
/// range, a getter gives zero or the empty text and a setter does nothing.
class VPRMParameter : public VPRMRecord {
public:
    VPRMParameter() : VPRMRecord({}, {}, false) {}
    /// Holds blanks or zeros. Dimensions that no file could have give no elements.
    VPRMParameter(std::string name, std::string description, int type, int groupId,
                  VPRMDimensions dimensions, bool locked = false);

    int GetType() const { return m_Type; }
    std::string GetTypeName() const;
    const VPRMDimensions& GetDimensions() const { return m_Dimensions; }
    std::string GetDimensionsText() const;
    bool HasDimensions(const VPRMDimensions& dimensions) const {
        return m_Dimensions == dimensions;
    }
    int GetElementSize() const { return std::abs(m_Type); }
    int GetElementCount() const { return m_Data.empty() ? 0 : m_Data.size() / GetElementSize(); }
    int GetRowCount() const { return Dimension(0) > 0 ? GetElementCount() / Dimension(0) : 0; }
    int Index(int i, int j, int k = 0) const { return i + (j + k * Dimension(1)) * Dimension(0); }

    char GetChar(int index) const;
    bool GetBool(int index) const;
    std::int16_t GetInt16(int index) const;
    std::uint16_t GetUInt16(int index) const { return GetInt16(index); }
    float GetFloat(int index) const;
    /// Without its trailing blanks.
    std::string GetString(int row) const;
    std::string GetValueText(int index) const;

    void SetChar(char value, int index);
    void SetBool(bool value, int index);
    /// Keeps the low 16 bits, so it serves unsigned values too.
    void SetInt16(int value, int index);
    void SetFloat(float value, int index);
    /// Cuts the text to the row, or pads it with blanks.
    void SetString(const std::string& text, int row);
    void SetValueFromText(const std::string& text, int index);

    /// The first row from `firstRow` on that holds exactly `text`, or -1.
    int FindString(const std::string& text, int firstRow = 0) const;

    std::int64_t GetRecordSize() const { return GetSizeWith(GetBodySize()); }
    bool FitsFormat() const;
    /// Reads what follows the record's first two bytes, which are given.
    EPRMResult Read(std::istream& in, int processor, std::int8_t nameLength, int groupId,
                    bool& isLast);
    void Write(std::ostream& out, int processor) const;

    int m_GroupId = 0;

private:
    int Dimension(std::size_t axis) const {
        return axis < m_Dimensions.size() ? m_Dimensions[axis] : 1;
    }
    std::size_t GetBodySize() const { return 2 + m_Dimensions.size() + m_Data.size(); }
    bool Has(int type, int index) const {
        return m_Type == type && index >= 0 && index < GetElementCount();
    }
    bool HasRow(int row) const { return m_Type == EPRMChar && row >= 0 && row < GetRowCount(); }

    int m_Type = EPRMChar;
    VPRMDimensions m_Dimensions;
    std::vector<std::uint8_t> m_Data;  ///< In the host's form.
};
