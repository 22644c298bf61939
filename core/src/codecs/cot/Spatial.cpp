#include "quarnel/codecs/cot/Spatial.h"

#include "core/src/codecs/cot/AttributeRule.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

// clang-format off
constexpr AttributeRule kAttitude[] = {
    {"roll",  Number, halfTurn}, {"pitch",  Number, halfTurn}, {"yaw",  Number, halfTurn},
    {"eRoll", Number, positive}, {"ePitch", Number, positive}, {"eYaw", Number, positive},
};

constexpr AttributeRule kSpin[] = {
    {"roll",  Number, anything}, {"pitch",  Number, anything}, {"yaw",  Number, anything},
    {"eRoll", Number, positive}, {"ePitch", Number, positive}, {"eYaw", Number, positive},
};
// clang-format on

bool addRecord(std::vector<AttributeValues>& records, AttributeValues record, double roll,
               double pitch, double yaw, double eRoll, double ePitch, double eYaw) {
    const bool isValid = record.set("roll", roll) && record.set("pitch", pitch) &&
                         setUnlessAbsent(record, "yaw", yaw, Spatial::NO_YAW) &&
                         setUnlessAbsent(record, "eRoll", eRoll, Spatial::NO_ERROR_ESTIMATE) &&
                         setUnlessAbsent(record, "ePitch", ePitch, Spatial::NO_ERROR_ESTIMATE) &&
                         setUnlessAbsent(record, "eYaw", eYaw, Spatial::NO_ERROR_ESTIMATE);
    if (isValid) records.push_back(std::move(record));
    return isValid;
}

}  // namespace

Spatial::Spatial()
    : TypedElement("spatial", AttributeValues(kVersionOnly), OtherElements::Ignored) {}

bool Spatial::addAttitude(double roll, double pitch, double yaw, double eRoll, double ePitch,
                          double eYaw) {
    return addRecord(_attitudes, AttributeValues(kAttitude), roll, pitch, yaw, eRoll, ePitch, eYaw);
}

bool Spatial::addSpin(double roll, double pitch, double yaw, double eRoll, double ePitch,
                      double eYaw) {
    return addRecord(_spins, AttributeValues(kSpin), roll, pitch, yaw, eRoll, ePitch, eYaw);
}

bool Spatial::getAttitudeRoll(double& value, unsigned int index) const {
    return getFromRecord(_attitudes, index, "roll", value);
}

bool Spatial::getAttitudePitch(double& value, unsigned int index) const {
    return getFromRecord(_attitudes, index, "pitch", value);
}

bool Spatial::getAttitudeYaw(double& value, unsigned int index) const {
    return getFromRecord(_attitudes, index, "yaw", value);
}

bool Spatial::getAttitudeERoll(double& value, unsigned int index) const {
    return getFromRecord(_attitudes, index, "eRoll", value);
}

bool Spatial::getAttitudeEPitch(double& value, unsigned int index) const {
    return getFromRecord(_attitudes, index, "ePitch", value);
}

bool Spatial::getAttitudeEYaw(double& value, unsigned int index) const {
    return getFromRecord(_attitudes, index, "eYaw", value);
}

bool Spatial::getSpinRoll(double& value, unsigned int index) const {
    return getFromRecord(_spins, index, "roll", value);
}

bool Spatial::getSpinPitch(double& value, unsigned int index) const {
    return getFromRecord(_spins, index, "pitch", value);
}

bool Spatial::getSpinYaw(double& value, unsigned int index) const {
    return getFromRecord(_spins, index, "yaw", value);
}

bool Spatial::getSpinERoll(double& value, unsigned int index) const {
    return getFromRecord(_spins, index, "eRoll", value);
}

bool Spatial::getSpinEPitch(double& value, unsigned int index) const {
    return getFromRecord(_spins, index, "ePitch", value);
}

bool Spatial::getSpinEYaw(double& value, unsigned int index) const {
    return getFromRecord(_spins, index, "eYaw", value);
}

bool Spatial::readContent(const XmlElement& element) {
    for (const XmlElement& child : element.getChildren()) {
        const std::string name = child.getName();
        if (name != "attitude" && name != "spin") continue;
        const auto add = name == "spin" ? &Spatial::addSpin : &Spatial::addAttitude;
        const auto values = child.getAttributes();
        (this->*add)(numberOr(values, "roll", 0), numberOr(values, "pitch", 0),
                     numberOr(values, "yaw", NO_YAW), numberOr(values, "eRoll", NO_ERROR_ESTIMATE),
                     numberOr(values, "ePitch", NO_ERROR_ESTIMATE),
                     numberOr(values, "eYaw", NO_ERROR_ESTIMATE));
    }
    return true;
}

bool Spatial::writeContent(XmlElement& element) const {
    return writeRecords(element, "attitude", _attitudes) && writeRecords(element, "spin", _spins);
}

void Spatial::clearContent() {
    _attitudes.clear();
    _spins.clear();
}

}  // namespace quarnel::codecs::cot
