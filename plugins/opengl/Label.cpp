/*
 * Paints a label's background, unless it is transparent, and then its text centred across it. The
 * font is looked up in the context at each use. Without a context or a font, nothing is painted.
 */
#include "quarnel/display/opengl/Label.h"

#include "plugins/gl/GL.h"
#include "quarnel/display/opengl/Context.h"

namespace quarnel::display::opengl {
namespace {

void setColor(const Color& color) {
    glColor3ub(color.getRed(), color.getGreen(), color.getBlue());
}

}  // namespace

// The context remembers its fonts. An index kept here would outlive them when it is opened anew.
int Label::getFontIndex() const {
    if (!_context) return -1;
    return _context->getFontIndex(getFontType(), static_cast<int>(getSize().getHeight()));
}

int Label::getTextPixelWidth() {
    return _context ? _context->getTextPixelWidth(getText(), getFontIndex()) : -1;
}

bool Label::draw(const Size& displaySize) {
    const int fontIndex = getFontIndex();
    if (fontIndex == -1) return false;
    const Rectangle box = getGeometry(displaySize, DISPLAY_BOTTOM_LEFT);
    // Moves the origin from the lower left corner to the centre: on a display of 640 by 480, a box
    // at 0, 0 starts at -320, -240.
    const int left = box.getX() - static_cast<int>(displaySize.getWidth() / 2);
    const int bottom = box.getY() - static_cast<int>(displaySize.getHeight() / 2);
    const auto width = static_cast<int>(box.getWidth());
    const auto height = static_cast<int>(box.getHeight());

    if (!isTransparent()) {
        setColor(getBackgroundColor());
        glRecti(left, bottom, left + width, bottom + height);
    }
    // Set before glRasterPos, which stores the current colour for the text.
    setColor(getTextColor());
    glRasterPos2i(left + width / 2, bottom + height / 5);
    // An empty bitmap only shifts the raster position, here left by half the text's width.
    glBitmap(0, 0, 0, 0, static_cast<float>(getTextPixelWidth()) * -0.5F, 0, nullptr);
    renderText(fontIndex);
    return true;
}

void Label::renderText(int fontIndex) const {
    const std::vector<unsigned int> lists = _context->getLists(getText(), fontIndex);
    glPushAttrib(GL_LIST_BIT);
    // The lists are absolute names, so the base has to be 0.
    glListBase(0);
    glCallLists(static_cast<int>(lists.size()), GL_UNSIGNED_INT, lists.data());
    glPopAttrib();
}

}  // namespace quarnel::display::opengl
