/*
 * Defines the "dxf" element, whose rule table holds one optional integer attribute, `level`.
 */
#include "quarnel/codecs/cot/DXF.h"

#include "core/src/codecs/cot/AttributeRule.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

constexpr AttributeRule kDxf[] = {{"level", Integer}};

}  // namespace

DXF::DXF() : TypedElement("dxf", AttributeValues(kDxf)) {}

}  // namespace quarnel::codecs::cot
