#pragma once

#include "plugins/libav/decoding/FrameWriter.h"
#include "plugins/libav/decoding/ReversePlayer.h"
#include "quarnel/codecs/DirectionEnum.h"

namespace quarnel::plugins {

/// The working part of a `StreamDecoder`: it takes turns between input and pictures, and decides
/// which pictures are skipped. Running out of memory resets it.
class Playback {
public:
    /// What survives `reset`.
    struct Settings : DecoderOptions {
        codecs::DirectionEnum direction = codecs::DirectionEnum::FORWARD;
        bool scanInReverse = true;
        bool returnOnSkippedFrames = false;
    };

    struct Skipping {
        unsigned int wanted = 0;    ///< Between two pictures that are delivered.
        unsigned int counted = 0;   ///< Since the last that was delivered.
        unsigned int reported = 0;  ///< Before the current picture.
        bool currentSkipped = false;
    };

    Settings settings;
    Skipping skipping;

    explicit Playback(std::unique_ptr<StreamSyntax> syntax) : _syntax(std::move(syntax)) {}

    bool isReversed() const { return settings.direction == codecs::DirectionEnum::REVERSE; }
    /// Whether input waits to be decoded, and more is refused.
    bool isBusy() const { return _busy; }

    bool read(ByteSpan chunk);
    bool flush();
    bool setTimestamp(std::uint64_t timestamp);
    /// Drops the claim of the input that waits, so that more can be read.
    void abandonInput() { _busy = false; }
    void reset();

    /// Makes the next picture, skipped or not, the current one. False when more input is needed.
    bool step();
    /// Whether the caller is to hear of the current picture.
    bool isReported() const;
    /// Writes the current picture unless it is skipped. A failure resets.
    bool deliver(Image& image);

    const DecodedPicture& current() const { return _current; }
    /// Of the current picture or, before the first, of the headers seen; null before those.
    std::shared_ptr<const PictureInfo> info() const;

private:
    template <class Work>
    bool resetUnless(Work work);

    ForwardPlayer& forwardPlayer();
    std::optional<DecodedPicture> nextInReverse();
    void countPicture();

    std::unique_ptr<StreamSyntax> _syntax;
    std::optional<ForwardPlayer> _forward;
    std::optional<ReversePlayer> _reverse;
    FrameWriter _writer;
    DecodedPicture _current;
    bool _busy = false;
};

}  // namespace quarnel::plugins
