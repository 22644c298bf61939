#pragma once

#include "quarnel/misb/photogrammetry/TruncationPack.h"

namespace quarnel::misb::photogrammetry {

/// Gives a class of packs the key and the elements of its `LAYOUT`.
template <class Pack, class Base = TruncationPack>
class QUARNEL_API KeyedPack : public Base {
public:
    KeyedPack() : Base(Pack::LAYOUT) {}

    static void getKey(unsigned char key[16]) { Base::copyKeyOf(Pack::LAYOUT, key); }
    static bool checkKey(const unsigned char key[16]) { return Base::isKeyOf(Pack::LAYOUT, key); }
};

}  // namespace quarnel::misb::photogrammetry
