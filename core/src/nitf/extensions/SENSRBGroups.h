#pragma once

#include <vector>

#include "core/src/nitf/fields/FieldStreams.h"
#include "quarnel/nitf/SENSRB.h"

// The repeated groups of SENSRB, each with its count. A reader says whether every field is valid,
// and fails `in` on a count that cannot be followed.
namespace quarnel::nitf {

void writePointSets(FieldWriter& out, const std::vector<SENSRBPointSet>& sets);
bool readPointSets(FieldReader& in, std::vector<SENSRBPointSet>& sets);

void writeParameters(FieldWriter& out, const std::vector<SENSRBAdditionalParameter>& parameters);
bool readParameters(FieldReader& in, std::vector<SENSRBAdditionalParameter>& parameters);

}  // namespace quarnel::nitf
