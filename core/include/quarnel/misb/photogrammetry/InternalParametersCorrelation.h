#pragma once

#include "quarnel/misb/photogrammetry/CorrelationSet.h"

namespace quarnel::misb::photogrammetry {

/// Correlations between the internal parameters of a sensor, under tags 1 to 37 and 40 to 61.
class QUARNEL_API InternalParametersCorrelation : public CorrelationSet {
public:
    InternalParametersCorrelation();

    static void getKey(unsigned char key[16]);
    static bool checkKey(const unsigned char key[16]);

    bool copy(InternalParametersCorrelation& destination) const { return copyTo(destination); }
};

}  // namespace quarnel::misb::photogrammetry
