#include "quarnel/codecs/cot/Ellipse.h"

#include "core/src/codecs/cot/AttributeRule.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

constexpr AttributeRule kEllipse[] = {
    required("major", Number, notNegative),
    required("minor", Number, notNegative),
    required("angle", Number),
    {"level", Integer},
    {"extrude", Unsigned},
};

}  // namespace

Ellipse::Ellipse() : TypedElement("ellipse", AttributeValues(kEllipse)) {}

}  // namespace quarnel::codecs::cot
