#pragma once

#include "quarnel/misb/ItemValues.h"

// MISB ST 0903 codes real numbers linearly up to its edition 3, and as MISB ST 1201 does (IMAPB)
// from edition 4. All sets and packs here hold linear codes. Only a set that tells its edition may
// travel in the others: it is translated, with all that it nests, where it enters and leaves.
namespace quarnel::misb::items {

/// Which items of a set are real numbers or hold some, and which tells its edition.
struct Translation;

extern const Translation kVMTIDataTranslation;
extern const Translation kVTrackTranslation;

/// Of a number that the sender marked as unknown or out of range nothing is left. In a location,
/// velocity or acceleration, nothing is left of the fields behind it either.
klv::LocalSet toLinearCodes(const klv::LocalSet& received, const Translation& translation);

/// Leaves a set without an edition as it is.
bool toCodesOfItsEdition(klv::LocalSet& set, const Translation& translation);

}  // namespace quarnel::misb::items
