/*
 * Decodes MPEG-2 video forwards or backwards behind one public interface. Input given to `read`
 * goes to the parser or, in reverse, to the reverse playback; `decode` then pulls frames out until
 * it returns false, when more has to be read. While parsing, the parser calls back through hooks,
 * which pass slices and picture boundaries on to virtual methods that a subclass may override.
 * Settings live beside the components rather than in them, so they can be made before `initialize`
 * and outlast `reset`, except for the count of frames to skip.
 */
#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"

#include "core/src/codecs/mpeg2/video/Playback.h"
#include "libs/checks/Guarded.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using Event = ForwardPlayback::Event;

// Turns a factory's null into an exception, so that a `Components` whose construction fails half
// way is unwound by the language and `parts` stays empty.
template <class Component>
std::unique_ptr<Component> own(Component* allocated) {
    if (!allocated) throw std::bad_alloc();
    return std::unique_ptr<Component>(allocated);
}

// Leaves `copy` as it was when there is no record.
template <class Record>
bool copyIfAny(const Record* record, Record& copy) {
    if (record) copy = *record;
    return record != nullptr;
}

/// What `initialize` creates.
struct Components {
    Components(const StreamParser::Options& options, StreamParser::Hooks& hooks)
        : parser(*idct, *compensator, options, hooks) {}

    // Members are built in the order declared. The parser is built from the transform and the
    // compensator, and both playbacks from the parser, so each must stand after what it uses.
    std::unique_ptr<IDCT> idct = own(IDCTFactory().allocate());
    std::unique_ptr<MotionCompensator> compensator = own(MotionCompensatorFactory().allocate());
    StreamParser parser;
    FramePresenter presenter;
    ForwardPlayback forward{parser};
    ReversePlayback reverse{parser, presenter};
};

}  // namespace

// Adapts the parser's hooks to the decoder's virtual methods: references become pointers, and a
// slice becomes a pointer with a length.
struct VideoDecoder::Implementation final : StreamParser::Hooks {
    explicit Implementation(VideoDecoder& decoder) : decoder(decoder) {}

    void stateReset() override { decoder.stateReset(); }
    void pictureStart() override { decoder.pictureStart(); }
    void handleSlice(const UnitReader::Unit& slice, unsigned column, unsigned row) override {
        decoder.handleSlice(slice.bytes.data(), slice.bytes.size(), slice.code, column, row);
    }
    void pictureEnd(Sequence& sequence, Picture& picture, bool firstField,
                    QuantizerMatrices::Matrix* matrices) override {
        decoder.pictureEnd(&sequence, &picture, firstField, matrices);
    }

    bool isReverse() const { return direction == DirectionEnum::REVERSE; }
    // Null before `initialize`, so getters that go through here need no check of their own.
    const Sequence* parsedSequence() const { return parts ? parts->parser.sequence() : nullptr; }
    Frame* shownFrame() const { return parts ? parts->parser.frames().showing() : nullptr; }
    const ReversePlayback::Headers* reverseHeaders() const {
        return parts ? parts->reverse.headers() : nullptr;
    }

    VideoDecoder& decoder;
    // Stands outside `parts` so that it can be set before `initialize`, which hands it to the
    // parser.
    StreamParser::Options options;
    DirectionEnum direction = DirectionEnum::FORWARD;
    bool scanInReverse = true;
    bool returnOnSkippedFrames = false;

    std::optional<Components> parts;
    FrameSkipping skipping;
    bool hasRead = false;  ///< Since the last reset. Until then no image's colour space counts.
    bool lastFrameSkipped = false;
    // Follows the frame that forward decoding last came upon, whether or not it was skipped.
    std::optional<std::uint64_t> timestamp;
};

VideoDecoder::VideoDecoder() : _self(std::make_unique<Implementation>(*this)) {}

// Defined here because `unique_ptr` needs the complete `Implementation` to destroy it.
VideoDecoder::~VideoDecoder() = default;

bool VideoDecoder::isInitialized() const {
    return _self->parts.has_value();
}

// A second call returns true and leaves the state alone. `reset` has to follow `emplace`, since it
// does nothing while `parts` is empty.
bool VideoDecoder::initialize() {
    return isInitialized() || checks::guarded([this] {
               _self->parts.emplace(_self->options, *_self);
               reset();
               return true;
           });
}

void VideoDecoder::reset() {
    if (!isInitialized()) return;
    Components& parts = *_self->parts;
    parts.parser.reset();
    parts.presenter.reset();
    parts.forward.reset();
    parts.reverse.reset();
    _self->timestamp.reset();
    _self->hasRead = _self->lastFrameSkipped = false;
    // A count set before `initialize`, or before `setDirection` on an initialized decoder, is lost
    // here, so callers set it afterwards.
    setFramesToSkip(0);
}

// ---- Input ----

bool VideoDecoder::read(Buffer& data, unsigned int length) {
    if (!isInitialized() || length == 0 || length > data.getLength()) return false;
    _self->hasRead = true;
    return checks::guarded([&] {
        if (_self->isReverse()) {
            const auto chunk = takeBytes(data, length);
            return chunk && _self->parts->reverse.read(*chunk);
        }
        // A pause lasts until the next input.
        _self->parts->forward.setPausing(false);
        _self->parts->parser.setInput(data, length);
        return true;
    });
}

bool VideoDecoder::read(const unsigned char* data, unsigned int length) {
    if (!isInitialized() || !data || length == 0) return false;
    _self->hasRead = true;
    return checks::guarded([&] {
        if (_self->isReverse()) return _self->parts->reverse.read({data, length});
        _self->parts->forward.setPausing(false);
        _self->parts->parser.setInput({data, length});
        return true;
    });
}

bool VideoDecoder::flush() {
    return isInitialized();
}

// Does nothing in reverse, where the answer is merely whether the decoder is initialized. With
// hardware, a sequence end code is read in as if it were the stream's next bytes: it closes the
// last picture, whose end is otherwise known only when another start code arrives.
bool VideoDecoder::pause() {
    constexpr unsigned char kSequenceEnd[] = {0x00, 0x00, 0x01, 0xB7};
    if (!isInitialized() || _self->isReverse()) return isInitialized();
    // The hardware is given a picture once, when all of it is there.
    if (_self->options.hardwareAcceleration) return read(kSequenceEnd, sizeof kSequenceEnd);
    _self->parts->forward.setPausing(true);
    return true;
}

// ---- Decoding ----

bool VideoDecoder::decode(Image& image) {
    // With user data off, `forwardDecode` passes over skipped frames by itself, unless they are to
    // be returned.
    setDecodeUserDataEnabled(false);
    setDecodeImagesEnabled(true);
    return _self->isReverse() ? reverseDecode(&image, nullptr) : forwardDecode(&image, nullptr);
}

// With user data on, `forwardDecode` returns skipped frames too, since they may carry some.
// Example: a skipped frame with user data gives DECODED_USER_DATA while `returnOnSkippedFrames` is
// false, and DECODED_IMAGE_AND_USER_DATA while it is true. A skipped frame without user data goes
// round the loop again in the first case.
VideoDecoder::DecodedTypeEnum VideoDecoder::decode(Image& image, Buffer& userData) {
    setDecodeUserDataEnabled(true);
    setDecodeImagesEnabled(true);
    if (_self->isReverse()) return reverseDecode(&image, nullptr) ? DECODED_IMAGE : DECODED_NONE;

    while (forwardDecode(&image, nullptr)) {
        const bool countsAsImage = !_self->lastFrameSkipped || _self->returnOnSkippedFrames;
        if (getPictureUserData(userData)) {
            return countsAsImage ? DECODED_IMAGE_AND_USER_DATA : DECODED_USER_DATA;
        }
        if (countsAsImage) return DECODED_IMAGE;
    }
    // No frame came, but the parser may still hold user data that belongs to none.
    return getUserData(userData) ? DECODED_USER_DATA : DECODED_NONE;
}

bool VideoDecoder::decode(Buffer& userData) {
    if (!isInitialized()) return false;
    if (_self->isReverse()) {
        // Reverse playback offers no user data, so its input is dropped instead of decoded.
        _self->parts->reverse.dropInput();
        return false;
    }
    setDecodeUserDataEnabled(true);
    setDecodeImagesEnabled(false);
    // The frames are still needed for the user data they carry, but without an image none is
    // presented.
    while (forwardDecode(nullptr, nullptr)) {
        if (getPictureUserData(userData)) return true;
    }
    return getUserData(userData);
}

bool VideoDecoder::forwardDecode(Image* image, unsigned int* index) {
    // `read` sets this only once the decoder is initialized, which makes it a guard for `parts` as
    // well.
    if (!_self->hasRead) return false;
    Components& parts = *_self->parts;
    // Comes before the parser advances, so that an image that cannot be used costs no frame.
    if (image && !parts.presenter.capture(*image)) return false;
    return checks::guarded([&] {
        while (parts.forward.advance() == Event::Frame) {
            const Frame& frame = *_self->shownFrame();
            _self->timestamp = frame.timestamp;
            // Asked once for each frame, returned or not, so that the skipping keeps step with the
            // stream.
            const bool skipped = _self->skipping.skipsNext();
            if (skipped && !_self->options.decodeUserData && !_self->returnOnSkippedFrames) {
                continue;
            }

            _self->lastFrameSkipped = skipped;
            // True although nothing was presented. Callers tell this case by `lastFrameSkipped`,
            // which is why that is set first.
            if (skipped) return true;
            if (image) return parts.presenter.present(frame, *parts.parser.sequence(), *image);
            if (index) *index = frame.index;
            return true;
        }
        return false;
    });
}

// Leaves `timestamp` and `lastFrameSkipped` alone; the playback is handed the skipping record and
// applies it itself.
bool VideoDecoder::reverseDecode(Image* image, unsigned int* index) {
    setDecodeUserDataEnabled(false);
    return _self->hasRead && checks::guarded([&] {
               return _self->parts->reverse.decode(image, index, _self->scanInReverse,
                                                   _self->skipping);
           });
}

// ---- User data ----

bool VideoDecoder::getPictureUserData(Buffer& userData) {
    Frame* frame = _self->shownFrame();
    if (!frame || !isUserDataReordered() || frame->userData.empty()) return false;
    const bool appended = appendBytes(userData, frame->userData);
    // Keeps a second call for the same frame from appending the same bytes again.
    frame->userData.clear();
    return appended;
}

// Unlike a picture's user data, these bytes stay with the parser: nothing here clears them.
bool VideoDecoder::getUserData(Buffer& userData) {
    if (!isInitialized()) return false;
    const ByteSpan bytes = _self->parts->parser.userData();
    return !bytes.empty() && appendBytes(userData, bytes);
}

VideoDecoder::UserDataTypeEnum VideoDecoder::getUserDataType() const {
    return isInitialized() ? _self->parts->parser.userDataType() : USER_DATA_SEQUENCE;
}

void VideoDecoder::reorderUserData(bool reorder) {
    _self->options.reorderUserData = reorder;
}

bool VideoDecoder::isUserDataReordered() const {
    return _self->options.reorderUserData;
}

// ---- Headers and timestamps ----

bool VideoDecoder::getSequence(Sequence& sequence) const {
    if (!_self->isReverse()) return copyIfAny(_self->parsedSequence(), sequence);
    const auto* headers = _self->reverseHeaders();
    return headers && copyIfAny(&headers->sequence, sequence);
}

bool VideoDecoder::getGOP(GOP& gop) const {
    if (!_self->isReverse()) return isInitialized() && copyIfAny(_self->parts->parser.gop(), gop);
    const auto* headers = _self->reverseHeaders();
    return headers && headers->gop && copyIfAny(&*headers->gop, gop);
}

// Gives the picture on show. A B picture is coded after a reference that is displayed later, so
// this may differ from what `getDecodePicture` gives.
bool VideoDecoder::getPicture(Picture& picture) const {
    if (!_self->isReverse()) {
        return _self->shownFrame() && copyIfAny(&_self->shownFrame()->picture, picture);
    }
    const auto* headers = _self->reverseHeaders();
    return headers && copyIfAny(&headers->picture, picture);
}

bool VideoDecoder::getDecodePicture(Picture& picture) const {
    if (!isInitialized() || _self->isReverse()) return false;
    const Frame* frame = _self->parts->parser.frames().decoding();
    return frame && copyIfAny(&frame->picture, picture);
}

bool VideoDecoder::getFramePeriod(double& milliseconds) const {
    const Sequence* sequence = _self->parsedSequence();
    if (sequence) milliseconds = sequence->getFramePeriod();
    return sequence != nullptr;
}

bool VideoDecoder::getByteRate(unsigned int& bytesPerSecond) const {
    const Sequence* sequence = _self->parsedSequence();
    if (sequence) bytesPerSecond = sequence->getByteRate();
    return sequence != nullptr;
}

bool VideoDecoder::getAspectRatio(double& ratio) const {
    // Indexed by the distance from ASPECT_SQUARE, so the enumerators must follow one another in
    // this order: the one after it gives index 1, and 4 / 3. Square samples give 0.0, as that code
    // names no display ratio.
    constexpr double kRatios[] = {0.0, 4.0 / 3, 16.0 / 9, 2.21};
    Sequence sequence;
    if (!getSequence(sequence) || sequence.getAspectRatio() == Sequence::ASPECT_OTHER) return false;
    ratio = kRatios[sequence.getAspectRatio() - Sequence::ASPECT_SQUARE];
    return true;
}

bool VideoDecoder::setImageTimestamp(std::uint64_t timestamp) {
    if (_self->isReverse()) return false;
    if (isInitialized()) _self->parts->parser.setTimestamp(timestamp);
    return true;
}

bool VideoDecoder::getImageTimestamp(std::uint64_t& timestamp) const {
    if (_self->isReverse() || !_self->timestamp) return false;
    timestamp = *_self->timestamp;
    return true;
}

bool VideoDecoder::frameHasErrors() const {
    return !_self->isReverse() && _self->shownFrame() && _self->shownFrame()->hasErrors;
}

// ---- Settings ----

unsigned int VideoDecoder::getFramesToSkip() const {
    return _self->skipping.toSkip;
}

// The record is replaced whole, so what was counted so far goes as well.
bool VideoDecoder::setFramesToSkip(unsigned int frames) {
    _self->skipping = {.toSkip = frames};
    return true;
}

unsigned int VideoDecoder::getFramesSkipped() const {
    return _self->skipping.reported;
}

bool VideoDecoder::lastFrameSkipped() const {
    return _self->lastFrameSkipped;
}

bool VideoDecoder::returnsOnSkippedFrames() const {
    return _self->returnOnSkippedFrames;
}

bool VideoDecoder::setReturnOnSkippedFrames(bool enabled) {
    _self->returnOnSkippedFrames = enabled;
    return true;
}

DirectionEnum VideoDecoder::getDirection() const {
    return _self->direction;
}

// Resets an initialized decoder even when the direction stays the same, so it belongs between
// streams or before a seek, not in the middle of decoding.
bool VideoDecoder::setDirection(DirectionEnum direction) {
    _self->direction = direction;
    reset();
    return true;
}

bool VideoDecoder::isScanningInReverse() const {
    return _self->scanInReverse;
}

bool VideoDecoder::scanInReverse(bool scan) {
    _self->scanInReverse = scan;
    return true;
}

// ---- For subclasses ----

void VideoDecoder::stateReset() {}

// Empty by default, so that decoding in software needs no subclass. These run while the parser
// works, that is, inside a call that decodes.
void VideoDecoder::pictureStart() {}

void VideoDecoder::handleSlice(unsigned char*, unsigned int, unsigned char, unsigned int,
                               unsigned int) {}

void VideoDecoder::pictureEnd(Sequence*, Picture*, bool, unsigned char[][64]) {}

// Besides reaching the parser's options, this decides which way `pause` takes.
void VideoDecoder::setHWAccelerationEnabled(bool enabled) {
    _self->options.hardwareAcceleration = enabled;
}

void VideoDecoder::setDecodeImagesEnabled(bool enabled) {
    _self->options.decodeImages = enabled;
}

void VideoDecoder::setDecodeUserDataEnabled(bool enabled) {
    _self->options.decodeUserData = enabled;
}

bool VideoDecoder::getFrameBufferIndices(unsigned int& current, unsigned int& forward,
                                         unsigned int& backward) {
    if (!isInitialized()) return false;
    const FrameStore& frames = _self->parts->parser.frames();
    const Picture::CodingTypeEnum type = _self->parts->parser.codingType();
    const bool bidirectional = type == Picture::CODING_B;
    current = frames.target().index;
    // The type is passed on because the two lean on different frames: a P picture on the newest
    // reference, a B picture on the older of the two around it.
    forward = bidirectional || type == Picture::CODING_P ? frames.forwardReference(type).index : 0;
    backward = bidirectional ? frames.backwardReference().index : 0;
    return true;
}

}  // namespace quarnel::codecs::mpeg2
