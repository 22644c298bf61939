#pragma once

#include "quarnel/misb/vmti/MotionPack.h"

namespace quarnel::misb {

/// The velocity of a target in metres a second (MISB ST 0903).
class QUARNEL_API Velocity : public MotionPack {
public:
    Velocity();
    Velocity(double x, double y, double z, double sigmaX = NOT_SET, double sigmaY = NOT_SET,
             double sigmaZ = NOT_SET, double rhoXY = NOT_SET, double rhoXZ = NOT_SET,
             double rhoYZ = NOT_SET);

    static void getDefaultPackKey(unsigned char key[16]);
};

}  // namespace quarnel::misb
