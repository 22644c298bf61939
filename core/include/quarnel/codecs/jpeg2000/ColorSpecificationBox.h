#pragma once

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "colr": one way to interpret the colours.
class QUARNEL_API ColorSpecificationBox : public Box {
public:
    unsigned char getMethod() const { return _fields.method; }
    unsigned char getPrecedence() const { return _fields.precedence; }
    unsigned char getColorSpaceApproximation() const { return _fields.approximation; }
    /// A colour space's number or a profile, as the method has it.
    bool getMethodData(Buffer& data) const;

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        unsigned char method = 0, precedence = 0, approximation = 0;
        std::vector<unsigned char> methodData;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
