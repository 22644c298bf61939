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
    std::shared_ptr<Image> cutFrom(const std::shared_ptr<Image>& frame,
                                   const std::vector<Rectangle>& objects) const;

    /// Shows the details of an object again that was unknown when text was cut from the frame.
    static void restore(Image& frame, Rectangle object);

private:
    /// What a pixel may be a part of.
    struct Stroke {
        unsigned char level = 0;  ///< How bright it has been since it appeared.
        unsigned char age = 0;    ///< For how many frames, up to those that text takes.
        bool hasStayed = false;   ///< While the ground has gone on.
        bool isText = false;      ///< The ground that was below it has clearly left it.
        cv::Point2f way;          ///< Of that ground.
    };

    /// The strokes of which at least a part is text.
    cv::Mat1b findText() const;

    cv::Size _size;
    std::vector<Stroke> _strokes;
};

}  // namespace quarnel::vision::objects
