#include "quarnel/codecs/cot/Link.h"

#include "core/src/codecs/cot/AttributeRule.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

// clang-format off
constexpr AttributeRule kLink[] = {
    required("relation", Text),
    required("uid",      Text),
    required("type",     Text),
    {"url",              Text},
    {"remarks",          Text},
    {"mime",             Text},
    {"version",          Version},
};
// clang-format on

}  // namespace

Link::Link() : TypedElement("link", AttributeValues(kLink)) {}

}  // namespace quarnel::codecs::cot
