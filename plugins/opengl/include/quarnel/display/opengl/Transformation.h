#pragma once

#include "quarnel/Export.h"
#include "quarnel/display/Transformation.h"

namespace quarnel::display::opengl {

/// Changes where OpenGL puts what is drawn next. Positive angles turn anticlockwise.
class QUARNEL_API Transformation : public display::Transformation {
public:
    Transformation() : display::Transformation(/*rowMajor*/ false) {}

    bool apply() override;
};

}  // namespace quarnel::display::opengl
