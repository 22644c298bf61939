/*
 * Drives decoding as a state machine: each `parse` call runs the step in `_step` and returns a
 * state to the caller. `_units.code()` is the start code reached but not yet parsed, and
 * `_units.next()` yields its unit once that is complete. Sequence and group headers are parsed
 * into `_nextSequence` and `_nextGOP`, and take effect only when the code behind the group fits. A
 * picture header then has `_frames` choose a buffer, and `_slices` fills it.
 */
#include "core/src/codecs/mpeg2/video/stream/StreamParser.h"

#include <utility>

namespace quarnel::codecs::mpeg2 {
namespace {

// Stands between pieces of user data that are gathered into one buffer.
constexpr std::uint8_t kUserDataSeparator[] = {0, 0, 1};

void append(Bytes& bytes, ByteSpan more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
}

/// Whether the slices of a picture end at this code.
bool endsSlices(std::uint8_t code) {
    // Other codes, such as user data, do not end the slices and are passed over among them.
    // `seekHeader` also resumes at these codes.
    return code == kPictureCode || code == kSequenceCode || code == kGroupCode ||
           code == kSequenceEndCode;
}

}  // namespace

StreamParser::StreamParser(IDCT& idct, const MotionCompensator& compensator, const Options& options,
                           Hooks& hooks)
    : _options(options), _hooks(hooks), _matrices(idct), _slices(idct, compensator) {}

void StreamParser::reset() {
    rewind();
    initializeHeaderState();
}

// Keeps the sequence and the reference frames, so decoding can go on at a group or picture without
// another sequence header. `reset` drops those too.
void StreamParser::rewind() {
    _units.reset();
    _frames.forgetHeldFrame();
    _frames.clearCurrent();
    _step = STEP_SEEK_HEADER;
    _status = STATE_CONTINUE;
    _inSequence = false;
    _gop.reset();
    _pendingTimestamps.clear();
    _userDataIsDue = false;
    _userDataType = VideoDecoder::USER_DATA_SEQUENCE;
}

void StreamParser::initializeHeaderState() {
    _sequence.reset();
    _frames.reset();
    _hooks.stateReset();
}

void StreamParser::setTimestamp(std::uint64_t timestamp) {
    const std::uint64_t position = _units.position();
    // A second timestamp at the same position replaces the first. At most two wait, and a third
    // pushes out the oldest.
    if (!_pendingTimestamps.empty() && _pendingTimestamps.back().position == position) {
        _pendingTimestamps.pop_back();
    }
    if (_pendingTimestamps.size() == 2) _pendingTimestamps.pop_front();
    _pendingTimestamps.push_back({timestamp, position});
}

/// That of the picture whose start code has been reached.
std::optional<std::uint64_t> StreamParser::takeTimestamp() {
    std::optional<std::uint64_t> taken;
    // The latest timestamp at or before the start code wins, and earlier ones are dropped. With
    // timestamps at 100 and 180, a code at 200 takes the second and empties the queue, while a
    // code at 150 takes the first and leaves the other.
    while (!_pendingTimestamps.empty() &&
           _pendingTimestamps.front().position <= _units.codePosition()) {
        taken = _pendingTimestamps.front().value;
        _pendingTimestamps.pop_front();
    }
    return taken;
}

StreamParser::StateEnum StreamParser::parse() {
    // User data announced by the previous call stays readable until this one. Likewise, a frame
    // that `showEarly` set aside comes back before the next step.
    if (std::exchange(_userDataIsDue, false)) _userData.clear();
    _frames.showDue();
    switch (_step) {
        case STEP_SEEK_SEQUENCE: return seekSequence();
        case STEP_SEEK_HEADER: return seekHeader();
        case STEP_PICTURE_HEADER: return startPictureHeader();
        case STEP_HEADER: return parseHeader();
        case STEP_HEADER_END: return endHeaderGroup();
        case STEP_SLICE_HEADER: return startSliceHeader();
        case STEP_SLICES: return parseSlices();
        case STEP_END: return parseEndHeader();
    }
    return STATE_NEED_DATA;
}

// The frame being decoded is excluded unless all of it is there.
bool StreamParser::showEarly() {
    return _frames.showEarly(isFrameWhole() ? nullptr : _frames.decoding());
}

StreamParser::StateEnum StreamParser::goOn(StepEnum step) {
    _step = step;
    return STATE_CONTINUE;
}

// Runs on the call after `parseEndHeader`, so the frame shown at the end stays available until
// then.
StreamParser::StateEnum StreamParser::seekSequence() {
    _inSequence = false;
    _gop.reset();
    initializeHeaderState();
    return goOn(STEP_SEEK_HEADER);
}

StreamParser::StateEnum StreamParser::seekHeader() {
    // Without a sequence only a sequence header will do. With one, a group, a picture or the end
    // code serves as well.
    while (_sequence.isSet() ? !endsSlices(_units.code()) : _units.code() != kSequenceCode) {
        if (_units.code() == kPictureCode) takeTimestamp();  // it is passed over with its picture
        if (!_units.next()) return STATE_NEED_DATA;
    }
    _userData.clear();
    if (_units.code() == kSequenceEndCode) return goOn(STEP_END);
    return goOn(_units.code() == kPictureCode ? STEP_PICTURE_HEADER : STEP_HEADER);
}

StreamParser::StateEnum StreamParser::startPictureHeader() {
    // Only a guess after a first field: `endHeaderGroup` checks it once the structure of this
    // picture is known.
    _status = _status == STATE_FIRST_FIELD ? STATE_SECOND_FIELD : STATE_PICTURE;
    // Kept aside, because the frame it belongs to is chosen only in `finalizePictureHeader`.
    _pictureTimestamp = takeTimestamp();
    _picture = Picture();
    // A picture without a display extension keeps the offset of the one before it.
    _picture._displayOffsets.fill(_displayOffset);
    _hooks.pictureStart();
    return goOn(STEP_HEADER);
}

StreamParser::StateEnum StreamParser::parseHeader() {
    do {
        const auto unit = _units.next();
        // The step is unchanged, so the next call goes on with the unit that was incomplete.
        if (!unit) return STATE_NEED_DATA;
        if (!parseUnit(*unit)) return resynchronize();
    } while (continuesHeaderGroup(_units.code()));
    return endHeaderGroup();
}

// May run twice for one header group: when an earlier picture has to come out first, it returns
// and is entered again through `STEP_HEADER_END`.
StreamParser::StateEnum StreamParser::endHeaderGroup() {
    // Frames of another size replace the picture that waits to be shown, so it comes out first.
    if (_status == STATE_NEW_SEQUENCE && _inSequence && hasNewSize()) {
        // This clears the shown frame first, so the second pass finds none and goes on.
        _frames.endSequence();
        if (_frames.showing()) {
            _step = STEP_HEADER_END;
            return STATE_SEQUENCE_END;
        }
    }
    // So does the picture that was due with a frame whose second field is lost.
    if (_status == STATE_SECOND_FIELD && !isSecondField()) {
        // The picture opens a frame of its own. The change of status also keeps the second pass
        // out of this branch.
        _status = STATE_PICTURE;
        if (isEarlierPictureDue()) {
            _step = STEP_HEADER_END;
            return STATE_PICTURE_DONE;
        }
    }
    // Comes before the user data, which may be attached to the frame chosen here.
    if (!finalizeHeaderGroup(_units.code())) return resynchronize();
    handleUserData();
    return _status;
}

bool StreamParser::parseUnit(const UnitReader::Unit& unit) {
    switch (unit.code) {
        case kSequenceCode:
            if (!_nextSequence.parseHeader(unit.bytes, _matrices)) return false;
            _status = STATE_NEW_SEQUENCE;
            _allowedExtensions = VideoDecoder::SEQUENCE_EXTENSION;
            // Offsets do not carry over from one sequence to the next.
            _displayOffset = {};
            return true;
        case kGroupCode:
            if (!_nextGOP.parseHeader(unit.bytes)) return false;
            _status = STATE_GOP;
            return true;
        case kPictureCode:
            if (!_picture.parseHeader(unit.bytes)) return false;
            _matrices.discard();
            _allowedExtensions = VideoDecoder::PICTURE_CODING_EXTENSION;
            return true;
        case kExtensionCode: return parseExtensionHeader(unit.bytes);
        case kUserDataCode: return gatherUserData(unit.bytes);
        default: return false;
    }
}

bool StreamParser::parseExtensionHeader(ByteSpan unit) {
    // The identifier is the upper half of the first byte: 0x8F gives 8, and so bit 1 << 8. An
    // empty unit gives 0, which matches nothing and fails.
    const unsigned extension = unit.empty() ? 0 : 1u << (unit[0] >> 4);
    if (!(_allowedExtensions & extension)) return false;
    // Each extension is accepted once. This matters for the sequence extension, which adds to the
    // header's values.
    _allowedExtensions &= ~extension;
    switch (extension) {
        case VideoDecoder::SEQUENCE_EXTENSION:
            _allowedExtensions = VideoDecoder::SEQUENCE_DISPLAY_EXTENSION;
            return _nextSequence.parseExtension(unit);
        case VideoDecoder::SEQUENCE_DISPLAY_EXTENSION:
            return _nextSequence.parseDisplayExtension(unit);
        case VideoDecoder::PICTURE_CODING_EXTENSION:
            // These are admitted only behind the coding extension. The display extension depends
            // on its flags.
            _allowedExtensions = VideoDecoder::QUANTIZER_MATRIX_EXTENSION |
                                 VideoDecoder::COPYRIGHT_EXTENSION |
                                 VideoDecoder::PICTURE_DISPLAY_EXTENSION;
            return _picture.parseCodingExtension(unit);
        case VideoDecoder::QUANTIZER_MATRIX_EXTENSION: return parseQuantizerMatrixExtension(unit);
        case VideoDecoder::PICTURE_DISPLAY_EXTENSION:
            return _picture.parseDisplayExtension(unit, _sequence.getProgressiveSequenceFlag(),
                                                  _displayOffset);
        default: return extension == VideoDecoder::COPYRIGHT_EXTENSION;
    }
}

bool StreamParser::parseQuantizerMatrixExtension(ByteSpan unit) {
    bytes::BitReader bits(unit);
    bits.skip(4);  // extension_start_code_identifier
    _matrices.readFromExtension(bits);
    return bits.ok();
}

bool StreamParser::gatherUserData(ByteSpan unit) {
    if (_userData.size() + unit.size() > VideoDecoder::BUFFER_SIZE) return false;
    append(_userData, unit);
    append(_userData, kUserDataSeparator);
    if (_status == STATE_NEW_SEQUENCE) _userDataType = VideoDecoder::USER_DATA_SEQUENCE;
    if (_status == STATE_GOP) _userDataType = VideoDecoder::USER_DATA_GOP;
    if (_status == STATE_PICTURE) _userDataType = VideoDecoder::USER_DATA_PICTURE;
    return true;
}

bool StreamParser::continuesHeaderGroup(std::uint8_t code) const {
    // Extensions do not belong to a group header. One that follows it ends the group here, and
    // `finalizeHeaderGroup` then refuses it.
    return code == kUserDataCode || (code == kExtensionCode && _status != STATE_GOP);
}

// Checks that the next code may follow this group, and only then puts the parsed values into
// effect. A picture must be followed by its first slice, or no frame is chosen for it.
bool StreamParser::finalizeHeaderGroup(std::uint8_t code) {
    if (_status == STATE_NEW_SEQUENCE) {
        if (code != kGroupCode && code != kPictureCode) return false;
        finalizeSequenceHeader();
        _step = code == kGroupCode ? STEP_HEADER : STEP_PICTURE_HEADER;
    } else if (_status == STATE_GOP) {
        if (code != kPictureCode) return false;
        finalizeGOPHeader();
        _step = STEP_PICTURE_HEADER;
    } else {
        if (code != kFirstSliceCode || !finalizePictureHeader()) return false;
        _step = STEP_SLICE_HEADER;
    }
    return true;
}

// ISO/IEC 13818-2 clause 6.3.9: both fields of a frame have its temporal reference.
bool StreamParser::isSecondField() const {
    const Frame* frame = _frames.decoding();
    // Top is 1, bottom 2 and frame 3, so only two opposite fields add up to a frame: two top
    // fields give 2.
    return frame && frame->picture.getTemporalReference() == _picture.getTemporalReference() &&
           frame->picture.getStructure() + _picture.getStructure() == Picture::STRUCTURE_FRAME;
}

// True when a reference held from before comes out with this frame. B pictures and low-delay
// references show themselves, and so do not count.
bool StreamParser::isEarlierPictureDue() const {
    return _frames.showing() && _frames.showing() != _frames.decoding();
}

bool StreamParser::hasNewSize() const {
    return Raster::ofFrames(_nextSequence) != Raster::ofFrames(_sequence);
}

void StreamParser::finalizeSequenceHeader() {
    _nextSequence.finalize();
    _matrices.commit();
    // Must precede the comparison: it unsets `_sequence`, so a sequence of another size is not
    // reported as a repeat.
    if (hasNewSize()) initializeHeaderState();
    if (_sequence.isSet() && _sequence.isRepeat(_nextSequence)) _status = STATE_SAME_SEQUENCE;
    // Copied even for a repeat, since `isRepeat` leaves some fields out.
    _sequence = _nextSequence;
    _inSequence = true;
    _gop.reset();
    _frames.clearCurrent();
}

void StreamParser::finalizeGOPHeader() {
    _gop = _nextGOP;
    _frames.clearCurrent();
}

bool StreamParser::finalizePictureHeader() {
    _matrices.commit();
    _secondField = _status == STATE_SECOND_FIELD;
    // A second field goes into the frame of the first; another `startFrame` would rotate the
    // buffers. If memory is short, `decoding()` stays null and the check at the end reports it.
    if (!_secondField) _frames.startFrame(_sequence, _picture);
    Frame* frame = _frames.decoding();
    // The timestamp of a second field counts only when the first had none.
    if (frame && !frame->timestamp) frame->timestamp = _pictureTimestamp;
    return frame != nullptr;
}

void StreamParser::handleUserData() {
    constexpr std::size_t kSeparatorSize = std::size(kUserDataSeparator);
    if (_options.decodeUserData && _userData.size() > kSeparatorSize) {
        // Drops the separator behind the last piece, so that it stands only between pieces.
        _userData.resize(_userData.size() - kSeparatorSize);
        Frame* frame = _frames.decoding();
        // Data of a sequence or group has no frame, as finalizing those clears it, and is handed
        // over at once. With reordering, picture data travels with its frame and comes out in
        // display order.
        if (!frame || !_options.reorderUserData) {
            _userDataIsDue = true;
            return;
        }
        if (!frame->userData.empty()) append(frame->userData, kUserDataSeparator);
        append(frame->userData, _userData);
    }
    _userData.clear();
}

StreamParser::StateEnum StreamParser::startSliceHeader() {
    const bool completesFrame = _secondField || _picture.getStructure() == Picture::STRUCTURE_FRAME;
    // `endPicture` returns this status once the slices are through.
    _status = completesFrame ? STATE_PICTURE_DONE : STATE_FIRST_FIELD;
    _slices.startPicture(_sequence, _picture, _matrices,
                         {.raster = _frames.raster(),
                          .current = _frames.target().planes,
                          .forward = _frames.forwardReference(codingType()).planes,
                          .backward = _frames.backwardReference().planes,
                          .secondField = _secondField});
    return goOn(STEP_SLICES);
}

StreamParser::StateEnum StreamParser::parseSlices() {
    while (!endsSlices(_units.code())) {
        const auto unit = _units.next();
        if (!unit) return STATE_NEED_DATA;
        // Picture code 0 has already ended the loop, so the upper bound is enough to tell a slice.
        if (unit->code <= kLastSliceCode && _options.decodeImages) decodeSlice(*unit);
    }
    return endPicture(_units.code());
}

void StreamParser::decodeSlice(const UnitReader::Unit& slice) {
    // With hardware acceleration only the slice header is read, which supplies the position that
    // the hook needs.
    _slices.decodeSlice(slice.code, slice.bytes, _options.hardwareAcceleration);
    if (_options.hardwareAcceleration) {
        _hooks.handleSlice(slice, _slices.getFirstMacroblockColumn(), _slices.getSliceRow());
    }
}

bool StreamParser::isFrameWhole() {
    // Outside the slices, a frame is incomplete only between its two fields.
    if (_step != STEP_SLICES) return _status != STATE_FIRST_FIELD && _status != STATE_SECOND_FIELD;
    if (_status != STATE_PICTURE_DONE) return false;
    if (!_options.decodeImages) return true;
    // Only the next start code ends the last slice. That is decoded again if more of it comes.
    const UnitReader::Unit slice = _units.unfinished();
    if (slice.code >= kFirstSliceCode && slice.code <= kLastSliceCode) {
        _slices.decodeSlice(slice.code, slice.bytes, false);
    }
    return _slices.isAtEndOfPicture();
}

StreamParser::StateEnum StreamParser::endPicture(std::uint8_t code) {
    _step = code == kPictureCode       ? STEP_PICTURE_HEADER
            : code == kSequenceEndCode ? STEP_END
                                       : STEP_HEADER;
    // Only a picture can bring the second field. Whether the next picture really does is settled
    // in `endHeaderGroup`.
    const bool lacksSecondField = _status == STATE_FIRST_FIELD && code != kPictureCode;
    // Completeness can be judged only if the slices were decoded in full here.
    const bool isDecodedHere = _options.decodeImages && !_options.hardwareAcceleration;
    if (Frame* frame = _frames.decoding(); frame && isDecodedHere) {
        // Adds to the errors already noted, be they from the first field or from the reference a B
        // picture leans on.
        frame->hasErrors |= lacksSecondField || !_slices.isPictureWhole();
    }
    // The frame itself is not reported as done, only an earlier picture that was due with it.
    if (lacksSecondField) return isEarlierPictureDue() ? STATE_PICTURE_DONE : STATE_CONTINUE;
    if (_options.hardwareAcceleration) {
        _hooks.pictureEnd(_sequence, _picture, !_secondField, _matrices.current());
    }
    return _status;
}

// Brings out the last held reference. The state is cleared one step later, in `seekSequence`.
StreamParser::StateEnum StreamParser::parseEndHeader() {
    _frames.endSequence();
    _step = STEP_SEEK_SEQUENCE;
    return STATE_SEQUENCE_END;
}

}  // namespace quarnel::codecs::mpeg2
