#pragma once

#include <deque>
#include <memory>
#include <span>

#include "quarnel/protocols/rtp/MediaPacketizer.h"

namespace quarnel::protocols::rtp {

class UnitQueue;

/// What the packetizers of one video elementary stream have in common. They send nothing before
/// the first access point, and mark the last packet of each picture.
class QUARNEL_API VideoPacketizer : public MediaPacketizer {
public:
    static inline const std::string STREAM_NAME = "quarnel1";

    ~VideoPacketizer() override;

    bool isInitialized() const override { return _source != Source::Missing; }
    bool initialize(Buffer& start, std::uint16_t sequenceNumber) override;
    bool initialize(const std::string& filename, bool sliced,
                    std::uint16_t sequenceNumber) override;

    std::uint32_t getSSRC() override { return _ssrc; }
    bool getSequenceNumber(std::uint16_t& number, const std::string& stream) override;
    bool getStreams(std::list<std::string>& names) override;
    bool enableStream(const std::string& name) override;

    bool read(Buffer& data, unsigned int length) override;
    bool read(const unsigned char* data, unsigned int length) override;
    void setTimestamp(std::uint32_t timestamp) override;
    ProcessStatusEnum packetize(RTPPacket& packet, std::string& stream) override;

    void flush() override { _flushed = true; }
    void resume() override { _flushed = false; }
    void reset() override;

protected:
    /// A packet's contents, as the payload format decides them.
    struct Payload {
        std::vector<std::uint8_t> bytes;
        bool holdsSlice = false;
        bool endsPicture = false;
    };

    VideoPacketizer(std::uint32_t ssrc, std::uint8_t payloadType, std::unique_ptr<UnitQueue> units);

    /// A file's timestamps are derived from its pictures; otherwise they are the caller's, from
    /// which pictures without one go on.
    bool hasFile() const { return _source == Source::File; }
    bool isFlushed() const { return _flushed; }

    std::uint32_t _timestamp = 0;  ///< That which is derived from the picture.

private:
    enum class Source { Missing, Buffer, File };

    struct GivenTimestamp {
        std::uint32_t value;
        std::uint64_t position;  ///< Where the input ended when it was given.
        bool isUsed = false;
    };

    virtual bool examine(Buffer& start) = 0;
    virtual bool examine(const std::string& filename, bool sliced) = 0;
    virtual bool isAccessPoint(std::span<const std::uint8_t> unit) const = 0;
    /// Takes from the front of `units`, where the first is followed by another or by the end of the
    /// stream. False when it takes more of them to decide.
    virtual bool makePayload(Payload& payload, UnitQueue& units) = 0;

    bool hasUnitToSend();
    void beginPicture(std::uint64_t position);
    void finishPicture();

    std::uint32_t _ssrc;
    std::uint8_t _payloadType;
    Source _source = Source::Missing;
    bool _enabled = false;
    bool _flushed = false;
    bool _awaitsAccessPoint = true;
    std::uint16_t _sequenceNumber = 0;
    std::deque<GivenTimestamp> _givenTimestamps;
    std::uint32_t _shift = 0;         ///< From a derived timestamp to that of the caller.
    std::uint64_t _pictureBegin = 0;  ///< In the input.
    bool _isBetweenPictures = false;  ///< The next picture's timestamp has yet to come up.
    std::unique_ptr<UnitQueue> _units;
    Payload _payload;
};

}  // namespace quarnel::protocols::rtp
