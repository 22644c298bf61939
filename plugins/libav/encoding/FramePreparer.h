#pragma once

#include "plugins/libav/Libav.h"
#include "quarnel/image/Image.h"

namespace quarnel::plugins {

/// Brings images of any colour space and origin into the 4:2:0 frames that the encoders take.
class FramePreparer {
public:
    /// What becomes of an image that is larger than the video.
    enum class Fit {
        Crop,      ///< Its top left corner is kept.
        Decimate,  ///< Every n-th column and row is kept, with the largest n that fills the video.
    };

    FramePreparer(const Size& size, Fit fit) : _size(size), _fit(fit) {}

    /// Valid until the next call. Null for an image that is too small or cannot be converted.
    AVFrame* prepare(const Image& image);

private:
    /// The size of the video, rounded up to whole chroma samples.
    Size evenSize() const;
    bool wrapWritableFrame(Image& view);
    void sample(const Image& source, Image& destination) const;

    Size _size;
    Fit _fit;
    Frame _frame;
    Image _staging;
};

}  // namespace quarnel::plugins
