#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::plugins::gl {
class Picture;
}

namespace quarnel::display::directx {

class Renderer;

/// Shows an image of the SDK, which is read anew at each drawing.
class QUARNEL_API Image {
public:
    Image();

    quarnel::Image* getImage() { return _image; }
    /// The image is borrowed.
    void setImage(quarnel::Image* image) { _image = image; }

    /// Use the display's `draw`. An empty `source` means the whole image.
    bool draw(Renderer& renderer, const Rectangle& destination, const Rectangle& source = {});

private:
    quarnel::Image* _image = nullptr;
    std::shared_ptr<plugins::gl::Picture> _picture;
};

}  // namespace quarnel::display::directx
