#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// The geometric, position, time, horizontal and vertical dilutions of precision of a GPS fix.
class QUARNEL_API GPSDOP : public KeyedPack<GPSDOP> {
public:
    /// 1 to 100.
    bool getGDOP(double& value) const { return get(GDOP, value); }
    bool setGDOP(double value) { return set(GDOP, value); }
    bool getPDOP(double& value) const { return get(PDOP, value); }
    bool setPDOP(double value) { return set(PDOP, value); }
    bool getTDOP(double& value) const { return get(TDOP, value); }
    bool setTDOP(double value) { return set(TDOP, value); }
    bool getHDOP(double& value) const { return get(HDOP, value); }
    bool setHDOP(double value) { return set(HDOP, value); }
    bool getVDOP(double& value) const { return get(VDOP, value); }
    bool setVDOP(double value) { return set(VDOP, value); }

private:
    friend KeyedPack;
    static const Layout LAYOUT;
    struct Definition;

    enum ElementEnum : unsigned int {
        GDOP,
        PDOP,
        TDOP,
        HDOP,
        VDOP,
    };
};

}  // namespace quarnel::misb::photogrammetry
