/*
 * Carries fifteen elements: the valid range, four distortion parameters, their four sigmas and the
 * six correlations between pairs of parameters. Accessors hand an enumerator to `get` and `set`,
 * which work in double, so the float items are widened on the way in and narrowed on the way out.
 * The order of the enumerators is also the order of filling. A pack may stop after any element,
 * and those that follow then read as missing.
 */
#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// The radial distortion of the lens, and the radius up to which it holds.
class QUARNEL_API RadialDistortion : public KeyedPack<RadialDistortion> {
public:
    bool getValidRange(float& value) const { return get(VALID_RANGE, value); }
    // Comes first in the pack, so the setters of the other elements are false until this one has
    // succeeded.
    bool setValidRange(float value) { return set(VALID_RANGE, value); }
    bool getConstantParameter(float& value) const { return get(CONSTANT_PARAMETER, value); }
    bool setConstantParameter(float value) { return set(CONSTANT_PARAMETER, value); }
    bool getFirstParameter(float& value) const { return get(FIRST_PARAMETER, value); }
    bool setFirstParameter(float value) { return set(FIRST_PARAMETER, value); }
    bool getSecondParameter(float& value) const { return get(SECOND_PARAMETER, value); }
    bool setSecondParameter(float value) { return set(SECOND_PARAMETER, value); }
    bool getThirdParameter(float& value) const { return get(THIRD_PARAMETER, value); }
    bool setThirdParameter(float value) { return set(THIRD_PARAMETER, value); }

    bool getSigmaConstantParameter(float& value) const {
        return get(SIGMA_CONSTANT_PARAMETER, value);
    }
    // Needs elements 0 to 4, the valid range and all four parameters, to be present.
    bool setSigmaConstantParameter(float value) { return set(SIGMA_CONSTANT_PARAMETER, value); }
    bool getSigmaFirstParameter(float& value) const { return get(SIGMA_FIRST_PARAMETER, value); }
    bool setSigmaFirstParameter(float value) { return set(SIGMA_FIRST_PARAMETER, value); }
    bool getSigmaSecondParameter(float& value) const { return get(SIGMA_SECOND_PARAMETER, value); }
    bool setSigmaSecondParameter(float value) { return set(SIGMA_SECOND_PARAMETER, value); }
    bool getSigmaThirdParameter(float& value) const { return get(SIGMA_THIRD_PARAMETER, value); }
    bool setSigmaThirdParameter(float value) { return set(SIGMA_THIRD_PARAMETER, value); }

    /// -1 to 1.
    bool getRhoConstantFirstParameters(double& value) const {
        return get(RHO_CONSTANT_FIRST_PARAMETERS, value);
    }
    // Element 9: the nine before it must be there even if this is the one correlation of interest.
    bool setRhoConstantFirstParameters(double value) {
        return set(RHO_CONSTANT_FIRST_PARAMETERS, value);
    }
    bool getRhoConstantSecondParameters(double& value) const {
        return get(RHO_CONSTANT_SECOND_PARAMETERS, value);
    }
    bool setRhoConstantSecondParameters(double value) {
        return set(RHO_CONSTANT_SECOND_PARAMETERS, value);
    }
    bool getRhoConstantThirdParameters(double& value) const {
        return get(RHO_CONSTANT_THIRD_PARAMETERS, value);
    }
    bool setRhoConstantThirdParameters(double value) {
        return set(RHO_CONSTANT_THIRD_PARAMETERS, value);
    }
    bool getRhoFirstSecondParameters(double& value) const {
        return get(RHO_FIRST_SECOND_PARAMETERS, value);
    }
    bool setRhoFirstSecondParameters(double value) {
        return set(RHO_FIRST_SECOND_PARAMETERS, value);
    }
    bool getRhoFirstThirdParameters(double& value) const {
        return get(RHO_FIRST_THIRD_PARAMETERS, value);
    }
    bool setRhoFirstThirdParameters(double value) { return set(RHO_FIRST_THIRD_PARAMETERS, value); }
    bool getRhoSecondThirdParameters(double& value) const {
        return get(RHO_SECOND_THIRD_PARAMETERS, value);
    }
    bool setRhoSecondThirdParameters(double value) {
        return set(RHO_SECOND_THIRD_PARAMETERS, value);
    }

    // Writes elements 1 to 4. The valid range is not an argument; while it is missing, `constant`
    // is refused and nothing is stored.
    bool setParameters(float constant, float first, float second, float third) {
        return setFrom(CONSTANT_PARAMETER, constant, first, second, third);
    }
    // Writes elements 5 to 8. If `second` is out of range, the new values of `constant` and
    // `first` stay, and `third` is not tried.
    bool setSigma(float constant, float first, float second, float third) {
        return setFrom(SIGMA_CONSTANT_PARAMETER, constant, first, second, third);
    }
    // The pairs follow the upper triangle of the correlation matrix row by row: 0-1, 0-2, 0-3,
    // 1-2, 1-3, 2-3. All six are plain doubles, so swapped arguments compile and land on the wrong
    // pair.
    bool setRho(double constantFirst, double constantSecond, double constantThird,
                double firstSecond, double firstThird, double secondThird) {
        return setFrom(RHO_CONSTANT_FIRST_PARAMETERS, constantFirst, constantSecond, constantThird,
                       firstSecond, firstThird, secondThird);
    }

private:
    // Opens the private `LAYOUT` to the base class template.
    friend KeyedPack;
    static const Layout LAYOUT;
    // Being nested, it can name the private enumerators wherever it is defined.
    struct Definition;

    // An enumerator put into the middle of a group would shift the later arguments of that group's
    // setter onto the wrong elements.
    enum ElementEnum : unsigned int {
        VALID_RANGE,
        CONSTANT_PARAMETER,
        FIRST_PARAMETER,
        SECOND_PARAMETER,
        THIRD_PARAMETER,
        SIGMA_CONSTANT_PARAMETER,
        SIGMA_FIRST_PARAMETER,
        SIGMA_SECOND_PARAMETER,
        SIGMA_THIRD_PARAMETER,
        RHO_CONSTANT_FIRST_PARAMETERS,
        RHO_CONSTANT_SECOND_PARAMETERS,
        RHO_CONSTANT_THIRD_PARAMETERS,
        RHO_FIRST_SECOND_PARAMETERS,
        RHO_FIRST_THIRD_PARAMETERS,
        RHO_SECOND_THIRD_PARAMETERS,
    };
};

}  // namespace quarnel::misb::photogrammetry
