/*
 * Puts a video transcoder behind the transport stream processor: the base class first writes its
 * output to `_annotated`, and the transcoder turns that into the final output. While
 * `_transcoding` is off, media goes straight through the base class. Two commands switch it while
 * the processor lives, and only forward media is transcoded. The transcoder carries state from one
 * piece to the next, so it is reset wherever the media does not go on from what it saw last: at a
 * new archive, after the end, and on turning forward.
 */
#include "quarnel/strell/tools/MPEG2TSTranscoderMediaProcessor.h"

#include <utility>

#include "core/src/strell/tools/server/PTSLookup.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/tools/MPEG2TSCommandEnum.h"

namespace quarnel::strell::tools {

MPEG2TSTranscoderMediaProcessor::MPEG2TSTranscoderMediaProcessor(codecs::VideoDecoder* decoder,
                                                                 codecs::VideoEncoder* encoder,
                                                                 const Size& size,
                                                                 AnnotationDeliverer* deliverer,
                                                                 unsigned int annotationPID)
    : MPEG2TSMediaProcessor(deliverer, static_cast<unsigned short>(annotationPID)),
      _video(decoder, encoder, size) {}

MPEG2TSTranscoderMediaProcessor::MPEG2TSTranscoderMediaProcessor(codecs::VideoDecoder* decoder,
                                                                 codecs::VideoEncoder* encoder,
                                                                 AnnotationDeliverer* deliverer,
                                                                 unsigned int annotationPID)
    : MPEG2TSTranscoderMediaProcessor(decoder, encoder, Size(0, 0), deliverer, annotationPID) {}

bool MPEG2TSTranscoderMediaProcessor::initialize() {
    // The transcoder is initialized last, so that it stands for the whole: after a failure at an
    // earlier step, another call tries again from the base class on.
    if (_transcoder.isInitialized()) return true;
    if (!MPEG2TSMediaProcessor::initialize()) return false;
    const auto failure = initializeCodecs();
    if (failure) Logger::log("MPEG2TSTranscoderMediaProcessor", "initialize", *failure);
    return !failure;
}

std::optional<std::string> MPEG2TSTranscoderMediaProcessor::initializeCodecs() {
    if (!getVideoDecoder()) return "No VideoDecoder set.";
    if (!getVideoDecoder()->initialize()) return "The VideoDecoder failed to initialize.";
    if (!getVideoEncoder()) return "No VideoEncoder set.";
    // An encoder is given its settings by initialising it, and then refuses a second time.
    if (!getVideoEncoder()->isInitialized() && !getVideoEncoder()->initialize()) {
        return "The VideoEncoder failed to initialize.";
    }
    if (!_transcoder.initialize()) return "The TransportStreamTranscoder failed to initialize.";
    return std::nullopt;
}

void MPEG2TSTranscoderMediaProcessor::receiveCommand(Command& command) {
    const unsigned int id = command.getID();
    if (id != ENABLE_TRANSCODING && id != DISABLE_TRANSCODING) {
        MPEG2TSMediaProcessor::receiveCommand(command);
    } else if (Reply* reply = command.getReply()) {
        conclude(*reply, setTranscoding(id == ENABLE_TRANSCODING));
    }
}

// Switching off needs no codec and always succeeds. A refused switch to on leaves the state as it
// was.
std::optional<std::string> MPEG2TSTranscoderMediaProcessor::setTranscoding(bool enabled) {
    if (enabled && !getVideoDecoder()) return "The video decoder is not set.";
    if (enabled && !getVideoEncoder()) return "The video encoder is not set.";
    _transcoding = enabled;
    return std::nullopt;
}

void MPEG2TSTranscoderMediaProcessor::processMedia(const unsigned char* data, unsigned int length,
                                                   unsigned long long offset,
                                                   unsigned int& lengthRead, Buffer& output,
                                                   unsigned int& mediaByteRate) {
    if (!_transcoding) {
        return MPEG2TSMediaProcessor::processMedia(data, length, offset, lengthRead, output,
                                                   mediaByteRate);
    }
    // In other directions nothing is written, and `lengthRead` and `mediaByteRate` stay as the
    // caller set them.
    if (getDirection() != MediaSource::FORWARD) return;

    // The buffer is kept between calls, so what the last piece left must go first, or it would be
    // transcoded twice.
    _annotated.clear();
    MPEG2TSMediaProcessor::processMedia(data, length, offset, lengthRead, _annotated,
                                        mediaByteRate);
    const auto status = _transcoder.transcode(output, _annotated, _annotated.getLength());
    if (status == codecs::mpeg2::TransportStreamTranscoder::SUCCESS) {
        // Replaces the rate that the base class gave, which is that of the media before
        // transcoding. After a failure the earlier rate stands.
        _transcoder.getByteRate(mediaByteRate);
    } else if (!std::exchange(_hasReportedFailure, true)) {
        Logger::log(
            "MPEG2TSTranscoderMediaProcessor", "processMedia",
            "The video could not be transcoded. Does the encoder take this picture size, and "
            "has the codec stayed the same?");
    }
}

void MPEG2TSTranscoderMediaProcessor::finishMedia(Buffer& output) {
    if (!_transcoding) return MPEG2TSMediaProcessor::finishMedia(output);
    // Must come before the reset, as it writes out what the transcoder still holds.
    _transcoder.finish(output);
    _transcoder.reset();  // An archive that has grown goes on with its next key picture.
}

void MPEG2TSTranscoderMediaProcessor::acquiredArchive(ArchiveInformation& archive,
                                                      ArchiveDeliveryProtocolEnum protocol) {
    MPEG2TSMediaProcessor::acquiredArchive(archive, protocol);
    _hasReportedFailure = false;
    if (_transcoding) _transcoder.reset();
}

void MPEG2TSTranscoderMediaProcessor::mediaAcquisitionDirectionSet(
    MediaSource::DirectionEnum direction) {
    MPEG2TSMediaProcessor::mediaAcquisitionDirectionSet(direction);
    // The transcoder was given nothing while the direction was another, so what it holds does not
    // join on to the media that follows.
    if (_transcoding && direction == MediaSource::FORWARD) _transcoder.reset();
}

}  // namespace quarnel::strell::tools
