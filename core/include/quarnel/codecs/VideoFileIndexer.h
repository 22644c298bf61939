#pragma once

#include <atomic>

#include "quarnel/codecs/mpeg2/systems/SystemUtilities.h"

namespace quarnel::codecs {

class MovingVideo;
class StartCodeScanner;

/// What `mpeg2::VideoUtilities` and `h264::VideoUtilities` have in common: they answer questions
/// about a video file without decoding it. The file, plain or sliced, holds an elementary stream,
/// or a transport or program stream that carries one.
///
/// An access point is a sequence header or a sequence parameter set. Offsets are those of a start
/// code or, in a transport or program stream, of the PES packet in which it begins. Each question
/// opens the file anew, and is false before `initialize`. One thread at a time may ask.
class QUARNEL_API VideoFileIndexer : public Serial {
public:
    using DirectionEnum = codecs::DirectionEnum;
    using SystemTypeEnum = mpeg2::SystemUtilities::SystemTypeEnum;

    /// The step in which an elementary stream is scanned, and so in which `getCurrentOffset` moves.
    static constexpr int BUFFER_LENGTH = 2048;

    /// `sliced` says that the name is that of a `SlicedFile`.
    bool initialize(const std::string& filename, bool sliced);
    /// For a transport stream with several videos, of which the form above takes the earliest.
    bool initialize(const std::string& filename, bool sliced, unsigned short videoPID);
    bool isInitialized() const { return _initialized; }
    void reset();

    std::string getFilename() const { return _filename; }
    bool isSlicedFile() const { return _sliced; }
    bool isVideoElementaryStream() const { return _elementary; }
    /// Has no meaning for an elementary stream.
    SystemTypeEnum getSystemType() const { return _systemType; }

    /// The first access point at or after `from`.
    bool getNextAccessPoint(std::uint64_t& offset, std::uint64_t from);
    /// The one before that, or the last of the file.
    bool getPreviousAccessPoint(std::uint64_t& offset, std::uint64_t from);

    /// How far the running scan has got. May be called from any thread.
    std::uint64_t getCurrentOffset() const { return _currentOffset; }
    /// Makes the running question, but no later one, false. May be called from any thread.
    void abort() { _aborted = true; }

    /// The form holds all that was found, so that the file need not be scanned again.
    bool serialize(Serializer& serializer) const override;
    bool deserialize(Deserializer& deserializer) override;
    /// For a file that has moved.
    bool deserialize(Deserializer& deserializer, const std::string& filename, bool sliced);

protected:
    /// Starts a question: forgets an earlier abort. False when not initialised.
    bool begin();
    bool isAborted() const { return _aborted; }

    /// Gives up to `lookahead` bytes after each start code. Offsets beyond the file mean its end.
    StartCodeScanner scan(std::uint64_t from, DirectionEnum direction, std::size_t lookahead);

    bool writeContainer(Serializer& serializer) const;
    bool readContainer(Deserializer& deserializer);

private:
    virtual bool isAccessPoint(std::uint8_t code) const = 0;
    /// Whether a zero byte before a start code belongs to it.
    virtual bool hasLongStartCodes() const = 0;

    /// What the subclass learns from the file, and how it stores and forgets that.
    virtual bool examine() = 0;
    virtual bool writeFindings(Serializer& serializer) const = 0;
    virtual bool readFindings(Deserializer& deserializer) = 0;
    virtual void forgetFindings() = 0;

    bool open(const std::string& filename, bool sliced);
    bool findAccessPoint(std::uint64_t& offset, std::uint64_t from, DirectionEnum direction);

    bool _initialized = false;
    std::string _filename;
    bool _sliced = false;
    bool _elementary = false;
    SystemTypeEnum _systemType = SystemTypeEnum::TRANSPORT_STREAM;
    unsigned short _videoPID = 0;
    std::shared_ptr<MovingVideo> _movingVideo;
    std::atomic<std::uint64_t> _currentOffset = 0;
    std::atomic<bool> _aborted = false;
};

}  // namespace quarnel::codecs
