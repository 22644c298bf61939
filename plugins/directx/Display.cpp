/*
 * Shows pictures, labels and shapes in a window, and supplies video decoders with a device and
 * surfaces. The mutex is not recursive: public methods take it, while placeImage and
 * initializeRenderer expect it to be held. Drawing goes through Use, which also makes the
 * renderer's context current, and needs a successful initialize first. What is drawn gathers in
 * the renderer until render presents it. Drawing a picture also records its size, which then
 * decides where later labels and shapes are laid out. A null renderer means uninitialised, which
 * is also the state after a failed resize or restart.
 */
#include "quarnel/display/directx/Display.h"

#include <algorithm>
#include <cfenv>
#include <cstring>
#include <optional>

#include "plugins/directx/Renderer.h"
#include "plugins/gl/Letterbox.h"
#include "plugins/surfaces/ProcessorDevice.h"
#include "plugins/surfaces/SurfaceImage.h"
#include "quarnel/display/directx/Image.h"
#include "quarnel/display/directx/Label.h"
#include "quarnel/display/directx/Primitive.h"
#include "quarnel/display/directx/TexturedPolygon.h"
#include "quarnel/display/directx/Transformation.h"

namespace quarnel::display::directx {
namespace {

struct Format {
    SurfaceFormatEnum format;
    Display::FormatEnum family;
    // Bits that one pixel takes in memory. Zero outside the RGB family, where getRows does not use
    // it.
    unsigned int rgbBits = 0;
    // Tells the formats with five bits for each colour from R5G6B5, which has 16 bits per pixel
    // too.
    bool is555 = false;
};

/// In each family, the first that a device has is used.
constexpr Format kFormats[] = {
    {SurfaceFormatEnum::R8G8B8, Display::RGB, 24},
    {SurfaceFormatEnum::A8R8G8B8, Display::RGB, 32},
    {SurfaceFormatEnum::X8R8G8B8, Display::RGB, 32},
    {SurfaceFormatEnum::R5G6B5, Display::RGB, 16},
    {SurfaceFormatEnum::X1R5G5B5, Display::RGB, 16, true},
    {SurfaceFormatEnum::A1R5G5B5, Display::RGB, 16, true},
    {SurfaceFormatEnum::YV12, Display::YV12},
    {SurfaceFormatEnum::NV12, Display::NV12},
    {SurfaceFormatEnum::UYVY, Display::UYVY},
    {SurfaceFormatEnum::UYNV, Display::UYVY},
    {SurfaceFormatEnum::Y422, Display::UYVY},
    {SurfaceFormatEnum::YUY2, Display::YUY2},
    {SurfaceFormatEnum::YUNV, Display::YUY2},
    {SurfaceFormatEnum::V422, Display::YUY2},
};

/// Null for an unknown format.
const Format* findFormat(SurfaceFormatEnum format) {
    const auto* found = std::ranges::find(kFormats, format, &Format::format);
    return found == std::end(kFormats) ? nullptr : found;
}

/// Rows of a surface that follow one another at one distance.
struct Rows {
    unsigned int count;
    unsigned int bytes;
    unsigned int pitchDivisor = 1;
};

// Splits a surface into blocks of rows, with halved sizes rounded up. At 5 by 3, YV12 gives 3 rows
// of 5 bytes, then 4 rows of 3 at half the pitch, which are both chroma planes as one block. NV12
// gives 3 rows of 5 and 2 of 6, 24-bit RGB 3 rows of 15, and the packed formats 3 rows of 12.
std::vector<Rows> getRows(const Format& format, const Size& size) {
    const unsigned int height = size.getHeight();
    const unsigned int halfWidth = (size.getWidth() + 1) / 2;
    const unsigned int halfHeight = (height + 1) / 2;
    switch (format.family) {
        case Display::YV12: return {{height, size.getWidth()}, {2 * halfHeight, halfWidth, 2}};
        case Display::NV12: return {{height, size.getWidth()}, {halfHeight, 2 * halfWidth}};
        case Display::RGB: return {{height, size.getWidth() * format.rgbBits / 8}};
        default: return {{height, 4 * halfWidth}};
    }
}

/// Both surfaces have the same format and size.
bool copyRows(Surface& destination, Surface& source) {
    const Format* format = findFormat(source.getFormat());
    const SurfaceLock from(source);
    const SurfaceLock to(destination);
    if (!format || !from.data() || !to.data()) return false;
    const unsigned char* input = from.data();
    unsigned char* output = to.data();
    for (const Rows& rows : getRows(*format, source.getSize())) {
        for (unsigned int row = 0; row < rows.count; ++row) {
            std::memcpy(output, input, rows.bytes);
            // The two pitches may differ, so each side steps by its own. After a block, the
            // pointers stand at the next one, which relies on planes that follow one another
            // without a gap.
            input += from.pitch() / rows.pitchDivisor;
            output += to.pitch() / rows.pitchDivisor;
        }
    }
    return true;
}

}  // namespace

/// Holds the display and its OpenGL context for one call.
class Display::Use {
public:
    // The lock comes first, since the members initialised after it read the display's state. The
    // floating-point environment is saved before the context becomes current, so that changes made
    // by the driver are covered too.
    explicit Use(Display& display)
        : _lock(display._mutex), _renderer(display._renderer), _keepsFPU(display._preserveFPU) {
        if (_keepsFPU) std::fegetenv(&_fpu);
        if (_renderer) _current.emplace(_renderer->getContext());
    }
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;
    ~Use() {
        // The context is released before the environment is restored, so that releasing it cannot
        // leave a changed environment behind.
        _current.reset();
        if (_keepsFPU) std::fesetenv(&_fpu);
    }

    /// False unless the display is initialised.
    explicit operator bool() const { return _current && *_current; }
    const std::shared_ptr<Renderer>& renderer() const { return _renderer; }

private:
    std::lock_guard<std::mutex> _lock;
    // A share of its own keeps the renderer alive until the call ends, even where setSize or
    // render drops the display's.
    std::shared_ptr<Renderer> _renderer;
    std::optional<gl::CurrentContext> _current;
    bool _keepsFPU;
    std::fenv_t _fpu{};
};

Display::Display() = default;

Display::Display(const WindowHandle& window) : _windowHandle(window) {}

Display::~Display() = default;

WindowHandle Display::getWindowHandle() const {
    const std::lock_guard lock(_mutex);
    return _windowHandle;
}

void Display::setWindowHandle(const WindowHandle& window) {
    const std::lock_guard lock(_mutex);
    // A renderer belongs to its window, so a new window needs another initialize. Setting the same
    // window again changes nothing.
    if (!(window == _windowHandle)) _renderer.reset();
    _windowHandle = window;
}

bool Display::isInitialized() const {
    const std::lock_guard lock(_mutex);
    return _renderer != nullptr;
}

bool Display::initialize() {
    const std::lock_guard lock(_mutex);
    // The device and the tested formats are made once and outlive later calls, which only replace
    // the renderer.
    if (!_deviceManager) {
        const auto device = std::make_shared<plugins::ProcessorDevice>();
        testFormats(*device);
        _deviceManager = std::make_unique<DeviceManager>();
        _deviceManager->resetDevice(device);
    }
    return initializeRenderer();
}

bool Display::initializeRenderer() {
    // Dropped first, so that a failure in any later step leaves the display uninitialised rather
    // than with the old renderer.
    _renderer.reset();
    std::shared_ptr<Renderer> renderer = _windowHandle ? Renderer::create(_windowHandle) : nullptr;
    if (!renderer) return false;
    const gl::CurrentContext current(renderer->getContext());
    // The last size that was accepted is asked for again, so a restart keeps it. An empty size
    // stands for that of the window.
    if (current && renderer->setSize(_requestedSize)) _renderer = std::move(renderer);
    return _renderer != nullptr;
}

// ---- Formats ----

void Display::testFormats(Device& device) {
    constexpr unsigned int kWidth = 720;
    constexpr unsigned int kHeight = 480;
    for (const Format& format : kFormats) {
        SurfaceFormatEnum& chosen = _formats[format.family];
        // The table's order decides: if UYVY fails and UYNV works, Y422 is not tried. RGB formats
        // are not tested at all.
        if (format.family == RGB || chosen != SurfaceFormatEnum::UNKNOWN) continue;
        // The surface serves only as a test and is freed at once.
        if (device.createSurface(Size(kWidth, kHeight), format.format)) chosen = format.format;
    }
}

bool Display::isRGBSupported(unsigned int& bits, bool& is555) const {
    return isRGBSupported() && getRGBInformation(bits, is555, SurfaceFormatEnum::X8R8G8B8);
}

bool Display::isYUVSupported() const {
    // No lock is taken here, because isSupported takes it for each family.
    return isSupported(YV12) || isSupported(UYVY) || isSupported(YUY2) || isSupported(NV12);
}

bool Display::isSupported(FormatEnum family) const {
    const std::lock_guard lock(_mutex);
    return _renderer && _formats[family] != SurfaceFormatEnum::UNKNOWN;
}

std::string Display::getFourCC(FormatEnum family) const {
    if (!isSupported(family)) return "XXXX";
    std::string name;
    // The lowest byte is the first letter: 0x3231564E gives 4E, 56, 31, 32, which reads NV12. The
    // loop ends once only zero bits are left.
    for (auto code = static_cast<std::uint32_t>(_formats[family]); code != 0; code >>= 8) {
        name += static_cast<char>(code & 0xFF);
    }
    return name;
}

quarnel::Image::ColorSpaceEnum Display::getRGBColorSpace() const {
    return isRGBSupported() ? quarnel::Image::BGR32 : quarnel::Image::BGR24;
}

bool Display::getRGBInformation(unsigned int& bits, bool& is555, SurfaceFormatEnum format) {
    const Format* found = findFormat(format);
    // On failure both outputs keep their values.
    if (!found || found->family != RGB) return false;
    bits = found->rgbBits;
    is555 = found->is555;
    return true;
}

bool Display::getFormat(FormatEnum& family, SurfaceFormatEnum format) {
    const Format* found = findFormat(format);
    if (found) family = found->family;
    return found != nullptr;
}

// ---- Settings ----

bool Display::isFPUPreserved() const {
    const std::lock_guard lock(_mutex);
    return _preserveFPU;
}

bool Display::setPreserveFPU(bool preserve) {
    const std::lock_guard lock(_mutex);
    _preserveFPU = preserve;
    return true;
}

Size Display::getSize() const {
    const std::lock_guard lock(_mutex);
    return _renderer ? _renderer->getSize() : Size();
}

bool Display::setSize(const Size& size) {
    const Use use(*this);
    if (!use) return false;
    if (use.renderer()->setSize(size)) {
        // Remembered only after success, so that a later restart does not repeat a size that was
        // refused.
        _requestedSize = size;
    } else {
        // A failed resize may already have changed the renderer's size and storage, so it is given
        // up and initialize is needed again.
        _renderer.reset();
    }
    return _renderer != nullptr;
}

double Display::getAspectRatio() const {
    const std::lock_guard lock(_mutex);
    return _aspectRatio;
}

void Display::setAspectRatio(double aspectRatio) {
    const std::lock_guard lock(_mutex);
    // A negative ratio is ignored, and so is NaN, for which the comparison is false.
    if (aspectRatio >= 0) _aspectRatio = aspectRatio;
}

bool Display::getStretchingEnabled() const {
    const std::lock_guard lock(_mutex);
    return _stretchingEnabled;
}

void Display::setStretchingEnabled(bool enabled) {
    const std::lock_guard lock(_mutex);
    _stretchingEnabled = enabled;
}

Rectangle Display::getDisplayRectangle() const {
    const std::lock_guard lock(_mutex);
    return placeImage();
}

// The caller holds the mutex. While stretching, the picture's size is withheld, so its shape has
// no influence. Otherwise the picture drawn last counts.
Rectangle Display::placeImage() const {
    return gl::letterbox(_renderer ? _renderer->getSize() : Size(),
                         _stretchingEnabled ? Size() : _imageSize, _aspectRatio);
}

// ---- Drawing ----

void Display::pushMatrix() {
    const std::lock_guard lock(_mutex);
    // The stack belongs to the display, so saved matrices survive a new renderer, although that
    // one starts with the identity.
    if (_renderer) _matrixStack.push_front(_renderer->getWorldTransform());
}

void Display::popMatrix() {
    const std::lock_guard lock(_mutex);
    // One pop too many leaves the present transform as it is.
    if (!_renderer || _matrixStack.empty()) return;
    _renderer->setWorldTransform(_matrixStack.front());
    _matrixStack.pop_front();
}

bool Display::apply(Transformation& transformation) {
    const std::lock_guard lock(_mutex);
    // A null renderer is handed over as well, so before initialize the answer is up to the
    // transformation.
    transformation.setDirect3DDevice(_renderer);
    return transformation.apply();
}

bool Display::setTexture(TexturedPolygon& polygon, quarnel::Image& image) {
    const Use use(*this);
    if (!use) return false;
    polygon.setDirect3DDevice(use.renderer());
    return polygon.setTexture(image);
}

// Draws a list under one lock and one current context. An empty list succeeds even before
// initialize. The mutex stays held during each draw, so a drawable must not call back into a
// method that locks the display.
template <class Drawable>
bool Display::drawAll(const std::vector<Drawable*>& drawables,
                      void (Drawable::*prepare)(Renderers)) {
    if (drawables.empty()) return true;
    const Use use(*this);
    bool allDrawn = static_cast<bool>(use);
    for (Drawable* drawable : drawables) {
        // Null entries are skipped and do not spoil the result.
        if (!use || !drawable) continue;
        (drawable->*prepare)(use.renderer());
        // A failure is noted but does not keep the rest from being drawn. The size handed over is
        // that of the picture's area, not of the whole target.
        allDrawn &= drawable->draw(placeImage().getSize());
    }
    return allDrawn;
}

bool Display::draw(Primitive& primitive) {
    return drawAll({&primitive}, &Primitive::setDirect3DDevice);
}

bool Display::draw(Label& label) {
    return drawAll({&label}, &Label::setDirect3DInterfaces);
}

bool Display::draw(const std::vector<Primitive*>& primitives) {
    return drawAll(primitives, &Primitive::setDirect3DDevice);
}

bool Display::draw(const std::vector<Label*>& labels) {
    return drawAll(labels, &Label::setDirect3DInterfaces);
}

bool Display::draw(Image& image, const Rectangle& destination, const Rectangle& source) {
    const Use use(*this);
    if (!use || !image.getImage()) return false;
    // Set before placeImage is called, which would otherwise fit the previous picture's shape.
    _imageSize = image.getImage()->getSize();
    return image.draw(*use.renderer(), isEmpty(destination) ? placeImage() : destination, source);
}

bool Display::draw(Surface* surface, const Rectangle& destination, const Rectangle& source) {
    const Use use(*this);
    if (!use || !surface) return false;
    quarnel::Image picture;
    std::optional<SurfaceLock> samples;  // Planes are drawn from where they are.
    if (surface->getFormat() == SurfaceFormatEnum::YV12) samples.emplace(*surface);
    // The wrapped planes are readable only while the surface is locked, so the lock has to last
    // until drawSurface returns. Other formats are copied and need no lock here.
    const bool isReadable = samples ? plugins::wrapYV12(*samples, surface->getSize(), picture)
                                    : plugins::copySurface(picture, surface);
    if (!isReadable) return false;
    _imageSize = surface->getSize();
    return use.renderer()->drawSurface(picture, isEmpty(destination) ? placeImage() : destination,
                                       source);
}

bool Display::render() {
    const Use use(*this);
    if (!use) return false;
    if (use.renderer()->present()) return true;
    // The new renderer starts out blank, so the frame is lost and the answer is false even if the
    // restart works. The caller has to draw again; isInitialized tells whether that is possible.
    initializeRenderer();
    return false;
}

void Display::clear() {
    const Use use(*this);
    // Covers the whole target, including the borders around a picture.
    if (use) use.renderer()->fill({0, 0, use.renderer()->getSize()}, {});
}

bool Display::captureBackBuffer(quarnel::Image& image, quarnel::Image::ColorSpaceEnum colorSpace) {
    // The pixels are read into an image of its own, so the slower conversion runs after the inner
    // block has released the display and its context.
    quarnel::Image captured;
    {
        const Use use(*this);
        if (!use || !use.renderer()->read(captured)) return false;
    }
    return captured.convert(image, colorSpace);
}

// ---- Decoders ----

DeviceManager* Display::getDeviceManager() {
    // The manager stays owned by the display; null before the first initialize.
    const std::lock_guard lock(_mutex);
    return _deviceManager.get();
}

bool Display::queryInterface(std::shared_ptr<Device>& device) {
    const std::lock_guard lock(_mutex);
    // A renderer exists only after initialize has made the manager, so this check covers both.
    if (!_renderer) return false;
    device = _deviceManager->getDevice();
    return device != nullptr;
}

bool Display::updateSurface(std::shared_ptr<Surface>& copy, Surface* source) {
    const std::lock_guard lock(_mutex);
    if (!_renderer || !source) return false;
    // A copy that matches is reused, which spares an allocation for each frame of a video.
    const bool fits =
        copy && copy->getFormat() == source->getFormat() && copy->getSize() == source->getSize();
    if (!fits) {
        const std::lock_guard use(*_deviceManager);
        const std::shared_ptr<Device> device = _deviceManager->getDevice();
        // Without a device, or if creation fails, the old copy is given up and the caller is left
        // with null.
        copy = device ? device->createSurface(source->getSize(), source->getFormat()) : nullptr;
    }
    return copy && copyRows(*copy, *source);
}

bool Display::copySurface(quarnel::Image& image, Surface* surface) {
    return plugins::copySurface(image, surface);
}

}  // namespace quarnel::display::directx
