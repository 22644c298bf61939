#include "quarnel/codecs/cot/Sensor.h"

#include "core/src/codecs/cot/AttributeRule.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

// clang-format off
constexpr AttributeRule kSensor[] = {
    {"azimuth",   Number, bearing},
    {"elevation", Number, within90},
    {"roll",      Number, halfTurn},
    {"fov",       Number, bearing},
    {"vfov",      Number, bearing},
    {"north",     Number, bearing},
    {"range",     Number, notNegative},
    {"type",      Text},
    {"model",     Text},
    {"version",   ShortNumber},
};
// clang-format on

}  // namespace

Sensor::Sensor() : TypedElement("sensor", AttributeValues(kSensor)) {}

}  // namespace quarnel::codecs::cot
