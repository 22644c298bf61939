#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Size.h"
#include "quarnel/image/Image.h"

namespace quarnel::display::opengl {

class Context;
class Image;
class Label;
class Primitive;
class PrimitiveDisplayList;

/// Draws images, labels and primitives with OpenGL.
///
/// A frame is `startDrawing`, any number of `draw`, and `endDrawing`. Primitives are placed in
/// pixels from the centre of the viewport, x to the right and y upwards. The display takes no lock:
/// use it on the thread where its context is current.
class QUARNEL_API Display {
public:
    Display() = default;
    /// The context is borrowed.
    Display(Context* context, const Size& size) : _context(context), _size(size) {}

    Context* getContext() const { return _context; }
    /// The display then has to be initialised again.
    void setContext(Context* context);

    bool isInitialized() const { return _initialized; }
    /// False without a context that can be made current.
    bool initialize();

    /// The size of the viewport. It does not follow the window's.
    Size getSize() const { return _size; }
    void setSize(const Size& size);

    /// The width over the height that images are shown with; 0, the default, to use their own size.
    double getAspectRatio() const { return _aspectRatio; }
    /// Ignores a negative ratio.
    void setAspectRatio(double aspectRatio);
    /// Whether images fill the viewport, as they do by default, or keep their proportions.
    bool getStretchingEnabled() const { return _stretchingEnabled; }
    void setStretchingEnabled(bool enabled) { _stretchingEnabled = enabled; }
    /// Where in the viewport an image like the last one goes.
    Rectangle getDisplayRectangle() const;

    /// Makes the context current and clears the viewport to black. False once the window is gone.
    bool startDrawing();
    void endDrawing();

    /// Save and restore the transformation of what is drawn.
    void pushMatrix();
    void popMatrix();

    bool draw(Primitive& primitive);
    bool draw(PrimitiveDisplayList& list);
    /// False for YUV images, and for larger ones than OpenGL takes.
    bool draw(Image& image);
    bool draw(Label& label);

    /// Reads what has been drawn since `startDrawing`, bottom row first. False for YUV colour
    /// spaces.
    bool captureBackBuffer(quarnel::Image& image, quarnel::Image::ColorSpaceEnum colorSpace);

    /// A row of an image as OpenGL measures it: its pixels, padding included, and the power of two
    /// that its bytes are rounded up to. False when the stride cannot be put that way.
    static bool getPixelStoreParameters(int& rowLength, int& alignment,
                                        const quarnel::Image& image);
    /// The pixel format that OpenGL calls, for instance, `GL_BGRA`. False for YUV colour spaces.
    static bool getColorFormat(unsigned int& format, quarnel::Image::ColorSpaceEnum colorSpace);

private:
    Size getDisplaySize() const { return getDisplayRectangle().getSize(); }
    void setupViewportAndProjection();
    template <class Drawable>
    bool drawIfInitialized(Drawable& drawable);

    Context* _context = nullptr;
    Size _size;
    Size _imageSize;
    bool _initialized = false;
    unsigned int _contextOpening = 0;  ///< The one for which this was initialised.
    double _aspectRatio = 0;
    bool _stretchingEnabled = true;
};

}  // namespace quarnel::display::opengl
