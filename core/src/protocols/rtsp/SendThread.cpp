#include "core/src/protocols/rtsp/SendThread.h"

#include <utility>

#include "core/src/base/text/Hex.h"
#include "core/src/protocols/text/Text.h"

namespace quarnel::protocols::rtsp {
namespace {

using namespace std::chrono_literals;

/// How often the end of a sliced file is looked at for more.
constexpr auto kGrowthInterval = 20ms;
/// A thread that is ahead of time sleeps at least this long, and then sends what has come due.
constexpr auto kShortestSleep = 5ms;
/// How many pairs of ports are tried: other programs may hold some.
constexpr int kPortAttempts = 32;

/// The media may end a little after the duration that is described: that is rounded off, and does
/// not count the last picture.
constexpr double kBeyondDuration = 1;
constexpr std::chrono::hours kLongestRange{24 * 365};
/// Decoding begins this much before the place that is sought, or else at another clock's time.
constexpr std::chrono::minutes kLongestLead{1};

/// "12.5", or "0:00:12.5".
double parseTime(std::string_view time) {
    double seconds = 0;
    for (const auto part : text::split(time, ':')) seconds = seconds * 60 + text::toDouble(part);
    return seconds;
}

/// A range of normal play time (RFC 2326 section 3.6), in seconds. A duration of 0 is unknown.
struct Range {
    Range(std::string_view header, double duration) {
        const auto [from, to, found] =
            text::cut(text::findParameter(header, "npt").value_or(""), '-');
        start = parseTime(from);
        if (!to.empty()) {
            end = std::max(parseTime(to), 0.0);
            if (duration > 0) end = std::min(*end, duration);
            start = std::min(start, *end);
        }
    }

    std::string format() const {
        return "npt=" + text::fromDouble(start) + '-' + (end ? text::fromDouble(*end) : "");
    }

    double start = 0;
    std::optional<double> end;
};

Outbox::Ticks toTicks(double seconds) {
    using Seconds = std::chrono::duration<double>;
    return std::chrono::round<Outbox::Ticks>(std::min(Seconds(seconds), Seconds(kLongestRange)));
}

std::string formatPorts(unsigned short rtp, unsigned short rtcp) {
    return std::to_string(rtp) + '-' + std::to_string(rtcp);
}

std::string formatSSRC(std::uint32_t ssrc) {
    std::uint8_t digits[sizeof ssrc];
    bytes::store(digits, ssrc);
    return hex::encode(digits);
}

}  // namespace

SendThread::SendThread(std::string name, std::string localAddress, Server& server)
    : _name(std::move(name)), _localAddress(std::move(localAddress)), _server(server) {}

SendThread::~SendThread() {
    _stopping = true;
    pause();
    waitUntilInactive();
}

bool SendThread::open(const std::string& path) {
    _path = path;
    if (_media.open(path, _server) != Reply::kOK) return false;
    std::list<std::string> names;
    _media.packetizer->getStreams(names);
    for (const std::string& name : names) _streams[name] = nullptr;
    return true;
}

std::optional<std::string> SendThread::setup(const std::string& peerAddress, std::string stream,
                                             std::string_view transport) {
    const std::lock_guard lock(_lock);
    if (stream.empty() && _streams.size() == 1) stream = _streams.begin()->first;
    if (_state != State::Ready || !_streams.contains(stream) ||
        !text::contains(transport, "RTP/AVP") || text::contains(transport, "TCP")) {
        return std::nullopt;
    }

    auto sender = std::make_unique<rtp::Sender>();
    const auto agreed = text::contains(transport, "unicast")
                            ? openUnicast(*sender, peerAddress, transport)
                            : openMulticast(*sender, transport);
    if (!agreed || !_media.packetizer->enableStream(stream)) return std::nullopt;
    _streams[stream] = std::move(sender);
    return agreed;
}

// A "destination" is ignored: it would let a client aim the stream at a third party.
std::optional<std::string> SendThread::openUnicast(rtp::Sender& sender,
                                                   const std::string& peerAddress,
                                                   std::string_view transport) {
    const auto ports = text::findParameter(transport, "client_port");
    if (!ports) return std::nullopt;
    const auto clientRTP = text::toInteger<unsigned short>(*ports);
    const auto clientRTCP = text::toInteger<unsigned short>(text::cut(*ports, '-').after);

    unsigned short rtp, rtcp;
    bool opened = false;
    for (int attempt = 0; attempt < kPortAttempts && !opened; ++attempt) {
        _server.getNextServerRTPPortPair(rtp, rtcp);
        if (clientRTCP == 0) rtcp = 0;
        opened = sender.open(peerAddress, clientRTP, clientRTCP, rtp, rtcp, 0);
    }
    if (!opened) return std::nullopt;
    return "RTP/AVP;unicast;client_port=" + formatPorts(clientRTP, clientRTCP) +
           ";server_port=" + formatPorts(rtp, rtcp) +
           ";ssrc=" + formatSSRC(_media.packetizer->getSSRC());
}

std::optional<std::string> SendThread::openMulticast(rtp::Sender& sender,
                                                     std::string_view transport) {
    const auto hops =
        text::toInteger<unsigned char>(text::findParameter(transport, "ttl").value_or(""));
    std::string group;
    unsigned short rtp, rtcp;
    _server.getMulticastRTPAddress(group);
    _server.getNextMulticastRTPPortPair(rtp, rtcp);
    if (!sender.open(group, rtp, rtcp, 0, 0, hops)) return std::nullopt;
    return "RTP/AVP;multicast;destination=" + group + ";port=" + formatPorts(rtp, rtcp) +
           (hops == 0 ? "" : ";ttl=" + std::to_string(hops));
}

std::optional<SendThread::Playback> SendThread::play(std::string_view header) {
    const std::lock_guard lock(_lock);
    Playback playback;
    // RFC 2326 section 3.6: "now" is where a session has come to.
    const bool isNow = _state != State::Ready && text::findParameter(header, "npt") == "now-";
    if (_hasEnded && _media.file.isAtEnd()) {
        if (isNow) return std::nullopt;
        // Section 10.5: only a session that was paused goes on from where it is.
        if (header.empty()) header = "npt=0-";
    }
    if (header.empty() || isNow) {
        playback.rtpInfo = describeStreams(std::nullopt);
        if (_rangeEnd) *_rangeEnd -= _outbox.getDueTime();
    } else {
        const double duration = _media.packetizer->getDuration();  // The file may have grown.
        const Range range(header, duration);
        std::uint64_t offset = 0;
        const bool isBeyondEnd = duration > 0 && range.start > duration + kBeyondDuration;
        if (isBeyondEnd ||
            (range.start != 0 && !_media.packetizer->getStartTimeOffset(offset, range.start))) {
            return std::nullopt;
        }
        _rangeEnd.reset();
        // A player would join half a picture to the one after the jump.
        for (std::size_t left = _outbox.countUnfinished(); left > 0; --left) send();
        playback = {range.format(), describeStreams(range.start)};
        seek(offset);
        // The last picture lasts beyond the duration, to which players like to ask for all.
        if (range.end && (duration <= 0 || *range.end < duration)) {
            _rangeEnd = toTicks(*range.end - range.start);
            _unmatchedStart = range.start;
        }
    }
    _state = State::Playing;
    _hasEnded = false;
    _playStart = _due = Clock::now();
    _outbox.restart();
    _changed.notify_one();
    return playback;
}

// RFC 2326 section 12.33.
std::string SendThread::describeStreams(std::optional<double> start) {
    unsigned short port = 0;
    _server.getServerPort(port);
    const std::string url = "rtsp://" + _localAddress + ':' + std::to_string(port) + '/' + _path;

    std::string entries;
    for (const auto& [name, sender] : _streams) {
        std::uint16_t number;
        if (!_media.packetizer->getSequenceNumber(number, name)) continue;
        number = _sequenceNumbers.try_emplace(name, number).first->second;
        if (!entries.empty()) entries += ',';
        entries += "url=" + url + '/' + name + ";seq=" + std::to_string(number);
        if (std::uint32_t time; start && _media.packetizer->getRTPTime(time, name, *start)) {
            entries += ";rtptime=" + std::to_string(time);
        }
    }
    return entries;
}

void SendThread::seek(std::uint64_t offset) {
    _media.file.seek(offset);
    _media.packetizer->reset();
    _outbox.clear();
}

void SendThread::pause() {
    const std::lock_guard lock(_lock);
    _state = State::Paused;
    _changed.notify_one();
}

SendThread::State SendThread::getState() {
    const std::lock_guard lock(_lock);
    return _state;
}

bool SendThread::isStreamSetUp(const std::string& stream) {
    const std::lock_guard lock(_lock);
    const auto found = _streams.find(stream);
    return found != _streams.end() && found->second;
}

void SendThread::run() {
    for (;;) {
        std::unique_lock lock(_lock);
        if (_stopping) return;
        const Clock::time_point now = Clock::now();
        if (_state != State::Playing) {
            _changed.wait(lock);
        } else if (now < _due) {
            _changed.wait_until(lock, std::max(_due, now + kShortestSleep));
        } else if (_outbox.isGathering()) {
            gather();
        } else {
            send();
        }
    }
}

void SendThread::gather() {
    Outbox::Item& item = _outbox.prepare();
    const auto status = _media.packetizer->packetize(item.packet, item.stream);
    if (status != rtp::MediaPacketizer::PACKET_READY) return readMore();
    // The outbox counts from there too.
    const bool tellsTime = item.packet.getTimestamp() != 0;
    if (_rangeEnd && _unmatchedStart && tellsTime) matchRange(item);
    _outbox.add();
}

/// Counts the range's end from the first packet with a time, which is rarely that of its start.
void SendThread::matchRange(const Outbox::Item& first) {
    const double start = *std::exchange(_unmatchedStart, std::nullopt);
    std::uint32_t time;
    if (!_media.packetizer->getRTPTime(time, first.stream, start)) return;
    const Outbox::Ticks lead(static_cast<std::int32_t>(time - first.packet.getTimestamp()));
    if (std::chrono::abs(lead) <= kLongestLead) *_rangeEnd += lead;
}

void SendThread::send() {
    // The picture at the end is sent too, since those that are shown before it can follow it.
    if (_rangeEnd && _outbox.getPeriodBegin() >= *_rangeEnd && _outbox.isPeriodOver()) {
        _rangeEnd.reset();
        _state = State::Paused;
        return;
    }
    auto& [payload, packet, stream] = _outbox.take();
    // Packets that a seek has dropped leave no gap in the numbers.
    auto& number = _sequenceNumbers.try_emplace(stream, packet.getSequenceNumber()).first->second;
    packet.setSequenceNumber(number++);
    if (const auto& sender = _streams[stream]) sender->send(packet);
    _due = _playStart + std::chrono::ceil<Clock::duration>(_outbox.getDueTime());
}

void SendThread::readMore() {
    rtp::MediaPacketizer& packetizer = *_media.packetizer;
    if (const rtp::ByteSpan chunk = _media.file.readChunk(); !chunk.empty()) {
        if (std::exchange(_isFlushed, false)) packetizer.resume();
        packetizer.read(chunk.data(), static_cast<unsigned int>(chunk.size()));
    } else if (!_media.file.isSliced() && !std::exchange(_isFlushed, true)) {
        packetizer.flush();
    } else if (!_outbox.isEmpty()) {
        _outbox.close();
    } else if (_media.file.isSliced()) {
        _due = Clock::now() + kGrowthInterval;
    } else {
        _state = State::Paused;
        _hasEnded = true;
    }
}

}  // namespace quarnel::protocols::rtsp
