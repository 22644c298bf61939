#pragma once

#include <memory>
#include <opencv2/core.hpp>
#include <vector>

#include "core/src/vision/objects/rigid/Similarity.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::objects {

/// Text, reticles and the like that are burned into a video: thin strokes that stay in their places
/// while the ground moves below them.
class BurnedInText {
public:
    BurnedInText() = default;
    /// Goes on from the last frame to the grey one that follows after that `motion` of the ground.
    BurnedInText(const BurnedInText& before, const Image& now, const Similarity& motion);

    /// An `RGBA32` copy of the `RGB24` frame that is transparent where text hides the scene; the
    /// frame itself if there is none. Strokes that lie wholly within one of the `objects` are its
    /// own details, which stand still, too, if the camera follows it.
    std::shared_ptr<const Image> cutFrom(const std::shared_ptr<const Image>& frame,
                                         const std::vector<Rectangle>& objects) const;

private:
    cv::Mat1b _levels;  ///< How bright each stroke has been since it appeared.
    cv::Mat1f _ways;    ///< How far the ground has moved below it since, in pixels.
};

}  // namespace quarnel::vision::objects
