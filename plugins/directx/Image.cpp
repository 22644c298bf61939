/*
 * Draws the held image through a renderer, using a picture made at construction; without an image,
 * drawing answers false.
 */
#include "quarnel/display/directx/Image.h"

#include "plugins/directx/Renderer.h"

namespace quarnel::display::directx {

Image::Image() : _picture(std::make_shared<gl::Picture>()) {}

bool Image::draw(Renderer& renderer, const Rectangle& destination, const Rectangle& source) {
    return _image && renderer.draw(*_image, *_picture, destination, source);
}

}  // namespace quarnel::display::directx
