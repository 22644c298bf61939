#pragma once

#include "plugins/libav/decoding/ForwardPlayer.h"

namespace quarnel::plugins {

/// Decodes a stream from its end, one group of pictures at a time. A group runs from a sequence
/// header that leads to a key picture up to the next such header.
class ReversePlayer {
public:
    /// Both are borrowed.
    ReversePlayer(const StreamSyntax& syntax, const DecoderOptions& options)
        : _syntax(syntax), _options(options) {}

    /// `chunk` ends where the one before it began.
    void prepend(ByteSpan chunk);

    /// Moves to the group before the current one and returns its number of pictures. Empty when
    /// more input is needed.
    std::optional<unsigned int> findGroup();
    /// Has `previous` give out the pictures of the current group, or only its first.
    void play(bool firstOnly);
    /// Empty when the group is used up.
    std::optional<DecodedPicture> previous();

private:
    struct Group {
        Bytes bytes;
        unsigned int pictures = 0;
        std::size_t endLength = 0;  ///< Of what lies behind the first byte of its last picture.
        UnitRole firstPicture = UnitRole::DependentPicture;
    };

    /// True when the unit at `position` begins the group being gathered.
    bool noteUnit(std::size_t position);
    void decodeLastUnplayed();

    const StreamSyntax& _syntax;
    const DecoderOptions& _options;

    std::deque<std::uint8_t> _input;
    std::size_t _unscanned = 0;  ///< No start code before this position of the input is noted yet.
    Group _gathered;
    Group _current;
    Group _later;

    std::size_t _unplayed = 0;  ///< Pictures of the group, in display order, before `_decoded`.
    std::deque<DecodedPicture> _decoded;
};

}  // namespace quarnel::plugins
