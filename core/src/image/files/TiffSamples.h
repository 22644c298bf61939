#pragma once

#include "core/src/image/files/Endpoints.h"

/// Pictures that FreeImage gets wrong or refuses, read sample by sample: it stretches the contrast
/// of deep grey, takes grey and alpha for something else, mistakes the colours of CIE L*a*b*, and
/// makes nothing of tiles with a single colour each.
namespace quarnel::imagefiles {

bool needsSampleReader(ByteSpan tiff);
/// Gives `BGRA32` where the file has alpha, else `BGR24`, or `greySpace` for grey.
bool readSamples(Image& image, ByteSpan tiff, Image::ColorSpaceEnum greySpace = Image::BGR24);

}  // namespace quarnel::imagefiles
