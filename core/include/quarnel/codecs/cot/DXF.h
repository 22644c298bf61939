#pragma once

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "dxf": a drawing within a shape.
class QUARNEL_API DXF : public TypedElement<ShapeModel> {
public:
    DXF();

    bool getLevel(int& value) const { return _values.get("level", value); }
    bool setLevel(int value) { return _values.set("level", value); }
};

}  // namespace quarnel::codecs::cot
