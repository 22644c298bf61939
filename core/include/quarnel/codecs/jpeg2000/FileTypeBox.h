/*
 * Keeps the brand, the minor version and the compatibility list, which are zeros and an empty list
 * after `clear`.
 */
#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "ftyp". Valid only for a file that is compatible with "jp2 ".
class QUARNEL_API FileTypeBox : public Box {
public:
    unsigned int getBrand() const { return _fields.brand; }
    unsigned int getMinorVersion() const { return _fields.minorVersion; }
    // Copies the whole list, so a loop over it does better to keep the result than to call this
    // for each element.
    std::vector<unsigned int> getCompatibilityList() const { return _fields.compatible; }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        unsigned int brand = 0, minorVersion = 0;
        std::vector<unsigned int> compatible;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
