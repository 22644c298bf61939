/*
 * Feeds compressed video to a decoder, scales pictures whose size is not the one asked for, and
 * encodes them. transcode() and finish() take input and collect output in one call, while read(),
 * flush() and write() separate the two and carry timestamps. Both ways meet in feedEncoder(),
 * which moves one picture at a time and, when the decoder has none, lets passOnEnd() advance
 * _stage. The stage goes from Running through InputEnded and DecoderFlushed to EncoderFinished,
 * and reset() takes it back.
 */
#include "quarnel/codecs/VideoTranscoder.h"

#include <vector>

#include "core/src/codecs/pictures/Decoders.h"

namespace quarnel::codecs {
namespace {

/// For each sample along one axis of the output, the sample of the input that it takes. `shift` is
/// 1 where there is a sample for every second pixel.
std::vector<unsigned int> mapAxis(unsigned int inputPixels, unsigned int outputPixels, int shift) {
    const double step = static_cast<double>(inputPixels) / outputPixels;
    // Rounds up, so that an odd size keeps a sample for its last pixel: 5 pixels need 3 samples.
    std::vector<unsigned int> sources((outputPixels + shift) >> shift);
    for (unsigned int pixel = 0; pixel < outputPixels; ++pixel) {
        // With a shift of 1 two pixels share a sample and the later one decides: from 8 pixels to
        // 4, pixels 1 and 3 take 2 and 6, so the samples are 1 and 3.
        sources[pixel >> shift] = static_cast<unsigned int>(pixel * step) >> shift;
    }
    return sources;
}

void resizePlane(const Image& input, Image& output, unsigned int plane) {
    const Image::ColorSpaceEnum space = input.getColorSpace();
    // Plane 0 has full size. In the others YUV420 halves both axes, and a format that is neither
    // that nor YUV444 halves only the columns.
    const auto columns =
        mapAxis(input.getWidth(), output.getWidth(), plane > 0 && space != Image::YUV444);
    const auto rows =
        mapAxis(input.getHeight(), output.getHeight(), plane > 0 && space == Image::YUV420);
    const std::size_t pixelSize = input.getBytesPerPixel();
    for (std::size_t row = 0; row < rows.size(); ++row) {
        const unsigned char* from =
            input.getBaseAddress(plane) + std::size_t{rows[row]} * input.getStride(plane);
        unsigned char* to = output.getBaseAddress(plane) + row * output.getStride(plane);
        for (const unsigned int column : columns) {
            for (std::size_t i = 0; i < pixelSize; ++i) *to++ = from[column * pixelSize + i];
        }
    }
}

}  // namespace

using Status = VideoTranscoder::TranscodeStatusEnum;

Status VideoTranscoder::transcode(Buffer& out, const unsigned char* data, unsigned int length) {
    // Checked before the decoder takes the data, so no input is used up while a codec is missing.
    // A nonzero status leaves, which needs SUCCESS to be zero.
    if (const Status status = checkCodecs()) return status;
    return _decoder->read(data, length) ? transcode(out) : DECODER_ERROR;
}

Status VideoTranscoder::transcode(Buffer& out, Buffer& data, unsigned int length) {
    if (const Status status = checkCodecs()) return status;
    return _decoder->read(data, length) ? transcode(out) : DECODER_ERROR;
}

Status VideoTranscoder::finish(Buffer& out) {
    if (const Status status = flush()) return status;
    return transcode(out);
}

Status VideoTranscoder::read(const unsigned char* data, unsigned int length,
                             std::uint64_t timestamp, bool hasTimestamp) {
    if (!_decoder) return NO_DECODER;
    return _decoder->read(data, length) ? stamp(timestamp, hasTimestamp) : DECODER_ERROR;
}

Status VideoTranscoder::read(Buffer& data, unsigned int length, std::uint64_t timestamp,
                             bool hasTimestamp) {
    if (!_decoder) return NO_DECODER;
    return _decoder->read(data, length) ? stamp(timestamp, hasTimestamp) : DECODER_ERROR;
}

Status VideoTranscoder::flush() {
    if (const Status status = checkCodecs()) return status;
    // Only a running stage moves on, so a repeated flush() does not send the end to the codecs
    // twice.
    if (_stage == Stage::Running) _stage = Stage::InputEnded;
    return SUCCESS;
}

Status VideoTranscoder::write(Buffer& out, std::uint64_t& timestamp, bool& hasTimestamp) {
    if (!_encoder) return NO_ENCODER;
    if (!_decoder) return NO_DECODER;
    // Asks the encoder first and feeds it only while it has nothing to give. NEED_MORE_DATA from
    // feedEncoder() ends the loop.
    while (!_encoder->write(out, timestamp, hasTimestamp)) {
        if (const Status status = feedEncoder(true)) return status;
    }
    return SUCCESS;
}

void VideoTranscoder::reset() {
    _stage = Stage::Running;
    if (_decoder) restartVideo(*_decoder);
    if (_encoder) {
        _encoder->reset();
        _encoder->initialize();
    }
}

Status VideoTranscoder::checkCodecs() const {
    return !_decoder ? NO_DECODER : !_encoder ? NO_ENCODER : SUCCESS;
}

Status VideoTranscoder::stamp(std::uint64_t timestamp, bool hasTimestamp) {
    return !hasTimestamp || _decoder->setImageTimestamp(timestamp) ? SUCCESS : DECODER_ERROR;
}

Status VideoTranscoder::transcode(Buffer& out) {
    Status status;
    while ((status = feedEncoder(false)) == SUCCESS) {
        // A false from this overload counts as an error, unlike in write(), where it means that
        // the encoder wants more.
        if (!_encoder->write(out)) return ENCODER_ERROR;
    }
    return status == NEED_MORE_DATA ? SUCCESS : status;
}

// A decoder takes the end of its input only when it has used up the rest.
Status VideoTranscoder::passOnEnd() {
    if (_stage == Stage::InputEnded) {
        // The stage moves before the call, so a failed end is not sent again. SUCCESS makes the
        // caller's loop ask the decoder once more for pictures it held back.
        _stage = Stage::DecoderFlushed;
        return endVideo(*_decoder) ? SUCCESS : DECODER_ERROR;
    }
    if (_stage == Stage::DecoderFlushed) {
        _stage = Stage::EncoderFinished;
        return _encoder->finish() ? SUCCESS : ENCODER_ERROR;
    }
    return NEED_MORE_DATA;
}

// Gives the encoder the next frame or, after the last, the end of the input.
Status VideoTranscoder::feedEncoder(bool withTimestamp) {
    if (!_decoder->decode(_decoded)) return passOnEnd();
    if (_decoder->lastFrameSkipped()) return SUCCESS;

    const bool fits = _size == Size(0, 0) || _size == _decoded.getSize();
    if (!fits && !resizeImage()) return ENCODER_ERROR;
    const Image& frame = fits ? _decoded : _resized;

    std::uint64_t timestamp;
    const bool isTimed = withTimestamp && _decoder->getImageTimestamp(timestamp);
    return (isTimed ? _encoder->encode(frame, timestamp) : _encoder->encode(frame)) ? SUCCESS
                                                                                    : ENCODER_ERROR;
}

bool VideoTranscoder::resizeImage() {
    // 0 x 0 does not get here, as it means to keep the decoded size, but 0 x 480 does and is
    // refused before mapAxis() would divide by zero.
    if (_size.getWidth() == 0 || _size.getHeight() == 0 ||
        !_resized.setParameters(_size, _decoded.getColorSpace(), _decoded.getOrigin())) {
        return false;
    }
    for (unsigned int plane = 0; plane < _decoded.getNumberOfPlanes(); ++plane) {
        resizePlane(_decoded, _resized, plane);
    }
    return true;
}

}  // namespace quarnel::codecs
