/*
 * Draws an image as one textured rectangle in the viewport that the host has set. `draw()` checks
 * the region, has `makeReadable()` convert pixels that OpenGL cannot unpack, saves the host's
 * state in a `DrawingState`, uploads, and hands over to `drawRectangle()`. The texture and the
 * converted copy stay in the `Picture` for the next call. `getPixelFormat()` and `getPixelStore()`
 * need no context, and `fillTexture()` uses them too.
 */
#include "plugins/gl/Picture.h"

#include <iterator>

#include "plugins/gl/GL.h"

namespace quarnel::plugins::gl {
namespace {

// Indexed by the value of the colour space, so the rows must keep the order of
// `Image::ColorSpaceEnum`.
constexpr PixelFormat kFormats[] = {
    {GL_RGB, GL_RGB},    // RGB24
    {GL_RGBA, GL_RGBA},  // RGB32
    {GL_RGBA, GL_RGBA},  // RGBA32
    {GL_BGR, GL_RGB},    // BGR24
    {GL_BGRA, GL_RGBA},  // BGR32
    {GL_BGRA, GL_RGBA},  // BGRA32
    {GL_LUMINANCE, GL_LUMINANCE},
};

/// Keeps the host's OpenGL state, and lets vertices be given in units of the whole viewport.
class DrawingState {
public:
    DrawingState() {
        // Pushed before the loop, because `GL_TRANSFORM_BIT` holds the matrix mode that the loop
        // changes. The matrices are in no attribute group and need their own stacks.
        glPushAttrib(GL_ENABLE_BIT | GL_TEXTURE_BIT | GL_TRANSFORM_BIT | GL_POLYGON_BIT);
        glPushClientAttrib(GL_CLIENT_PIXEL_STORE_BIT);
        for (const GLenum mode : {GL_PROJECTION, GL_MODELVIEW, GL_TEXTURE}) {
            glMatrixMode(mode);
            glPushMatrix();
            glLoadIdentity();
        }
        glDisable(GL_CULL_FACE);
        glDisable(GL_LIGHTING);
        glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
        glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
        glEnable(GL_TEXTURE_2D);
    }
    ~DrawingState() {
        for (const GLenum mode : {GL_PROJECTION, GL_MODELVIEW, GL_TEXTURE}) {
            glMatrixMode(mode);
            glPopMatrix();
        }
        // The matrices go back before this, as `glPopAttrib()` has to restore the matrix mode
        // last.
        glPopClientAttrib();
        glPopAttrib();
    }
};

bool isEmpty(const Rectangle& region) {
    return region.getWidth() == 0 || region.getHeight() == 0;
}

/// One direction of a rectangle, as shares of the whole.
struct Span {
    Span(double start, unsigned int length, unsigned int whole)
        : first(start / whole), last((start + length) / whole) {}
    double first;
    double last;
};

/// The texels that `length` pixels show, as shares of the texture. At half size, for one, the
/// middle of each pixel lies between two texels. Rounding would choose now one and now the other,
/// so all look a little further on.
Span getTexels(int start, unsigned int count, unsigned int whole, unsigned int length) {
    // With 8 texels on 4 pixels, the middle of the first pixel falls on 1.0, the border of texels
    // 0 and 1. The step adds 8 / 4 / 64 = 0.03125, so texel 1 is chosen.
    constexpr double kStep = 1.0 / 64;  // of a pixel
    return {start + kStep * count / length, count, whole};
}

void drawRectangle(const Rectangle& source, const Size& image, const Rectangle& destination,
                   Picture::FirstRowEnum firstRow) {
    GLint viewport[4];
    glGetIntegerv(GL_VIEWPORT, viewport);
    // Each of these lengths is a divisor below. `draw()` still reports success then.
    if (viewport[2] == 0 || viewport[3] == 0 || isEmpty(destination)) return;
    const Span u =
        getTexels(source.getX(), source.getWidth(), image.getWidth(), destination.getWidth());
    const Span v =
        getTexels(source.getY(), source.getHeight(), image.getHeight(), destination.getHeight());
    const Span x(destination.getX(), destination.getWidth(), viewport[2]);
    const Span y(destination.getY(), destination.getHeight(), viewport[3]);
    const bool low = firstRow == Picture::AT_LOW_Y;
    // Swapping the two edges turns the image over. It also reverses the order of the corners, so
    // culling must be off.
    const double firstY = low ? y.first : y.last;
    const double lastY = low ? y.last : y.first;

    const auto corner = [](double s, double t, double column, double row) {
        glTexCoord2d(s, t);
        // From shares of 0 to 1 to the range of -1 to 1 that identity matrices leave: column 50 of
        // 200 is 0.25 and lands at -0.5.
        glVertex2d(2 * column - 1, 2 * row - 1);
    };
    glBegin(GL_QUADS);
    corner(u.first, v.first, x.first, firstY);
    corner(u.last, v.first, x.last, firstY);
    corner(u.last, v.last, x.last, lastY);
    corner(u.first, v.last, x.first, lastY);
    glEnd();
}

}  // namespace

bool getPixelFormat(PixelFormat& format, Image::ColorSpaceEnum colorSpace) {
    if (colorSpace >= std::size(kFormats)) return false;
    format = kFormats[colorSpace];
    return true;
}

bool getPixelStore(int& rowLength, int& alignment, unsigned int stride,
                   unsigned int bytesPerPixel) {
    if (bytesPerPixel == 0) return false;
    const unsigned int pixels = stride / bytesPerPixel;
    // The smallest unit that fits wins. A stride of 32 with 3 bytes a pixel holds 10 pixels, or 30
    // bytes; units 1 and 2 leave 30, and 4 gives 32. A stride of 35 fits none: its 33 bytes become
    // 33, 34, 36 or 40.
    for (unsigned int unit = 1; unit <= 8; unit *= 2) {
        if ((pixels * bytesPerPixel + unit - 1) / unit * unit != stride) continue;
        rowLength = static_cast<int>(pixels);
        alignment = static_cast<int>(unit);
        return true;
    }
    return false;
}

const Image* makeReadable(const Image& image, Image& copy) {
    int rowLength = 0;
    int alignment = 0;
    if (image.isRGB() &&
        getPixelStore(rowLength, alignment, image.getStride(), image.getBytesPerPixel())) {
        return &image;
    }
    return image.convert(copy, image.hasAlpha() ? Image::BGRA32 : Image::BGR32) ? &copy : nullptr;
}

// Leaves the texture bound and the unpacking settings changed, so the caller must hold a
// `DrawingState`.
bool Picture::upload(const Image& image) {
    PixelFormat format{};
    int rowLength = 0;
    int alignment = 0;
    if (!getPixelFormat(format, image.getColorSpace()) ||
        !getPixelStore(rowLength, alignment, image.getStride(), image.getBytesPerPixel())) {
        return false;
    }
    if (!_texture || !_texture->bind()) _texture = std::make_unique<Texture>();
    if (!_texture->allocate(image.getSize(), format.internalFormat, format.format)) return false;
    glPixelStorei(GL_UNPACK_ROW_LENGTH, rowLength);
    glPixelStorei(GL_UNPACK_ALIGNMENT, alignment);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, static_cast<int>(image.getWidth()),
                    static_cast<int>(image.getHeight()), format.format, GL_UNSIGNED_BYTE,
                    image.getBaseAddress());
    return true;
}

bool Picture::draw(const Image& image, const Rectangle& source, const Rectangle& destination,
                   FirstRowEnum firstRow) {
    if (!Objects::getCurrent() || !image.getBaseAddress() || isEmpty(source) ||
        !Rectangle(0, 0, image.getSize()).contains(source)) {
        return false;
    }
    const Image* const pixels = makeReadable(image, _copy);
    // Must live until the rectangle is drawn. Its destructor restores the host's state when the
    // upload fails, too.
    const DrawingState state;
    if (!pixels || !upload(*pixels)) return false;
    // Images with alpha are blended as the host has set it; others are drawn opaque whatever it
    // chose.
    if (!image.hasAlpha()) glDisable(GL_BLEND);
    drawRectangle(source, image.getSize(), destination, firstRow);
    return true;
}

}  // namespace quarnel::plugins::gl
