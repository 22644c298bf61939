/*
 * Gives out decoded H.264 pictures, written into an image or a pooled surface, along with their
 * SEI messages. The `decode` overloads lead to `reverseDecode` or `forwardDecode`, which step the
 * playback until there is a picture to report and then call `deliver`. Going forward,
 * `stepWithMessages` also queues the messages of the new current picture, and `_pictureWaits`
 * holds that picture back until the queue is empty. The getters read what the playback knows at
 * the time of the call.
 */
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"

#include <utility>

#include "libs/checks/Guarded.h"
#include "plugins/h264decoder/H264Syntax.h"
#include "plugins/h264decoder/SurfacePool.h"
#include "plugins/libav/decoding/Playback.h"
#include "plugins/surfaces/SurfaceImage.h"

namespace quarnel::thirdparty::mainconcept::h264 {
namespace {

using codecs::h264::SEIMessage;
using plugins::H264PictureInfo;

// The cast is unchecked: it holds because the constructor hands the base class an `H264Syntax`,
// whose information is of this type. Null stays null.
std::shared_ptr<const H264PictureInfo> infoOf(const plugins::Playback& playback) {
    return std::static_pointer_cast<const H264PictureInfo>(playback.info());
}

}  // namespace

VideoDecoder::VideoDecoder()
    : StreamDecoder(std::make_unique<plugins::H264Syntax>()),
      _surfaces(std::make_unique<plugins::SurfacePool>()) {}

VideoDecoder::~VideoDecoder() = default;

bool VideoDecoder::decode(Image& image) {
    if (playback().isReversed()) return reverseDecode(&image, nullptr);
    return forwardDecode(&image, nullptr, nullptr) == DECODED_IMAGE;
}

VideoDecoder::DecodedTypeEnum VideoDecoder::decode(Image& image, SEIMessage& message) {
    if (playback().isReversed()) return decode(image) ? DECODED_IMAGE : DECODED_NONE;
    return forwardDecode(&image, &message, nullptr);
}

bool VideoDecoder::decode(SEIMessage& message) {
    if (playback().isReversed()) {
        playback().abandonInput();
        return false;
    }
    return forwardDecode(nullptr, &message, nullptr) == DECODED_SEI_MESSAGE;
}

VideoDecoder::DecodedTypeEnum VideoDecoder::forwardDecode(
    Image* image, SEIMessage* message, std::shared_ptr<display::Surface>* surface) {
    const bool wantsPicture = image || surface;
    if (!wantsPicture && !message) return DECODED_NONE;
    // Tested before any step, so that no picture is used up while too many surfaces are out.
    if (surface && !_surfaces->isReady()) return DECODED_NONE;
    // A caller who wants messages alone gives up the waiting picture, and one who wants pictures
    // alone gives up the queued messages. Otherwise the loop below would stop for them.
    if (!wantsPicture) _pictureWaits = false;
    if (!message) _messages.clear();

    while (!_pictureWaits && _messages.empty()) {
        if (!(message ? stepWithMessages() : playback().step())) return DECODED_NONE;
        _pictureWaits = wantsPicture && playback().isReported();
    }
    const bool hasMessage = message && takeMessage(*message);
    // A picture with two messages takes two calls: the first returns DECODED_SEI_MESSAGE and
    // leaves one queued, the second takes that one and returns DECODED_IMAGE_AND_SEI_MESSAGE.
    // Messages of a picture that is not reported come out alone.
    if (!_pictureWaits || !_messages.empty()) return DECODED_SEI_MESSAGE;

    _pictureWaits = false;
    if (!deliver(image, surface)) return DECODED_NONE;
    return hasMessage ? DECODED_IMAGE_AND_SEI_MESSAGE : DECODED_IMAGE;
}

bool VideoDecoder::reverseDecode(Image* image, std::shared_ptr<display::Surface>* surface) {
    if ((!image && !surface) || (surface && !_surfaces->isReady())) return false;
    while (playback().step()) {
        if (playback().isReported()) return deliver(image, surface);
    }
    return false;
}

bool VideoDecoder::deliver(Image* image, std::shared_ptr<display::Surface>* surface) {
    if (image) return playback().deliver(*image);
    // A skipped picture counts as delivered but takes no surface from the pool.
    if (playback().skipping.currentSkipped) return true;
    const bool delivered = checks::guarded([&] {
        const AVFrame& frame = *playback().current().frame;
        auto target = _surfaces->make(Size(frame.width, frame.height));
        if (!target || !fill(*target)) return false;
        // Only a filled surface is handed out. The pool keeps a pointer of its own, by which
        // `takeBack` finds the surface again.
        _surfaces->handOut(target);
        *surface = std::move(target);
        return true;
    });
    if (!delivered) reset();
    return delivered;
}

bool VideoDecoder::fill(display::Surface& surface) {
    // Held until the return, since `samples` refers to the locked memory and the playback writes
    // through it.
    const display::SurfaceLock lock(surface);
    Image samples;
    return plugins::wrapYV12(lock, surface.getSize(), samples) && playback().deliver(samples);
}

void VideoDecoder::setD3DDeviceManager(display::DeviceManager* manager) {
    _surfaces->setManager(manager);
}

void VideoDecoder::releaseD3DSurface(const std::shared_ptr<display::Surface>& surface) {
    _surfaces->takeBack(surface);
}

bool VideoDecoder::stepWithMessages() {
    return playback().step() && checks::guarded([this] {
               const auto info = infoOf(playback());
               // Replacing the queue loses nothing, as `forwardDecode` steps only when it is
               // empty.
               _messages.assign(info->messages.begin(), info->messages.end());
               return true;
           });
}

bool VideoDecoder::takeMessage(SEIMessage& message) {
    if (_messages.empty()) return false;
    message = std::move(_messages.front());
    _messages.pop_front();
    return true;
}

void VideoDecoder::reset() {
    StreamDecoder::reset();
    _messages.clear();
    _pictureWaits = false;
    _surfaces->clear();
}

int VideoDecoder::getPictureOrderCount() const {
    const auto info = infoOf(playback());
    return info ? info->orderCount : 0;
}

int VideoDecoder::getPictureCodingType() const {
    const auto info = playback().info();
    return info ? info->codingType : -1;
}

codecs::h264::SequenceParameterSet VideoDecoder::getSequenceParameterSet() const {
    const auto info = infoOf(playback());
    return info ? *info->sps : codecs::h264::SequenceParameterSet();
}

codecs::h264::PictureParameterSet VideoDecoder::getPictureParameterSet() const {
    const auto info = infoOf(playback());
    return info && info->pps ? *info->pps : codecs::h264::PictureParameterSet();
}

void VideoDecoder::setSkipMode(SkipModeEnum mode) {
    // Indexed by `SkipModeEnum`, so the order must match. The last mode decodes all pictures and
    // saves only the loop filter.
    constexpr AVDiscard kSkippedPictures[] = {AVDISCARD_DEFAULT, AVDISCARD_NONREF, AVDISCARD_BIDIR,
                                              AVDISCARD_NONINTRA, AVDISCARD_DEFAULT};
    // The enum is unsigned, so this one comparison keeps the index within the table.
    if (mode > SKIP_DEBLOCKING) return;
    playback().settings.skipPictures = kSkippedPictures[mode];
    playback().settings.skipLoopFilter =
        mode == SKIP_DEBLOCKING ? AVDISCARD_ALL : AVDISCARD_DEFAULT;
}

void VideoDecoder::setMultipleThreadsEnabled(bool enabled) {
    playback().settings.multipleThreads = enabled;
}

}  // namespace quarnel::thirdparty::mainconcept::h264
