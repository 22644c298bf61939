#pragma once

#include "quarnel/Export.h"

namespace quarnel {

class Image;

/// Receives the frames of a live source, which puts each into the listener's image and then calls
/// `imageUpdated`.
class QUARNEL_API ImageListener {
public:
    /// `image` is borrowed and must outlive the listener's time on a source. With a null image
    /// every frame is dropped.
    explicit ImageListener(Image* image) : _image(image) {}
    ImageListener(const ImageListener&) = default;
    ImageListener& operator=(const ImageListener&) = default;
    virtual ~ImageListener() = default;

    /// Runs on the source's thread. The image may wrap the source's own buffer, so read or copy it
    /// before returning.
    virtual void imageUpdated() = 0;

    Image* getImage() const { return _image; }

private:
    Image* _image;
};

}  // namespace quarnel
