#pragma once

#include <list>
#include <memory>

#include "plugins/gl/Objects.h"
#include "quarnel/base/Color.h"
#include "quarnel/base/Point.h"
#include "quarnel/image/Image.h"

namespace quarnel::plugins::gl {

/// Joins vertices in the way that OpenGL calls, for instance, `GL_TRIANGLES`.
void drawShape(unsigned int mode, const std::list<Point<double>>& vertices, const Color& color);

/// The same with a texture, whose colours and opacity are multiplied by those given. False, with
/// nothing drawn, when the texture cannot be used here or there is not one coordinate for each
/// vertex.
bool drawShape(unsigned int mode, const std::list<Point<double>>& vertices, const Color& color,
               unsigned char alpha, const Texture* texture,
               const std::list<Point<double>>& textureCoordinates);

/// Copies an image that is not YUV into the first corner of a texture whose sides are powers of
/// two. The texture is kept if it has the right size and nobody else uses it. False, with the
/// texture unchanged, if OpenGL cannot take the image.
bool fillTexture(std::shared_ptr<Texture>& texture, Size& textureSize, const Image& image);

}  // namespace quarnel::plugins::gl
