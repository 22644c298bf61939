#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "core/src/codecs/h264/SliceReader.h"
#include "core/src/vision/VideoTimes.h"
#include "libs/avc/PictureOrder.h"

namespace quarnel::vision {

/// The frames of a video in the order in which they are shown, also those without a time.
class FrameWalk {
public:
    struct Frame {
        std::optional<std::uint64_t> time = {};  ///< When it is shown, if its packet says so.
        std::int64_t fields = 2;                 ///< For how long: film on television repeats some.
        bool isSettled = false;  ///< Whatever is added to the file, none comes before it.
        bool isLeading = false;  ///< Shown before the first, it leans on what came before that.
    };

    /// Gives the frames from the next sequence header or sequence parameter set on. The times are
    /// borrowed.
    FrameWalk(const VideoTimes& times, ByteRange range);

    std::optional<Frame> next();

private:
    struct Decoded {
        Frame frame;
        std::int64_t place;                 ///< Rises in the order in which they are shown.
        std::optional<std::int64_t> shown;  ///< When that is, in fields, if the stream says so.
        std::int64_t number = 0;  ///< As the stream counts the frames in that order, if it does.
    };
    struct Timing {
        int fields = 2;
        std::optional<std::int64_t> shown = {};
    };

    void readMPEG2(const codecs::StartCode& unit);
    void readMPEG2Extension(codecs::ByteSpan unit);
    void readH264(const codecs::StartCode& unit);
    Timing readTiming(const std::optional<codecs::Bytes>& message);
    bool isSecondField(int picture);
    std::optional<std::uint64_t> takeTime(const codecs::StartCode& beginning);
    void add(Decoded picture);
    std::int64_t fieldsBetween(const Decoded& first, const Decoded& second);

    const VideoTimes& _times;
    std::uint64_t _end;
    codecs::StartCodeScanner _scanner;
    codecs::h264::SliceReader _slices;
    avc::PictureOrder _order;
    std::optional<std::int64_t> _firstPlace;
    std::deque<Decoded> _waiting;  ///< In the order in which they are shown.
    std::optional<avc::SlicedPicture> _lastPicture;
    std::int64_t _references = 0;  ///< In MPEG-2; in H.264, the pictures that begin anew.
    std::int64_t _lastPlace = 0;   ///< Of the last MPEG-2 picture.
    std::int64_t _groupStart = 0;  ///< The number of the first picture that an MPEG-2 group shows.
    std::int64_t _lastNumber = 0;  ///< Of the last reference, which a group shows last.
    std::int64_t _numbersPerFrame;
    bool _hasBegun = false;
    bool _isProgressive = false;
    std::optional<codecs::Bytes> _timing;         ///< Of the next H.264 picture.
    std::optional<codecs::StartCode> _beginning;  ///< Where and when that begins, if it has.
    bool _beginsPeriod = false;                   ///< Whether a buffering period begins with it.
    std::int64_t _period = 0;                     ///< When the last one began, in fields.
    std::optional<int> _firstField;  ///< The number of a picture that lacks its second.
    std::optional<std::uint64_t> _lastOffset;
};

}  // namespace quarnel::vision
