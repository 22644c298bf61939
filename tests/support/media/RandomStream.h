#pragma once

#include "tests/support/Files.h"

namespace quarnel::test {

struct RandomStreamRecipe {
    int chromaFormat = 1;
    bool fieldPictures = false;
    bool concealmentVectors = false;
};

/// Valid MPEG-2 video of seeded, meaningless macroblocks, for the syntax that no encoder at hand
/// writes: field pictures, 16 x 8 prediction, 4:4:4, concealment vectors and chroma matrices.
Bytes makeRandomStream(const RandomStreamRecipe& recipe);

}  // namespace quarnel::test
