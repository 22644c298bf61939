#pragma once

#include <cstdint>

#include "quarnel/nitf/NITF.h"

// Each prints a heading and, indented below it, the fields that are not blank, by the standard's
// names.

void listFileHeader(const quarnel::nitf::FileHeader& header);
void listImage(const quarnel::nitf::ImageSubheader& subheader, unsigned int index,
               std::uint64_t length);
/// The graphics, texts, data extensions and reserved extensions.
void listOtherSegments(const quarnel::nitf::NITF& file);
