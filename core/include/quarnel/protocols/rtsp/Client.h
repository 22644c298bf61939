#pragma once

#include <cstdint>
#include <iosfwd>
#include <list>
#include <map>
#include <string>
#include <utility>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/Socket.h"

namespace quarnel::protocols::rtsp {

/// A blocking RTSP 1.0 client (RFC 2326) on one TCP connection. It only controls a session: the
/// media arrive at an `rtp::Receiver` that the application opens. For one thread at a time.
///
/// A request is true for a status from 200 to 299; the status and headers hold any other reply too.
/// One whose URL, session or range holds a line break is refused unsent.
class QUARNEL_API Client {
public:
    /// Every line of a reply must be shorter than this.
    static constexpr unsigned int BUFFER_LENGTH = 16384;
    /// A reply with a longer body, or more lines before it, fails.
    static constexpr unsigned int MAXIMUM_BODY_LENGTH = 4 << 20;
    static constexpr unsigned int MAXIMUM_HEADER_LINES = 256;

    /// The code, 0 without a reply, and its reason.
    using StatusLine = std::pair<unsigned int, std::string>;
    /// By their names as received; of a repeated header, the last.
    using Headers = std::map<std::string, std::string>;

    /// Looks a header up without regard to case.
    static bool getValue(std::string& value, const std::string& name, const Headers& headers);

    bool initialize() { return _initialized = true; }
    bool isInitialized() const { return _initialized; }

    /// With 0 milliseconds it waits as long as the system does.
    bool open(const std::string& host, unsigned short port, unsigned int milliseconds);
    /// Stays true after the server has hung up: only the next request tells.
    bool isOpen() const { return _socket.isValid(); }
    void close() { _socket.close(); }

    /// Borrowed, or null. It gets all that is sent and received.
    void setStream(std::ostream* trace) { _trace = trace; }
    /// The longest single wait of a request; 20 seconds at first.
    void setTimeout(unsigned int milliseconds) { _timeout = milliseconds; }

    bool options(const std::string& url, std::list<std::string>& methods, StatusLine& status,
                 Headers& headers);
    bool describe(const std::string& url, StatusLine& status, Headers& headers, Buffer& body);

    /// Starts a session. The client ports are proposed and then set to those agreed or, for
    /// multicast, to those of the group `destination`. Server ports and SSRC are 0 when not told.
    bool setup(const std::string& url, bool multicast, std::string& session,
               std::string& destination, unsigned short& clientRTPPort,
               unsigned short& clientRTCPPort, unsigned short& serverRTPPort,
               unsigned short& serverRTCPPort, std::uint64_t& ssrc, StatusLine& status,
               Headers& headers);
    /// The same, with RTCP on the port after `clientPort`.
    bool setup(const std::string& url, bool multicast, std::string& session,
               std::string& destination, unsigned short& clientPort, std::uint64_t& ssrc,
               StatusLine& status, Headers& headers);

    /// `range` is a text such as "npt=10-", or empty.
    bool play(const std::string& url, const std::string& session, const std::string& range,
              StatusLine& status, Headers& headers);
    bool pause(const std::string& url, const std::string& session, const std::string& range,
               StatusLine& status, Headers& headers);
    bool teardown(const std::string& url, const std::string& session, StatusLine& status,
                  Headers& headers);

private:
    /// `lines` are the headers that follow CSeq.
    bool sendCommand(StatusLine& status, Headers& headers, Buffer& body, const std::string& method,
                     const std::string& url, const std::list<std::string>& lines = {});
    bool control(const std::string& method, const std::string& url, const std::string& session,
                 const std::string& range, StatusLine& status, Headers& headers);

    bool _initialized = false;
    unsigned int _sequenceNumber = 0;
    unsigned int _timeout = 20'000;
    std::ostream* _trace = nullptr;
    Socket _socket;
};

}  // namespace quarnel::protocols::rtsp
