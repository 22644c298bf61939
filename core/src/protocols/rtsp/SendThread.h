#pragma once

#include <chrono>
#include <condition_variable>
#include <map>

#include "core/src/protocols/rtsp/Media.h"
#include "core/src/protocols/rtsp/Outbox.h"
#include "core/src/protocols/rtsp/ServerThread.h"
#include "quarnel/protocols/rtp/Sender.h"

namespace quarnel::protocols::rtsp {

/// One session: a file, the transports of its streams, and the thread that sends its packets at the
/// pace of their timestamps. All public operations are for the thread of its connection.
class SendThread final : public ServerThread {
public:
    enum class State { Ready = 0, Playing = 1, Paused = 2 };

    /// The values of the headers that answer PLAY; either may be empty.
    struct Playback {
        std::string range;
        std::string rtpInfo;
    };

    SendThread(std::string name, std::string localAddress, Server& server);
    ~SendThread() override;

    /// Comes before `start`.
    bool open(const std::string& path);
    /// Answers a Transport header with the one agreed. An empty `stream` stands for the only one.
    std::optional<std::string> setup(const std::string& peerAddress, std::string stream,
                                     std::string_view transport);
    /// Goes on from the start of `range` or, if that is empty, from where it is, which at the end
    /// of the file is its beginning. The session pauses at the end of the range. Nothing changes,
    /// and nothing is given, when the media cannot start there.
    std::optional<Playback> play(std::string_view range);
    void pause();

    State getState();
    const std::string& getSessionName() const { return _name; }
    const std::string& getPath() const { return _path; }
    bool isStreamSetUp(const std::string& stream);

private:
    using Clock = std::chrono::steady_clock;

    std::optional<std::string> openUnicast(rtp::Sender& sender, const std::string& peerAddress,
                                           std::string_view transport);
    std::optional<std::string> openMulticast(rtp::Sender& sender, std::string_view transport);
    std::string describeStreams(std::optional<double> start);

    void run() override;
    void gather();
    void matchRange(const Outbox::Item& first);
    void send();
    void seek(std::uint64_t offset);
    void readMore();

    const std::string _name;
    const std::string _localAddress;
    Server& _server;
    std::string _path;

    std::mutex _lock;  ///< Guards all that follows.
    std::condition_variable _changed;
    State _state = State::Ready;
    Media _media;
    bool _isFlushed = false;
    bool _hasEnded = false;  ///< All of a plain file has been played.
    std::map<std::string, std::unique_ptr<rtp::Sender>> _streams;  ///< Null until set up.
    /// Of the next packet that leaves; the packetizer is ahead by those in the outbox.
    std::map<std::string, std::uint16_t> _sequenceNumbers;

    Clock::time_point _playStart;
    Clock::time_point _due;  ///< When to send again.
    Outbox _outbox;
    std::optional<Outbox::Ticks> _rangeEnd;  ///< Counts like the outbox's times.
    std::optional<double> _unmatchedStart;   ///< Until the first packet is there.
};

}  // namespace quarnel::protocols::rtsp
