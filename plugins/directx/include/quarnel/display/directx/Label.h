#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/display/Label.h"

namespace quarnel::display::directx {

class Renderer;

/// A label in smooth text, as high as its rectangle. The text is UTF-8 or, where it is not that,
/// Latin-1. The label lies in the display rectangle, in pixels of the back buffer.
class QUARNEL_API Label : public display::Label {
public:
    using display::Label::Label;

    /// What to draw with. The display calls this.
    void setDirect3DInterfaces(const std::shared_ptr<Renderer>& renderer) { _renderer = renderer; }
    /// Use the display's `draw`. False without a font.
    bool draw(const Size& displaySize) override;

private:
    struct Text;
    bool drawText(Renderer& renderer, int center, int top);

    std::weak_ptr<Renderer> _renderer;
    std::shared_ptr<Text> _text;  ///< As it was last drawn.
};

}  // namespace quarnel::display::directx
