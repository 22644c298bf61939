#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <set>

#include "core/src/codecs/pictures/PictureHeaders.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"

namespace quarnel::codecs {

/// Knows what a loss of packets has done to the pictures of a stream: which are damaged or lean on
/// damaged ones, and where a decoder would show others out of order, or lean on wrong ones.
///
///     if (pictures.follow(packet, offset, time, isAfterLoss)) {
///         endVideo(decoder);  // and take the last pictures
///         pictures.cross(decoder);
///     }
///     decoder.read(...);
class PictureWatch {
public:
    /// An access point, and the picture from which all are right when decoding begins there.
    struct Recovery {
        std::uint64_t time = 0;    ///< When that is shown.
        std::uint64_t offset = 0;  ///< Of the access point.
        std::uint64_t end = 0;     ///< Of the picture.
    };
    /// Gives the next one at or after an offset.
    using FindWhole = std::function<std::optional<Recovery>(std::uint64_t offset)>;

    /// Without `findWhole` no picture counts as damaged.
    explicit PictureWatch(VideoCodec codec, FindWhole findWhole = {})
        : _codec(codec), _findWhole(std::move(findWhole)), _headers(codec) {}

    /// To be told of each packet in order, with the time of the picture that begins in it if that
    /// is not the packet's own. Whether it comes after a gap that the decoder has to cross.
    bool follow(const mpeg2::PESPacket& packet, std::uint64_t offset,
                std::optional<std::uint64_t> time, bool isAfterLoss);
    /// Prepares the decoder, which has given all that it held, for the packet after the gap.
    void cross(VideoDecoder& decoder);

    /// To be asked about each picture as it is shown. `hasErrors` is what the decoder says of it.
    bool isDamaged(std::uint64_t time, bool hasErrors);

private:
    struct Picture {
        PictureHeader header;
        std::uint64_t time;
        std::uint64_t decoded;
        std::uint64_t offset;
    };
    /// How far pictures have been apart of late.
    class Spacing {
    public:
        bool admits(std::int64_t step) const { return _longest == 0 || 2 * step < 3 * _longest; }
        void add(std::int64_t step) { _longest = std::max(step, _longest - _longest / 8); }

    private:
        std::int64_t _longest = 0;
    };

    void addUntimed(const PictureHeader& header);
    void wait(const mpeg2::PESPacket& packet, std::uint64_t offset, std::uint64_t time);
    void addWaiting(const PictureHeader& header);
    void add(const Picture& picture);
    bool isShownLast(const Picture& picture) const;
    bool isOutOfPlace(const Picture& picture) const;
    void notePlace(const PictureHeader& header);
    void awaitWhole(std::uint64_t offset);
    Recovery nextWhole(std::uint64_t offset) const;
    void noteDamage(std::uint64_t time);
    void noteError(std::uint64_t time);

    VideoCodec _codec;
    FindWhole _findWhole;
    PictureHeaders _headers;
    bool _hasBegun = false;
    std::optional<Picture> _waiting;  ///< For its header.
    std::optional<Picture> _last;
    std::deque<Picture> _recent;  ///< Those that may be yet to be shown, and a few more.
    std::optional<std::uint64_t> _lastReference;  ///< When it is shown.
    std::optional<int> _referencePlace;           ///< Of the last one.
    std::optional<int> _shownPlace;  ///< In MPEG-2, of the picture that is shown last so far.
    int _referenceStep = 1;          ///< Between the places of the last two.
    bool _hasBidirectional = false;  ///< Pictures that are shown before the last reference.
    Spacing _pictures;
    Spacing _references;
    bool _hasLost = false;
    bool _followsGap = false;
    Recovery _whole;                   ///< The end of the damage that was found last.
    std::set<std::uint64_t> _damaged;  ///< The times of pictures that are yet to be shown.
    std::uint64_t _forgotten = 0;      ///< Those before were taken from them.
};

}  // namespace quarnel::codecs
