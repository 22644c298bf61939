#pragma once

#include <string>

#include "core/src/nitf/fields/FieldStreams.h"
#include "quarnel/nitf/TaggedRecordExtension.h"

// An extension in a file: CETAG, CEL and CEDATA.
namespace quarnel::nitf {

std::string paddedTag(std::string tag);

/// An extension may come without data. One that cannot be read fails `in`.
void writeExtension(FieldWriter& out, const TaggedRecordExtension& extension);
TaggedRecordExtension readExtension(FieldReader& in);

}  // namespace quarnel::nitf
