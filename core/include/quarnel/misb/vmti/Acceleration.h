#pragma once

#include "quarnel/misb/vmti/MotionPack.h"

namespace quarnel::misb {

/// The acceleration of a target in metres a second squared (MISB ST 0903).
class QUARNEL_API Acceleration : public MotionPack {
public:
    static constexpr unsigned char PACK_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x05, 0x01, 0x01,
                                                   0x0E, 0x01, 0x03, 0x03, 0x16, 0x00, 0x00, 0x00};

    Acceleration();
    Acceleration(double x, double y, double z, double sigmaX = NOT_SET, double sigmaY = NOT_SET,
                 double sigmaZ = NOT_SET, double rhoXY = NOT_SET, double rhoXZ = NOT_SET,
                 double rhoYZ = NOT_SET);

    static void getDefaultPackKey(unsigned char key[16]);
};

}  // namespace quarnel::misb
