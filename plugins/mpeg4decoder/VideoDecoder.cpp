/*
 * Adapts the playback of a StreamDecoder to MPEG-4 Visual: the constructor hands it an
 * MPEG4Syntax, and the getters read the info of its current picture.
 */
#include "quarnel/thirdparty/mainconcept/mpeg4/VideoDecoder.h"

#include "plugins/libav/decoding/Playback.h"
#include "plugins/mpeg4decoder/MPEG4Syntax.h"

namespace quarnel::thirdparty::mainconcept::mpeg4 {

VideoDecoder::VideoDecoder() : StreamDecoder(std::make_unique<plugins::MPEG4Syntax>()) {
    playback().settings.multipleThreads = false;  // the codec is too light to be worth their delay
}

int VideoDecoder::getVOPCodingType() const {
    const auto info = playback().info();
    return info ? info->codingType : -1;
}

bool VideoDecoder::getFrameSize(Size& size) const {
    const auto info = playback().info();
    if (info) size = info->size;
    return info != nullptr;
}

void VideoDecoder::setSkipMode(SkipModeEnum mode) {
    constexpr AVDiscard kSkippedPictures[] = {AVDISCARD_DEFAULT, AVDISCARD_NONREF,
                                              AVDISCARD_NONKEY};
    _skipMode = mode;
    // Modes index the table, so one beyond it, such as 7, falls back to entry 0; getSkipMode still
    // returns the 7.
    playback().settings.skipPictures = kSkippedPictures[mode <= SKIP_NON_INTRA ? mode : SKIP_NONE];
}

}  // namespace quarnel::thirdparty::mainconcept::mpeg4
