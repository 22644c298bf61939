#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Size.h"
#include "quarnel/image/Image.h"

namespace quarnel::plugins::gl {
class Picture;
}

namespace quarnel::display::opengl {

/// Shows an image of the SDK, which is read anew at each drawing.
class QUARNEL_API Image {
public:
    Image();

    quarnel::Image* getImage() { return _image; }
    /// The image is borrowed.
    void setImage(quarnel::Image* image) { _image = image; }

    /// Fills the centred area of `displaySize`, without smoothing. Clears the viewport when there
    /// is no picture. False for YUV images.
    bool draw(const Size& displaySize);

private:
    quarnel::Image* _image = nullptr;
    std::shared_ptr<plugins::gl::Picture> _picture;
};

}  // namespace quarnel::display::opengl
