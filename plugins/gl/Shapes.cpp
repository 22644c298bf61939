/*
 * Draws lists of vertices in immediate mode, in one colour or with a texture, and copies images
 * into such textures. Vertices pass through the matrices that the caller has set. `fillTexture()`
 * reports the texture's size because the image may cover only part of it: 100 pixels in 128 texels
 * reach to coordinate 0.78125.
 */
#include "plugins/gl/Shapes.h"

#include <bit>

#include "plugins/gl/GL.h"
#include "plugins/gl/Picture.h"
#include "plugins/gl/Triangles.h"

namespace quarnel::plugins::gl {

void drawShape(unsigned int mode, const std::list<Point<double>>& vertices, const Color& color) {
    // Calls itself once at most, since the triangles come with another mode.
    if (mode == GL_POLYGON && !isConvex(vertices)) {
        drawShape(GL_TRIANGLES, cutIntoTriangles(vertices), color);
        return;
    }
    glBegin(mode);
    glColor3ub(color.getRed(), color.getGreen(), color.getBlue());
    for (const Point<double>& vertex : vertices) {
        glVertex3d(vertex.getX(), vertex.getY(), vertex.getZ());
    }
    glEnd();
}

bool drawShape(unsigned int mode, const std::list<Point<double>>& vertices, const Color& color,
               unsigned char alpha, const Texture* texture,
               const std::list<Point<double>>& textureCoordinates) {
    if (!texture || vertices.size() != textureCoordinates.size() || !texture->bind()) return false;
    // The bits cover the two enables and the blend function. The bound texture and the current
    // colour are not saved and stay changed.
    glPushAttrib(GL_ENABLE_BIT | GL_COLOR_BUFFER_BIT);
    glEnable(GL_TEXTURE_2D);
    glEnable(GL_BLEND);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    glBegin(mode);
    glColor4ub(color.getRed(), color.getGreen(), color.getBlue(), alpha);
    auto coordinate = textureCoordinates.begin();
    for (const Point<double>& vertex : vertices) {
        glTexCoord2d(coordinate->getX(), coordinate->getY());
        glVertex3d(vertex.getX(), vertex.getY(), vertex.getZ());
        ++coordinate;
    }
    glEnd();
    glPopAttrib();
    return true;
}

bool fillTexture(std::shared_ptr<Texture>& texture, Size& textureSize, const Image& image) {
    PixelFormat pixels{};
    int rowLength = 0;
    int alignment = 0;
    const unsigned int width = image.getWidth();
    const unsigned int height = image.getHeight();
    if (width == 0 || height == 0 || !Objects::getCurrent() ||
        !getPixelFormat(pixels, image.getColorSpace()) ||
        !getPixelStore(rowLength, alignment, image.getStride(), image.getBytesPerPixel())) {
        return false;
    }
    // Nobody else's picture may change.
    std::shared_ptr<Texture> target = texture.use_count() == 1 ? texture : nullptr;
    // A texture that has another owner, or that the current context lacks, gives way to a new one.
    if (!target || !target->bind()) target = std::make_shared<Texture>();
    // Sides of 100 and 30 become 128 and 32; 64 stays 64.
    const Size size(std::bit_ceil(width), std::bit_ceil(height));
    // Only components that carry colour or alpha.
    const auto components = static_cast<int>(image.getNumberOfComponents());
    if (!target->allocate(size, components, pixels.format)) return false;
    // Only now, past the last failure, may the caller's texture and size change.
    texture = target;
    textureSize = size;
    glPushClientAttrib(GL_CLIENT_PIXEL_STORE_BIT);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, rowLength);
    glPixelStorei(GL_UNPACK_ALIGNMENT, alignment);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, static_cast<int>(width), static_cast<int>(height),
                    pixels.format, GL_UNSIGNED_BYTE, image.getBaseAddress());
    glPopClientAttrib();
    return true;
}

}  // namespace quarnel::plugins::gl
