#pragma once

#include <deque>
#include <optional>

#include "core/src/codecs/mpeg2/video/slices/SliceDecoder.h"
#include "core/src/codecs/mpeg2/video/stream/FrameStore.h"
#include "core/src/codecs/mpeg2/video/stream/UnitReader.h"
#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"

namespace quarnel::codecs::mpeg2 {

/// Follows the syntax of a video stream and has its pictures decoded. It can stop anywhere for
/// more input. After a header that is damaged or out of place it resumes at the next picture,
/// group or sequence.
///
/// A header, its extensions and its user data form a header group, which takes effect as a whole.
class StreamParser {
public:
    /// What `parse` has just completed.
    enum StateEnum {
        STATE_NEED_DATA = 0,
        STATE_NEW_SEQUENCE = 1,
        STATE_SAME_SEQUENCE = 2,
        STATE_GOP = 3,
        STATE_PICTURE = 4,       ///< The header group of a frame or first field.
        STATE_FIRST_FIELD = 5,   ///< The slices of a first field.
        STATE_SECOND_FIELD = 6,  ///< The header group of a second field.
        STATE_PICTURE_DONE = 7,
        STATE_SEQUENCE_END = 9,
        STATE_CONTINUE = 10,  ///< Nothing yet.
    };

    struct Options {
        bool decodeImages = true;
        bool decodeUserData = false;
        bool reorderUserData = true;
        bool hardwareAcceleration = false;
    };

    /// See the like-named members of `VideoDecoder`.
    class Hooks {
    public:
        virtual ~Hooks() = default;
        virtual void stateReset() = 0;
        virtual void pictureStart() = 0;
        virtual void handleSlice(const UnitReader::Unit& slice, unsigned column, unsigned row) = 0;
        virtual void pictureEnd(Sequence& sequence, Picture& picture, bool firstField,
                                QuantizerMatrices::Matrix* matrices) = 0;
    };

    /// Borrows all of them. The members that allocate throw `std::bad_alloc`.
    StreamParser(IDCT& idct, const MotionCompensator& compensator, const Options& options,
                 Hooks& hooks);

    /// Waits for a new stream.
    void reset();
    /// Waits for another place in the same stream, keeping the frame buffers.
    void rewind();

    void setInput(ByteSpan chunk) { _units.setInput(chunk); }
    void setInput(Buffer& source, unsigned length) { _units.setInput(source, length); }
    /// For the first picture that begins in the input that `parse` has not looked at yet.
    void setTimestamp(std::uint64_t timestamp);
    StateEnum parse();
    /// When `parse` needs data: shows the next whole frame that is held back, until it is called
    /// again. False when there is none.
    bool showEarly();

    /// Null where there is none.
    const Sequence* sequence() const { return _inSequence ? &_sequence : nullptr; }
    const GOP* gop() const { return _gop ? &*_gop : nullptr; }
    const FrameStore& frames() const { return _frames; }
    /// Of the frame or field parsed last.
    Picture::CodingTypeEnum codingType() const { return _picture.getCodingType(); }

    /// That of the header group just completed, unless it went to its frame.
    ByteSpan userData() const { return _userDataIsDue ? ByteSpan(_userData) : ByteSpan(); }
    VideoDecoder::UserDataTypeEnum userDataType() const { return _userDataType; }

private:
    enum StepEnum {
        STEP_SLICES = 0,
        STEP_SEEK_HEADER = 2,
        STEP_SEEK_SEQUENCE = 3,
        STEP_PICTURE_HEADER = 4,
        STEP_SLICE_HEADER = 5,
        STEP_HEADER = 6,
        STEP_END = 7,
        STEP_HEADER_END = 8,
    };

    // The steps.
    StateEnum seekSequence();
    StateEnum seekHeader();
    StateEnum startPictureHeader();
    StateEnum parseHeader();
    StateEnum endHeaderGroup();
    StateEnum startSliceHeader();
    StateEnum parseSlices();
    StateEnum parseEndHeader();

    std::optional<std::uint64_t> takeTimestamp();

    StateEnum goOn(StepEnum step);
    StateEnum resynchronize() { return goOn(STEP_SEEK_HEADER); }
    void initializeHeaderState();

    bool parseUnit(const UnitReader::Unit& unit);
    bool parseExtensionHeader(ByteSpan unit);
    bool parseQuantizerMatrixExtension(ByteSpan unit);
    bool gatherUserData(ByteSpan unit);
    bool continuesHeaderGroup(std::uint8_t code) const;
    /// False when `code` may not follow the group.
    bool finalizeHeaderGroup(std::uint8_t code);
    /// Whether the picture just parsed belongs to the frame whose first field came before it.
    bool isSecondField() const;
    /// Whether the picture to show now is not the one being decoded.
    bool isEarlierPictureDue() const;
    bool hasNewSize() const;
    void finalizeSequenceHeader();
    void finalizeGOPHeader();
    bool finalizePictureHeader();
    void handleUserData();

    void decodeSlice(const UnitReader::Unit& slice);
    /// Whether the input ends behind the last macroblock of a frame.
    bool isFrameWhole();
    StateEnum endPicture(std::uint8_t code);

    const Options& _options;
    Hooks& _hooks;
    UnitReader _units;
    QuantizerMatrices _matrices;
    SliceDecoder _slices;
    FrameStore _frames;

    StepEnum _step = STEP_SEEK_HEADER;
    StateEnum _status = STATE_CONTINUE;  ///< The header group or the slices under way.
    unsigned _allowedExtensions = 0;

    Sequence _nextSequence;
    Sequence _sequence;
    bool _inSequence = false;
    GOP _nextGOP;
    std::optional<GOP> _gop;
    Picture _picture;
    bool _secondField = false;
    Picture::DisplayOffset _displayOffset;

    struct Timestamp {
        std::uint64_t value;
        std::uint64_t position;  ///< From which on the picture begins.
    };
    /// The last two, as the start code of a picture may lie across the end of a chunk.
    std::deque<Timestamp> _pendingTimestamps;
    std::optional<std::uint64_t> _pictureTimestamp;

    Bytes _userData;  ///< While it is gathered, each unit is followed by a start code prefix.
    bool _userDataIsDue = false;
    VideoDecoder::UserDataTypeEnum _userDataType = VideoDecoder::USER_DATA_SEQUENCE;
};

}  // namespace quarnel::codecs::mpeg2
