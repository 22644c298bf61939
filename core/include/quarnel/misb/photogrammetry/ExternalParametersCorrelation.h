#pragma once

#include "quarnel/misb/photogrammetry/CorrelationSet.h"

namespace quarnel::misb::photogrammetry {

/// Correlations between the external parameters of a sensor, under tags 1 to 252.
class QUARNEL_API ExternalParametersCorrelation : public CorrelationSet {
public:
    ExternalParametersCorrelation();

    static void getKey(unsigned char key[16]);
    static bool checkKey(const unsigned char key[16]);

    bool copy(ExternalParametersCorrelation& destination) const { return copyTo(destination); }
};

}  // namespace quarnel::misb::photogrammetry
