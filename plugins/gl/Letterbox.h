#pragma once

#include "quarnel/base/Rectangle.h"

namespace quarnel::plugins::gl {

/// The largest centred rectangle with a picture's proportions in a display of the given size; all
/// of it for an empty picture. `aspectRatio` is the picture's width over its height, or 0 to take
/// it from `picture`.
Rectangle letterbox(const Size& display, const Size& picture, double aspectRatio);

}  // namespace quarnel::plugins::gl
