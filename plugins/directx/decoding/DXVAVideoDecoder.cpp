/*
 * Has a device decode the MPEG-2 pictures whose headers the base class reads. For each picture,
 * `pictureStart` empties the slice collector, `handleSlice` fills it, and `pictureEnd` submits the
 * result, making the decoder and its surfaces when they are missing or no longer fit. The `decode`
 * calls run the base class and turn the frame index it gives into a surface. `targets` is indexed
 * like the base class's frame buffers, and its `isDecoded` flags tell `surfaceToShow` which
 * surfaces hold a complete frame.
 */
#include "quarnel/codecs/mpeg2/video/DXVAVideoDecoder.h"

#include <algorithm>
#include <optional>

#include "plugins/directx/decoding/SliceCollector.h"
#include "plugins/surfaces/SurfaceImage.h"
#include "quarnel/display/directx/Display.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using display::Device;
using display::SurfaceFormatEnum;
using SharedSurface = std::shared_ptr<display::Surface>;

/// The base class has as many frame buffers, and numbers them alike.
constexpr std::size_t kSurfaceCount = 3;
/// Above this, slices have a slice_vertical_position_extension.
constexpr unsigned int kMostLinesOfShortSlices = 2800;

std::optional<SurfaceFormatEnum> chooseFormat(const Device* device) {
    constexpr SurfaceFormatEnum kUsable[] = {SurfaceFormatEnum::NV12, SurfaceFormatEnum::YV12,
                                             SurfaceFormatEnum::YUY2, SurfaceFormatEnum::UYVY};
    if (!device) return std::nullopt;
    const auto formats = device->getDecoderFormats(Device::MPEG2);
    // The device's order decides, not that of `kUsable`: a device that lists YUY2 before NV12 gets
    // YUY2.
    const auto found = std::ranges::find_first_of(formats, kUsable);
    return found == formats.end() ? std::nullopt : std::optional(*found);
}

/// The size of the images that the base class gives: what is meant to be seen, in whole chroma
/// samples.
Size visibleSize(const Sequence& sequence) {
    const auto visible = [](unsigned int display, unsigned int picture) {
        // A display size of 0 counts as not given. A display height of 1080 in a picture of 1088
        // gives 1080, and an odd 719 becomes 720.
        const unsigned int seen = display == 0 ? picture : std::min(display, picture);
        return seen + seen % 2;
    };
    return Size(visible(sequence.getDisplayWidth(), sequence.getPictureWidth()),
                visible(sequence.getDisplayHeight(), sequence.getPictureHeight()));
}

bool copyOrClear(Image& image, const SharedSurface& surface) {
    if (surface) return plugins::copySurface(image, surface.get());
    // An image that refuses the empty size gives up its reference instead. Either way this counts
    // as success, since a frame that is not shown is no error.
    if (!image.setSize(Size())) image.releaseReference();
    return true;
}

}  // namespace

struct DXVAVideoDecoder::Implementation {
    struct Target {
        SharedSurface surface;
        bool isDecoded = false;  ///< All of the frame that belongs there.
    };

    // Compares with the manager's present device, so that one which has been replaced counts as
    // lost. `device` only ever comes from `manager`, which therefore needs no test of its own.
    bool hasDevice() const { return device && device == manager->getDevice(); }
    bool openDevice();
    bool createDecoder(const Sequence& sequence);
    void dropDecoder();
    bool hasReferencesFor(const Picture& picture, bool firstField);

    std::optional<display::directx::Display> ownDisplay;
    display::DeviceManager* manager = nullptr;
    std::shared_ptr<Device> device;

    std::unique_ptr<display::MPEG2SurfaceDecoder> decoder;
    std::vector<Target> targets;
    unsigned int references = 0;  ///< That the decoder has, at most the two that it needs.

    plugins::SliceCollector slices;
    bool isTallPicture = false;
};

bool DXVAVideoDecoder::Implementation::openDevice() {
    dropDecoder();
    device = manager ? manager->getDevice() : nullptr;
    // A device without a usable format is dropped here, which is why `createDecoder` can
    // dereference the chosen format without a test.
    if (!chooseFormat(device.get())) device.reset();
    return device != nullptr;
}

bool DXVAVideoDecoder::Implementation::createDecoder(const Sequence& sequence) {
    if (!sequence.isMPEG2() || sequence.getChromaFormat() != Sequence::CHROMA_420) return false;

    const std::lock_guard lock(*manager);
    const SurfaceFormatEnum format = *chooseFormat(device.get());
    std::vector<display::Surface*> surfaces;
    targets.clear();
    while (surfaces.size() < kSurfaceCount) {
        targets.push_back({device->createSurface(visibleSize(sequence), format), {}});
        surfaces.push_back(targets.back().surface.get());
    }
    // One missing surface is enough to go without a decoder. The decoder gets plain pointers,
    // while `targets` holds the shares that keep the surfaces alive.
    if (std::ranges::count(surfaces, nullptr) == 0) decoder = device->createMPEG2Decoder(surfaces);
    return decoder != nullptr;
}

void DXVAVideoDecoder::Implementation::dropDecoder() {
    decoder.reset();
    targets.clear();
    // Makes decoding wait for the next intra picture, as the old references went with the
    // surfaces.
    references = 0;
}

/// The first reference has to be an intra picture. The B pictures before the second are shown
/// before the first.
bool DXVAVideoDecoder::Implementation::hasReferencesFor(const Picture& picture, bool firstField) {
    if (picture.getCodingType() == Picture::CODING_B) return references == 2;
    const bool isUsable = references > 0 || picture.getCodingType() == Picture::CODING_I;
    if (isUsable && firstField) references = std::min(references + 1, 2u);
    return isUsable;
}

DXVAVideoDecoder::DXVAVideoDecoder() : _self(std::make_unique<Implementation>()) {
    setHWAccelerationEnabled(true);
}

DXVAVideoDecoder::~DXVAVideoDecoder() = default;

bool DXVAVideoDecoder::checkCapabilities(const Device* device) {
    return chooseFormat(device).has_value();
}

bool DXVAVideoDecoder::initialize(const display::WindowHandle& window) {
    if (!_self->ownDisplay) _self->ownDisplay.emplace();
    _self->ownDisplay->setWindowHandle(window);
    // The display is kept for later calls. If it fails, a null manager still goes through the
    // other overload, so that the decoder is reset before this returns false.
    return initialize(_self->ownDisplay->initialize() ? _self->ownDisplay->getDeviceManager()
                                                      : nullptr);
}

bool DXVAVideoDecoder::initialize(display::DeviceManager* manager) {
    reset();
    // Kept even when no device can be opened, since `pictureEnd` asks the manager again.
    _self->manager = manager;
    return _self->openDevice() && VideoDecoder::initialize();
}

bool DXVAVideoDecoder::initialize() {
    return _self->device && VideoDecoder::initialize();
}

// ---- Frames ----

bool DXVAVideoDecoder::decode(SharedSurface& surface) {
    setDecodeUserDataEnabled(false);
    setDecodeImagesEnabled(true);
    unsigned int index = 0;
    const bool reverse = getDirection() == DirectionEnum::REVERSE;
    // No image is passed, as the pixels are in the surfaces and only the index is wanted. Success
    // with a null `surface` means a frame that is not to be shown.
    if (!(reverse ? reverseDecode(nullptr, &index) : forwardDecode(nullptr, &index))) return false;
    surface = surfaceToShow(index);
    return true;
}

DXVAVideoDecoder::DecodedTypeEnum DXVAVideoDecoder::decode(SharedSurface& surface,
                                                           Buffer& userData) {
    // In reverse, `userData` is left untouched.
    if (getDirection() == DirectionEnum::REVERSE) {
        return decode(surface) ? DECODED_IMAGE : DECODED_NONE;
    }

    setDecodeUserDataEnabled(true);
    setDecodeImagesEnabled(true);
    unsigned int index = 0;
    // Goes on past skipped frames that are not to be reported, unless they carry user data. Such
    // frames never replace the caller's `surface`.
    while (forwardDecode(nullptr, &index)) {
        const bool countsAsImage = !lastFrameSkipped() || returnsOnSkippedFrames();
        SharedSurface shown = surfaceToShow(index);
        if (countsAsImage) surface = std::move(shown);
        if (getPictureUserData(userData)) {
            return countsAsImage ? DECODED_IMAGE_AND_USER_DATA : DECODED_USER_DATA;
        }
        if (countsAsImage) return DECODED_IMAGE;
    }
    // Without another frame, there may still be user data outside of the pictures.
    return getUserData(userData) ? DECODED_USER_DATA : DECODED_NONE;
}

bool DXVAVideoDecoder::decode(Image& image) {
    SharedSurface surface;
    return decode(surface) && copyOrClear(image, surface);
}

DXVAVideoDecoder::DecodedTypeEnum DXVAVideoDecoder::decode(Image& image, Buffer& userData) {
    SharedSurface surface;
    const DecodedTypeEnum decoded = decode(surface, userData);
    const bool hasImage = decoded == DECODED_IMAGE || decoded == DECODED_IMAGE_AND_USER_DATA;
    // User data alone leaves the image as it was. A failed copy gives `DECODED_NONE`, even if
    // `userData` has been filled.
    return !hasImage || copyOrClear(image, surface) ? decoded : DECODED_NONE;
}

bool DXVAVideoDecoder::scanInReverse(bool scan) {
    return scan && VideoDecoder::scanInReverse(scan);
}

SharedSurface DXVAVideoDecoder::surfaceToShow(unsigned int index) const {
    const bool isShown =
        !lastFrameSkipped() && index < _self->targets.size() && _self->targets[index].isDecoded;
    return isShown ? _self->targets[index].surface : nullptr;
}

// ---- Coded pictures ----

void DXVAVideoDecoder::stateReset() {
    // The device stays open, so the next `pictureEnd` only has to make a new decoder.
    _self->dropDecoder();
}

void DXVAVideoDecoder::pictureStart() {
    Sequence sequence;
    // Kept for `handleSlice`, because the extension changes where the slice header's fields begin.
    // A height of 2800 is still short, 2816 is tall.
    _self->isTallPicture =
        getSequence(sequence) && sequence.getPictureHeight() > kMostLinesOfShortSlices;
    _self->slices.clear();
}

void DXVAVideoDecoder::handleSlice(unsigned char* data, unsigned int length,
                                   unsigned char startCode, unsigned int column, unsigned int row) {
    // A frame that never ends, for want of its second field, is shown all the same.
    unsigned int target = 0, forward = 0, backward = 0;
    getFrameBufferIndices(target, forward, backward);
    if (target < _self->targets.size()) _self->targets[target].isDecoded = false;
    _self->slices.add({data, length}, startCode, column, row, _self->isTallPicture);
}

void DXVAVideoDecoder::pictureEnd(Sequence* sequence, Picture* picture, bool firstField,
                                  unsigned char matrices[][64]) {
    // Each early return from here on leaves the target's `isDecoded` false, as `handleSlice` set
    // it, so the frame is not shown.
    if (!_self->hasDevice() && !_self->openDevice()) return;
    const bool fits =
        !_self->decoder || _self->targets.front().surface->getSize() == visibleSize(*sequence);
    // Only the visible size is compared. Dropping the decoder also clears the references, so a new
    // size has to begin with an intra picture.
    if (!fits) _self->dropDecoder();
    if (!_self->decoder && !_self->createDecoder(*sequence)) return;
    if (!_self->hasReferencesFor(*picture, firstField)) return;

    constexpr unsigned int kMacroblock = 16;
    const unsigned int fields = picture->getStructure() == Picture::STRUCTURE_FRAME ? 1 : 2;
    // A field has half the macroblock rows of its frame: 1920 x 1088 gives 120 x 68 for a frame
    // and 120 x 34 for a field. This has to come before the slices are submitted, as it fills in
    // their macroblock counts.
    _self->slices.finish(sequence->getWidth() / kMacroblock,
                         sequence->getHeight() / kMacroblock / fields);
    display::MPEG2CodedPicture coded{.sequence = *sequence,
                                     .header = *picture,
                                     .isSecondField = !firstField,
                                     .matrices = matrices,
                                     .slices = _self->slices.slices(),
                                     .bytes = _self->slices.bytes()};
    getFrameBufferIndices(coded.target, coded.forward, coded.backward);
    // A first field alone does not complete the frame, so even if it decodes, the flag waits for
    // the second.
    _self->targets[coded.target].isDecoded =
        _self->decoder->decode(coded) && (fields == 1 || !firstField);
}

}  // namespace quarnel::codecs::mpeg2
