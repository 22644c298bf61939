#pragma once

#include <list>
#include <memory>

#include "plugins/gl/Objects.h"
#include "quarnel/base/Color.h"
#include "quarnel/base/Point.h"
#include "quarnel/image/Image.h"

namespace quarnel::plugins::gl {

/// Where the origin of shapes lies in a viewport, in pixels from one side: at the corner of a
/// pixel, and a little inwards. Points and lines at whole coordinates then have one pixel to fill,
/// not two to choose from (OpenGL Programming Guide, "Exact Two-Dimensional Rasterization").
inline double getOrigin(unsigned int viewportLength) {
    constexpr double kInwards = 0.375;
    return viewportLength / 2 + kInwards;
}

/// Joins vertices in the way that OpenGL calls, for instance, `GL_TRIANGLES`. Polygons may have
/// corners that point inwards.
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
