/*
 * Decodes H.264 into display surfaces or images, on the device that a device manager holds.
 * `initialize()` takes the manager, or makes one with a processor device for a window, and ties
 * the decoder to its current device. The overloads of `decode()` that give surfaces run
 * `validateDevice()`, which follows a change of device; those that give images build on them and
 * hand the surface back after copying.
 */
#include "quarnel/thirdparty/mainconcept/h264/DXVAVideoDecoder.h"

#include <algorithm>

#include "libs/checks/Guarded.h"
#include "plugins/support/Bytes.h"
#include "plugins/surfaces/ProcessorDevice.h"
#include "plugins/surfaces/SurfaceImage.h"

namespace quarnel::thirdparty::mainconcept::h264 {

using codecs::h264::SEIMessage;
using SharedSurface = std::shared_ptr<display::Surface>;

DXVAVideoDecoder::DXVAVideoDecoder() = default;

DXVAVideoDecoder::~DXVAVideoDecoder() = default;

bool DXVAVideoDecoder::checkCapabilities(const display::Device* device) {
    if (!device) return false;
    const auto formats = device->getDecoderFormats(display::Device::H264);
    return std::ranges::count(formats, display::SurfaceFormatEnum::YV12) > 0;
}

// The only device without a display is the processor, which is near every window.
bool DXVAVideoDecoder::initialize(const display::WindowHandle& window) {
    // Ends in false, as no manager means no device.
    if (!window) return initialize(nullptr);
    return checks::guarded([&] {
        auto manager = std::make_unique<display::DeviceManager>();
        manager->resetDevice(std::make_shared<plugins::ProcessorDevice>());
        const bool initialized = initialize(manager.get());
        // Kept even after a failure, because `_manager` points to it. An earlier one of ours may
        // go only now that `initialize()` has let go of it.
        _ownManager = std::move(manager);
        return initialized;
    });
}

bool DXVAVideoDecoder::initialize(display::DeviceManager* manager) {
    reset();
    setD3DDeviceManager(nullptr);
    _manager = manager;
    return initialize();
}

bool DXVAVideoDecoder::initialize() {
    _device = _manager ? _manager->getDevice() : nullptr;
    if (!checkCapabilities(_device.get())) return false;
    // The manager is handed over only once its device is known to decode into YV12.
    setD3DDeviceManager(_manager);
    return VideoDecoder::initialize();
}

bool DXVAVideoDecoder::validateDevice() {
    // Starts anew when the manager has another device than the one in use. A decoder that was not
    // initialized stays so.
    return isInitialized() && _manager &&
           ((_device && _device == _manager->getDevice()) || initialize(_manager));
}

bool DXVAVideoDecoder::decode(SharedSurface& surface) {
    if (!validateDevice()) return false;
    if (getDirection() == codecs::DirectionEnum::REVERSE) return reverseDecode(nullptr, &surface);
    return forwardDecode(nullptr, nullptr, &surface) == DECODED_IMAGE;
}

DXVAVideoDecoder::DecodedTypeEnum DXVAVideoDecoder::decode(SharedSurface& surface,
                                                           SEIMessage& message) {
    if (getDirection() == codecs::DirectionEnum::REVERSE) {
        // Nothing is written to `message` in this direction.
        return decode(surface) ? DECODED_IMAGE : DECODED_NONE;
    }
    return validateDevice() ? forwardDecode(nullptr, &message, &surface) : DECODED_NONE;
}

bool DXVAVideoDecoder::decode(Image& image) {
    SharedSurface surface;
    return decode(surface) && moveInto(image, surface);
}

DXVAVideoDecoder::DecodedTypeEnum DXVAVideoDecoder::decode(Image& image, SEIMessage& message) {
    SharedSurface surface;
    const DecodedTypeEnum decoded = decode(surface, message);
    return moveInto(image, surface) ? decoded : DECODED_NONE;
}

/// There is no surface for a skipped picture, and none beside a mere message.
bool DXVAVideoDecoder::moveInto(Image& image, const SharedSurface& surface) {
    // True with `image` untouched, so that the kind of result still reaches the caller.
    if (!surface) return true;
    const bool copied = plugins::copySurface(image, surface.get());
    // Given back whether or not the copy succeeded, and only after it has read the surface.
    release(surface);
    return copied;
}

void DXVAVideoDecoder::release(const SharedSurface& surface) {
    releaseD3DSurface(surface);
}

bool DXVAVideoDecoder::scanInReverse(bool scan) {
    return scan && VideoDecoder::scanInReverse(scan);
}

}  // namespace quarnel::thirdparty::mainconcept::h264
