#include "quarnel/display/opengl/Label.h"

#include "plugins/gl/GL.h"
#include "quarnel/display/opengl/Context.h"

namespace quarnel::display::opengl {
namespace {

void setColor(const Color& color) {
    glColor3ub(color.getRed(), color.getGreen(), color.getBlue());
}

}  // namespace

void Label::setContext(Context* context) {
    _context = context;
    _fontResolved = false;
}

bool Label::resolveFont() {
    if (!_context) return false;
    if (!_fontResolved) {
        _fontIndex = _context->getFontIndex(getFontType(), static_cast<int>(getSize().getHeight()));
        _fontResolved = _fontIndex != -1;
    }
    return _fontResolved;
}

int Label::getTextPixelWidth() {
    return resolveFont() ? _context->getTextPixelWidth(getText(), _fontIndex) : -1;
}

bool Label::draw(const Size& displaySize) {
    if (!resolveFont()) return false;
    const Rectangle box = getGeometry(displaySize, DISPLAY_BOTTOM_LEFT);
    const int left = box.getX() - static_cast<int>(displaySize.getWidth() / 2);
    const int bottom = box.getY() - static_cast<int>(displaySize.getHeight() / 2);
    const auto width = static_cast<int>(box.getWidth());
    const auto height = static_cast<int>(box.getHeight());

    if (!isTransparent()) {
        setColor(getBackgroundColor());
        glRecti(left, bottom, left + width, bottom + height);
    }
    setColor(getTextColor());
    glRasterPos2i(left + width / 2, bottom + height / 5);
    glBitmap(0, 0, 0, 0, static_cast<float>(getTextPixelWidth()) * -0.5F, 0, nullptr);
    renderText();
    return true;
}

void Label::renderText() const {
    const std::string text = getText();
    glPushAttrib(GL_LIST_BIT);
    glListBase(static_cast<GLuint>(_fontIndex));
    glCallLists(static_cast<int>(text.size()), GL_UNSIGNED_BYTE, text.data());
    glPopAttrib();
}

}  // namespace quarnel::display::opengl
