#pragma once

#include "quarnel/Export.h"
#include "quarnel/display/Label.h"

namespace quarnel::display::opengl {

class Context;

/// A label in bold text, as high as its rectangle. The text is UTF-8 or, where it is not that,
/// Latin-1.
class QUARNEL_API Label : public display::Label {
public:
    using display::Label::Label;

    Context* getContext() { return _context; }
    /// The context whose fonts to use; borrowed.
    void setContext(Context* context) { _context = context; }

    /// -1 without a context or a font.
    int getTextPixelWidth();
    /// False without a context or a font.
    bool draw(const Size& displaySize) override;

private:
    int getFontIndex() const;
    void renderText(int fontIndex) const;

    Context* _context = nullptr;
};

}  // namespace quarnel::display::opengl
