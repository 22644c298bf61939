#pragma once

#include <array>

#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::stabilization {

/// A picture 1.3 times as large as the frames, which remembers what lay around the latest one.
class FillCanvas {
public:
    /// Prepares for frames like `frame`.
    bool shapeFor(const Image& frame);
    void forget() { _holdsFrame = false; }

    /// Moves the view's old contents by `viewMotion`, draws `frame` over them through `toView`, and
    /// copies the view to `output`, which has the frame's shape.
    bool draw(Image& output, const Image& frame, const Homography& toView,
              const Homography& viewMotion);

private:
    std::array<Image, 2> _canvases;
    unsigned int _latest = 0;
    bool _holdsFrame = false;
};

}  // namespace quarnel::vision::stabilization
