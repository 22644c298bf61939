#pragma once

#include "quarnel/codecs/cot/Fragment.h"

namespace quarnel::codecs::cot {

/// A child of a "shape" detail. This class holds any element as text; `Ellipse`, `Polyline` and
/// `DXF` give typed access.
class QUARNEL_API ShapeModel : public Fragment {};

}  // namespace quarnel::codecs::cot
