#pragma once

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "spatial": the attitudes of the object and its rates of spin.
/// Reading an element of another name succeeds and changes nothing.
class QUARNEL_API Spatial : public TypedElement<Detail> {
public:
    Spatial();

    bool getVersion(double& value) const { return _values.get("version", value); }
    bool setVersion(double value) { return _values.set("version", value); }

    // These, or NaN, stand for a value that is not given.
    static constexpr double NO_YAW = -9999999;
    static constexpr double NO_ERROR_ESTIMATE = -1;

    /// Angles lie in (-180, 180], and errors above 0.
    bool addAttitude(double roll, double pitch, double yaw = NO_YAW,
                     double eRoll = NO_ERROR_ESTIMATE, double ePitch = NO_ERROR_ESTIMATE,
                     double eYaw = NO_ERROR_ESTIMATE);
    unsigned int getNumberOfAttitudes() const {
        return static_cast<unsigned int>(_attitudes.size());
    }
    bool getAttitudeRoll(double& value, unsigned int index) const;
    bool getAttitudePitch(double& value, unsigned int index) const;
    bool getAttitudeYaw(double& value, unsigned int index) const;
    bool getAttitudeERoll(double& value, unsigned int index) const;
    bool getAttitudeEPitch(double& value, unsigned int index) const;
    bool getAttitudeEYaw(double& value, unsigned int index) const;

    /// Errors lie above 0.
    bool addSpin(double roll, double pitch, double yaw = NO_YAW, double eRoll = NO_ERROR_ESTIMATE,
                 double ePitch = NO_ERROR_ESTIMATE, double eYaw = NO_ERROR_ESTIMATE);
    unsigned int getNumberOfSpins() const { return static_cast<unsigned int>(_spins.size()); }
    bool getSpinRoll(double& value, unsigned int index) const;
    bool getSpinPitch(double& value, unsigned int index) const;
    bool getSpinYaw(double& value, unsigned int index) const;
    bool getSpinERoll(double& value, unsigned int index) const;
    bool getSpinEPitch(double& value, unsigned int index) const;
    bool getSpinEYaw(double& value, unsigned int index) const;

private:
    bool readContent(const XmlElement& element) override;
    bool writeContent(XmlElement& element) const override;
    void clearContent() override;

    std::vector<AttributeValues> _attitudes;
    std::vector<AttributeValues> _spins;
};

}  // namespace quarnel::codecs::cot
