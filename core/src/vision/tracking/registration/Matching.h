#pragma once

#include <list>
#include <vector>

#include "quarnel/image/Feature.h"

namespace quarnel::vision {

/// Two borrowed features that show the same thing.
struct Match {
    const Feature* reference;
    const Feature* current;
    double distance;  ///< Of the descriptors, over the reference feature's strength.
};

struct MatchingSettings {
    unsigned int count = 25;
    unsigned int searchRadius = 100;  ///< 0 for no limit.
    unsigned int minimumDistance = 20;
};

/// The best unambiguous matches whose reference features lie well apart, best first.
std::vector<Match> matchFeatures(const std::list<Feature>& reference,
                                 const std::list<Feature>& current,
                                 const Point<double>& displacement,
                                 const MatchingSettings& settings);

}  // namespace quarnel::vision
