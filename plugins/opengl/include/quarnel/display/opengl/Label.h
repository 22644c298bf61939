#pragma once

#include "quarnel/Export.h"
#include "quarnel/display/Label.h"

namespace quarnel::display::opengl {

class Context;

/// A label in bold Latin-1 text, as high as its rectangle.
class QUARNEL_API Label : public display::Label {
public:
    using display::Label::Label;

    Context* getContext() { return _context; }
    /// The context whose fonts to use; borrowed.
    void setContext(Context* context);

    /// -1 without a context or a font.
    int getTextPixelWidth();
    /// False without a context or a font.
    bool draw(const Size& displaySize) override;

private:
    bool resolveFont();
    void renderText() const;

    Context* _context = nullptr;
    bool _fontResolved = false;
    int _fontIndex = -1;
};

}  // namespace quarnel::display::opengl
