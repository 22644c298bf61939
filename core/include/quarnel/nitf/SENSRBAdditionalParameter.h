#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"

namespace quarnel::nitf {

/// A named list of values. `SENSRB` writes one with 1 to 9999 values, each of exactly `getSize()`
/// characters, which may be 1 to 999.
class QUARNEL_API SENSRBAdditionalParameter {
public:
    static constexpr unsigned int NAME_LENGTH = 25;
    static constexpr unsigned int PARAMETERS_COUNT_LENGTH = 3;
    static constexpr unsigned int SIZE_LENGTH = 3;
    static constexpr unsigned int PARAMETER_COUNT_LENGTH = 4;

    std::string getName() const { return _name; }
    /// Exactly `NAME_LENGTH` characters.
    bool setName(const std::string& text) {
        if (text.size() == NAME_LENGTH) _name = text;
        return text.size() == NAME_LENGTH;
    }

    unsigned int getSize() const { return _size; }
    void setSize(unsigned int size) { _size = size; }
    /// The caller's own note, which no record carries.
    bool isFloat() const { return _isFloat; }
    void setFloat(bool isFloat) { _isFloat = isFloat; }

    unsigned int getValueCount() const { return static_cast<unsigned int>(_values.size()); }
    bool getValue(std::string& out, unsigned int index) const {
        if (index < _values.size()) out = _values[index];
        return index < _values.size();
    }
    std::vector<std::string>& getValues() { return _values; }
    const std::vector<std::string>& getValues() const { return _values; }

private:
    std::string _name = std::string(NAME_LENGTH, ' ');
    unsigned int _size = 0;
    bool _isFloat = false;
    std::vector<std::string> _values;
};

}  // namespace quarnel::nitf
