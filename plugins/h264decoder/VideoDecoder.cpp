#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"

#include <utility>

#include "plugins/h264decoder/H264Syntax.h"
#include "plugins/libav/decoding/Playback.h"

namespace quarnel::thirdparty::mainconcept::h264 {
namespace {

using codecs::h264::SEIMessage;
using plugins::H264PictureInfo;

std::shared_ptr<const H264PictureInfo> infoOf(const plugins::Playback& playback) {
    return std::static_pointer_cast<const H264PictureInfo>(playback.info());
}

}  // namespace

VideoDecoder::VideoDecoder() : StreamDecoder(std::make_unique<plugins::H264Syntax>()) {}

bool VideoDecoder::decode(Image& image) {
    _messages.clear();
    if (std::exchange(_pictureWaits, false)) return playback().deliver(image);
    return StreamDecoder::decode(image);
}

VideoDecoder::DecodedTypeEnum VideoDecoder::decode(Image& image, SEIMessage& message) {
    if (playback().isReversed()) return decode(image) ? DECODED_IMAGE : DECODED_NONE;

    while (!_pictureWaits && _messages.empty()) {
        if (!stepWithMessages()) return DECODED_NONE;
        _pictureWaits = playback().isReported();
    }
    const bool hasMessage = takeMessage(message);
    if (!_pictureWaits || !_messages.empty()) return DECODED_SEI_MESSAGE;

    _pictureWaits = false;
    if (!playback().deliver(image)) return DECODED_NONE;
    return hasMessage ? DECODED_IMAGE_AND_SEI_MESSAGE : DECODED_IMAGE;
}

bool VideoDecoder::decode(SEIMessage& message) {
    if (playback().isReversed()) {
        playback().abandonInput();
        return false;
    }
    _pictureWaits = false;
    while (_messages.empty()) {
        if (!stepWithMessages()) return false;
    }
    return takeMessage(message);
}

bool VideoDecoder::stepWithMessages() {
    return playback().step() && plugins::unlessOutOfMemory([this] {
               const auto info = infoOf(playback());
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
    constexpr AVDiscard kSkippedPictures[] = {AVDISCARD_DEFAULT, AVDISCARD_NONREF, AVDISCARD_BIDIR,
                                              AVDISCARD_NONINTRA, AVDISCARD_DEFAULT};
    if (mode > SKIP_DEBLOCKING) return;
    playback().settings.skipPictures = kSkippedPictures[mode];
    playback().settings.skipLoopFilter =
        mode == SKIP_DEBLOCKING ? AVDISCARD_ALL : AVDISCARD_DEFAULT;
}

void VideoDecoder::setMultipleThreadsEnabled(bool enabled) {
    playback().settings.multipleThreads = enabled;
}

}  // namespace quarnel::thirdparty::mainconcept::h264
