#pragma once

#include <optional>
#include <string>
#include <utility>

#include "core/src/vision/ocr/TextPixels.h"
#include "quarnel/base/Point.h"
#include "quarnel/vision/ocr/Item.h"

namespace quarnel::vision::ocr {

/// Where the text of an item lies, and how it is put together.
struct ItemLayout {
    /// Where a text of varying length lies. Its length decides which subitem is read.
    struct Field {
        Region region;  ///< In the frame.
        int startTrim;  ///< The pixels that do not count towards the length.
        int endTrim;
    };

    std::string name;
    std::string format;
    Point<unsigned int> origin;
    float pitch = 0;  ///< Pixels from one character to the next.
    TextPixels text{};
    std::optional<Field> field;

    /// The left and the right edge of a field's text in the frame, without what the trims take off.
    std::pair<float, float> findText(const Image& frame) const;
};

}  // namespace quarnel::vision::ocr
