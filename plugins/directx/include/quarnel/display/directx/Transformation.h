#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/display/Transformation.h"

namespace quarnel::display::directx {

class Renderer;

/// Changes where a display puts the primitives that it draws next. Positive angles turn clockwise,
/// and only about the x, y and z axes. A matrix is one that transforms row vectors.
class QUARNEL_API Transformation : public display::Transformation {
public:
    Transformation() : display::Transformation(/*rowMajor*/ true) {}

    /// What to transform. The display calls this.
    void setDirect3DDevice(const std::shared_ptr<Renderer>& renderer) { _renderer = renderer; }
    /// Use the display's `apply`.
    bool apply() override;

private:
    std::weak_ptr<Renderer> _renderer;
};

}  // namespace quarnel::display::directx
