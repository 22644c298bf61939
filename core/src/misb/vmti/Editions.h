#pragma once

#include <optional>

#include "quarnel/misb/ItemValues.h"

// MISB ST 0903 codes real numbers linearly up to its edition 3, and as MISB ST 1201 does (IMAPB)
// from edition 4. All sets and packs here hold linear codes. A set that tells a later edition is
// translated, with all that it nests, where it enters and leaves.
namespace quarnel::misb::items {

/// Which items of a set are real numbers or hold some, and which one tells its edition.
struct Translation;

extern const Translation kVMTIDataTranslation;
extern const Translation kVTrackTranslation;

/// Nothing when the set holds linear codes already. A number that the sender marked as unknown or
/// out of range is left out; in a location, velocity or acceleration, so are the fields behind it.
std::optional<klv::LocalSet> toLinearCodes(const klv::LocalSet& received,
                                           const Translation& translation);

/// False when an item has become too long for the set.
bool toCodesOfItsEdition(klv::LocalSet& set, const Translation& translation);

}  // namespace quarnel::misb::items
