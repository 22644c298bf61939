/*
 * Draws a label as an optional background box with one centred line of text on top. The line is
 * rendered by the processor into an image with alpha, which is kept and drawn again until text,
 * font, height or colour change. Drawing needs a living renderer and a current context.
 */
#include "quarnel/display/directx/Label.h"

#include <algorithm>

#include "plugins/directx/Renderer.h"
#include "plugins/gl/GL.h"

namespace quarnel::display::directx {
namespace {

/// Writes a line whose alpha is what the glyphs cover. `margin` is left free on both sides, as
/// glyphs may reach out of their place.
bool write(quarnel::Image& image, gl::Font& font, const std::string& text, const Color& color,
           int margin) {
    // The width is counted from the same characters that are drawn below, so the pen ends where
    // the right margin begins.
    const std::wstring characters = gl::getCharacters(text);
    const int width = font.getTextWidth(characters) + 2 * margin;
    const int height = font.getLineHeight();
    if (!image.setParameters(Size(width, height), quarnel::Image::BGRA32,
                             quarnel::Image::TOP_LEFT)) {
        return false;
    }
    image.clear();
    int pen = margin;
    for (const wchar_t character : characters) {
        const gl::Font::Glyph& glyph = font.getGlyph(character);
        const int left = pen + glyph.left;
        const int top = font.getAscent() - glyph.top;
        // Both loops clip the glyph to the image. With top at -2 and a glyph of 10 rows, y starts
        // at 2, so the two rows above the image are left out.
        for (int y = std::max(0, -top); y < std::min(glyph.height, height - top); ++y) {
            for (int x = std::max(0, -left); x < std::min(glyph.width, width - left); ++x) {
                unsigned char r, g, b, covered;
                image.getRGBA(left + x, top + y, r, g, b, covered);
                // Neighbouring glyphs may overlap, so the stronger coverage wins and the later one
                // cannot erase the earlier.
                image.setRGBA(left + x, top + y, color.getRed(), color.getGreen(), color.getBlue(),
                              std::max(covered, glyph.coverage[y * glyph.width + x]));
            }
        }
        pen += glyph.advance;
    }
    return true;
}

}  // namespace

// A rendered line together with what it was rendered from, so that a comparison of the contents
// tells whether it is still good.
struct Label::Text {
    struct Content {
        std::string text;
        std::string fontType;
        int height;
        Color color;
        bool operator==(const Content&) const = default;
    };

    Content content;
    quarnel::Image image;
    gl::Picture picture;
};

bool Label::drawText(Renderer& renderer, int center, int top) {
    const Text::Content content{getText(), getFontType(), static_cast<int>(getSize().getHeight()),
                                getTextColor()};
    if (!_text || !(_text->content == content)) {
        gl::Font* const font = renderer.getFont(content.fontType, content.height);
        // Copies of this label may still show what it showed.
        if (_text.use_count() != 1) _text = std::make_shared<Text>();
        // The text height doubles as the margin. It is the same on both sides, so the middle of
        // the image stays the middle of the text.
        if (!font || !write(_text->image, *font, content.text, content.color, content.height)) {
            // A half-written image must not pass for a finished one at the next call.
            _text.reset();
            return false;
        }
        _text->content = content;
    }
    const Size size = _text->image.getSize();
    const Rectangle destination(center - static_cast<int>(size.getWidth() / 2), top, size);
    // On for the text alone, so that other drawing stays opaque.
    glEnable(GL_BLEND);
    const bool drawn = renderer.draw(_text->image, _text->picture, destination, {});
    glDisable(GL_BLEND);
    return drawn;
}

bool Label::draw(const Size& displaySize) {
    const std::shared_ptr<Renderer> renderer = _renderer.lock();
    if (!renderer || !gl::Objects::getCurrent()) return false;
    const Size target = renderer->getSize();
    // Centres the display area in the target: 720 and 640 give 40. A larger part gives 0, as the
    // unsigned difference would wrap.
    const auto margin = [](unsigned int whole, unsigned int part) {
        return whole > part ? static_cast<int>((whole - part) / 2) : 0;
    };
    const Rectangle box = getGeometry(displaySize, DISPLAY_TOP_LEFT);
    const auto height = static_cast<int>(box.getHeight());
    const int left = box.getX() + margin(target.getWidth(), displaySize.getWidth());
    // The box lies above its own y. With y 100, height 28 and no margin, it begins at 72 and the
    // text at 68.
    const int top = box.getY() + margin(target.getHeight(), displaySize.getHeight()) - height;

    if (!isTransparent()) renderer->fill({left, top, box.getSize()}, getBackgroundColor());
    // A line begins above its letters, so it begins above the box.
    return getText().empty() ||
           drawText(*renderer, left + static_cast<int>(box.getWidth() / 2), top - height / 7);
}

}  // namespace quarnel::display::directx
