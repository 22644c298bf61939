/*
 * Splits the array index of a pack into row and column, leaving both arguments alone if getMember
 * fails.
 */
#include "quarnel/misb/vmti/TargetPack.h"

#include "core/src/misb/vmti/Members.h"

namespace quarnel::misb {

using namespace items;

bool TargetPack::getWAMIFPAIndex(unsigned char& row, unsigned char& column) const {
    ArrayIndex index;
    if (!getMember(_tags.arrayIndex, _arrayIndex, index)) return false;
    row = index[0];
    column = index[1];
    return true;
}

}  // namespace quarnel::misb
