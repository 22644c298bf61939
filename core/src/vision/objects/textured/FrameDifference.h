#pragma once

#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::objects {

/// Makes `difference` a grey image that is 255 where `region` changed between two `YUV420` frames
/// of one size, with small gaps closed. It lines up with the previous frame, to which the affine
/// `toPrevious` takes the current one.
bool subtractImages(Image& difference, const Image& current, const Image& previous,
                    const Rectangle& region, const Homography& toPrevious);

}  // namespace quarnel::vision::objects
