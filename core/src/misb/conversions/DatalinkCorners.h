#pragma once

#include "core/src/misb/conversions/Handover.h"
#include "quarnel/misb/UASDatalinkMetadata.h"

// The image corners of the UAS Datalink set: near the frame centre they travel as offsets from it,
// and elsewhere in full.
namespace quarnel::misb {

/// Any part may be missing.
Position cornerOf(const UASDatalinkMetadata& set, UASDatalinkMetadata::CornerPointEnum corner);
void clearCorner(UASDatalinkMetadata& set, UASDatalinkMetadata::CornerPointEnum corner);
/// `center` is the frame centre that the set holds, as far as it is known.
void replaceCorner(UASDatalinkMetadata& set, UASDatalinkMetadata::CornerPointEnum corner,
                   const Position& point, const Position& center);

}  // namespace quarnel::misb
