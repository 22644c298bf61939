/*
 * Wraps five values of a keyed pack in typed getters and setters, which hand an element key and
 * the value to the `KeyedPack` base and return its bool result unchanged.
 */
#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// The difference in scale between the axes of the image, and their skew.
class QUARNEL_API AffineCorrection : public KeyedPack<AffineCorrection> {
public:
    bool getDifferentialScaleCorrection(float& value) const {
        return get(DIFFERENTIAL_SCALE_CORRECTION, value);
    }
    bool setDifferentialScaleCorrection(float value) {
        return set(DIFFERENTIAL_SCALE_CORRECTION, value);
    }
    bool getSkewnessCorrection(float& value) const { return get(SKEWNESS_CORRECTION, value); }
    bool setSkewnessCorrection(float value) { return set(SKEWNESS_CORRECTION, value); }

    bool getSigmaDifferentialScaleCorrection(float& value) const {
        return get(SIGMA_DIFFERENTIAL_SCALE_CORRECTION, value);
    }
    bool setSigmaDifferentialScaleCorrection(float value) {
        return set(SIGMA_DIFFERENTIAL_SCALE_CORRECTION, value);
    }
    bool getSigmaSkewnessCorrection(float& value) const {
        return get(SIGMA_SKEWNESS_CORRECTION, value);
    }
    bool setSigmaSkewnessCorrection(float value) { return set(SIGMA_SKEWNESS_CORRECTION, value); }

    /// -1 to 1.
    bool getRhoDifferentialScaleSkewnessCorrections(double& value) const {
        // The one element held in a double here; the other four use float.
        return get(RHO_DIFFERENTIAL_SCALE_SKEWNESS_CORRECTIONS, value);
    }
    bool setRhoDifferentialScaleSkewnessCorrections(double value) {
        return set(RHO_DIFFERENTIAL_SCALE_SKEWNESS_CORRECTIONS, value);
    }

    bool setCorrections(float differentialScale, float skewness) {
        // Names only the first key, 0, so the skewness relies on its own key, 1, coming next.
        return setFrom(DIFFERENTIAL_SCALE_CORRECTION, differentialScale, skewness);
    }
    bool setSigma(float differentialScale, float skewness) {
        // Starts at key 2, with the skewness sigma at 3. The correlation, key 4, has its own
        // setter.
        return setFrom(SIGMA_DIFFERENTIAL_SCALE_CORRECTION, differentialScale, skewness);
    }

private:
    // Lets the base, instantiated with this class, reach the private members below.
    friend KeyedPack;
    static const Layout LAYOUT;
    struct Definition;

    // Keys count up from 0. Keep each skewness right after its scale, or the two-value setters
    // would address the wrong element.
    enum ElementEnum : unsigned int {
        DIFFERENTIAL_SCALE_CORRECTION,
        SKEWNESS_CORRECTION,
        SIGMA_DIFFERENTIAL_SCALE_CORRECTION,
        SIGMA_SKEWNESS_CORRECTION,
        RHO_DIFFERENTIAL_SCALE_SKEWNESS_CORRECTIONS,
    };
};

}  // namespace quarnel::misb::photogrammetry
