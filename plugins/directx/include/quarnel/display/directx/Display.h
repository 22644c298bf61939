#pragma once

#include <array>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Size.h"
#include "quarnel/display/DeviceManager.h"
#include "quarnel/display/Surface.h"
#include "quarnel/display/WindowHandle.h"
#include "quarnel/display/directx/MatrixUtilities.h"
#include "quarnel/image/Image.h"

namespace quarnel::display::directx {

class Image;
class Label;
class Primitive;
class Renderer;
class TexturedPolygon;
class Transformation;

/// Draws images, decoded surfaces, labels and primitives into a back buffer, which `render` shows.
/// What was drawn stays there until it is drawn over.
///
/// Primitives are placed in pixels from the centre of the back buffer, x to the right and y
/// upwards; what has a z outside of 0 to 1000 is not seen. Rectangles are in pixels from the top
/// left corner, with y downwards.
///
/// Any thread may use the display, and each call leaves the thread's own OpenGL context as it was.
/// One drawable must not be drawn by two threads at once.
class QUARNEL_API Display {
public:
    /// The families of surface formats.
    enum FormatEnum : unsigned int { RGB = 0, YV12 = 1, UYVY = 2, YUY2 = 3, NV12 = 4 };

    Display();
    explicit Display(const WindowHandle& window);
    Display(const Display&) = delete;
    Display& operator=(const Display&) = delete;
    ~Display();

    WindowHandle getWindowHandle() const;
    /// After a change, the display has to be initialised again.
    void setWindowHandle(const WindowHandle& window);

    bool isInitialized() const;
    /// False without a window, or when there is no OpenGL for it.
    bool initialize();

    // ---- Formats ----

    bool isRGBSupported() const { return isInitialized(); }
    /// Gives the bits of a pixel, and whether it has 15 bits of colour.
    bool isRGBSupported(unsigned int& bits, bool& is555) const;
    bool isYUVSupported() const;
    /// Whether the device has surfaces of a family. `RGB` is answered by `isRGBSupported`.
    bool isSupported(FormatEnum family) const;
    /// The name under which the device knows a family; "XXXX" for none.
    std::string getFourCC(FormatEnum family) const;
    /// That of the back buffer.
    quarnel::Image::ColorSpaceEnum getRGBColorSpace() const;

    /// False for what is not an RGB format.
    static bool getRGBInformation(unsigned int& bits, bool& is555, SurfaceFormatEnum format);
    static bool getFormat(FormatEnum& family, SurfaceFormatEnum format);

    // ---- Settings ----

    /// Whether calls leave the thread's floating-point settings alone, whatever the graphics driver
    /// does to them.
    bool isFPUPreserved() const;
    bool setPreserveFPU(bool preserve);

    /// That of the back buffer. It is stretched to the window.
    Size getSize() const;
    /// Gives the back buffer a size of its own or, with an empty size, that of the window. It is
    /// then black. Only for an initialised display.
    bool setSize(const Size& size);

    /// The width over the height that images are shown with; 0, the default, to use their own size.
    double getAspectRatio() const;
    /// Ignores a negative ratio.
    void setAspectRatio(double aspectRatio);
    /// Whether images fill the back buffer, as they do by default, or keep their proportions.
    bool getStretchingEnabled() const;
    void setStretchingEnabled(bool enabled);
    /// Where an image like the last one goes.
    Rectangle getDisplayRectangle() const;

    // ---- Drawing ----
    // False, with nothing drawn, while the display is not initialised.

    /// Save and restore the transformation of primitives.
    void pushMatrix();
    void popMatrix();
    bool apply(Transformation& transformation);
    bool setTexture(TexturedPolygon& polygon, quarnel::Image& image);

    bool draw(Primitive& primitive);
    bool draw(Label& label);
    /// These draw all that they can, skip null, and tell whether all was drawn.
    bool draw(const std::vector<Primitive*>& primitives);
    bool draw(const std::vector<Label*>& labels);

    /// The region `source` of the picture, or all of it if empty, fills `destination`, or the
    /// display rectangle if empty. It is scaled without smoothing.
    bool draw(Image& image, const Rectangle& destination = {}, const Rectangle& source = {});
    bool draw(Surface* surface, const Rectangle& destination = {}, const Rectangle& source = {});

    /// Shows the back buffer. When it cannot, the display tries to initialise itself again, and the
    /// frame has to be drawn anew.
    bool render();
    /// Makes the back buffer black.
    void clear();
    /// Top row first.
    bool captureBackBuffer(quarnel::Image& image, quarnel::Image::ColorSpaceEnum colorSpace);

    // ---- Decoders ----

    /// Shares this display's device with decoders. The manager lives as long as the display; null
    /// until this was first initialised.
    DeviceManager* getDeviceManager();
    /// A share in the device. False while the display is not initialised.
    bool queryInterface(std::shared_ptr<Device>& device);
    void release(std::shared_ptr<Device>& device) { device.reset(); }

    /// Copies the picture of a surface that its decoder will use again. `copy` is kept if its size
    /// and format fit, and otherwise made anew.
    bool updateSurface(std::shared_ptr<Surface>& copy, Surface* source);
    /// Copies a surface into `YUV420`, `YUV422`, or RGB of the same layout. False for 16-bit
    /// formats.
    static bool copySurface(quarnel::Image& image, Surface* surface);

private:
    class Use;
    // These need the lock.
    bool initializeRenderer();
    void testFormats(Device& device);
    Rectangle placeImage() const;
    using Renderers = const std::shared_ptr<Renderer>&;
    template <class Drawable>
    bool drawAll(const std::vector<Drawable*>& drawables, void (Drawable::*prepare)(Renderers));

    mutable std::mutex _mutex;
    WindowHandle _windowHandle;
    std::shared_ptr<Renderer> _renderer;  ///< Null unless initialised.
    std::unique_ptr<DeviceManager> _deviceManager;
    std::array<SurfaceFormatEnum, 5> _formats{};  ///< That the device has, for each family.
    std::list<MatrixUtilities::Matrix> _matrixStack;
    Size _requestedSize;
    Size _imageSize;
    double _aspectRatio = 0;
    bool _stretchingEnabled = true;
    bool _preserveFPU = false;
};

}  // namespace quarnel::display::directx
