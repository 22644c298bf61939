/*
 * Holds three elements that have to be set in the order range, sigma, pedigree, because a pack can
 * lack elements only at its end.
 */
#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// The distance from the sensor to the ground, and how it was found.
class QUARNEL_API SlantRange : public KeyedPack<SlantRange> {
public:
    bool getSlantRange(float& value) const { return get(SLANT_RANGE, value); }
    bool setSlantRange(float value) { return set(SLANT_RANGE, value); }

    /// 0 to 650.
    bool getSlantRangeSigma(double& value) const { return get(SLANT_RANGE_SIGMA, value); }
    bool setSlantRangeSigma(double value) { return set(SLANT_RANGE_SIGMA, value); }

    bool getSlantRangePedigree(unsigned char& value) const {
        return get(SLANT_RANGE_PEDIGREE, value);
    }
    // A pedigree cannot go without a sigma: with the range alone set this is false, as element 1
    // is still missing.
    bool setSlantRangePedigree(unsigned char value) { return set(SLANT_RANGE_PEDIGREE, value); }

private:
    friend KeyedPack;
    static const Layout LAYOUT;
    struct Definition;

    enum ElementEnum : unsigned int {
        SLANT_RANGE,
        SLANT_RANGE_SIGMA,
        SLANT_RANGE_PEDIGREE,
    };
};

}  // namespace quarnel::misb::photogrammetry
