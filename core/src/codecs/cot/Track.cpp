#include "quarnel/codecs/cot/Track.h"

#include "core/src/codecs/cot/AttributeRule.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

// clang-format off
constexpr AttributeRule kTrack[] = {
    required("course", Number, bearing),
    required("speed",  Number, notNegative),
    {"slope",          Number, within90},
    {"eCourse",        Number},
    {"eSpeed",         Number},
    {"eSlope",         Number},
    {"version",        Version},
};
// clang-format on

}  // namespace

Track::Track() : TypedElement("track", AttributeValues(kTrack)) {}

}  // namespace quarnel::codecs::cot
