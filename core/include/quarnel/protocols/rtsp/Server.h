#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <random>
#include <string>

#include "quarnel/Export.h"

namespace quarnel::protocols::rtsp {

class DaemonThread;

/// Serves the files below one directory to RTSP 1.0 clients (RFC 2326), as RTP over UDP: MPEG-2
/// transport streams and MPEG-2 and H.264 elementary streams, plain or sliced. It asks for no
/// login, sends no RTCP, and streams unicast only to the address that the client connects from.
///
/// Each connection and each session has a thread. Change the settings only while it is stopped.
class QUARNEL_API Server {
public:
    /// Further connections are closed at once.
    static constexpr unsigned int MAXIMUM_CONNECTIONS = 1024;
    static constexpr unsigned int MAXIMUM_SESSIONS_PER_CONNECTION = 16;
    /// A request with more ends its connection, as does a line of 16 KiB.
    static constexpr unsigned int MAXIMUM_HEADERS = 64;

    Server();
    virtual ~Server();

    bool initialize();
    bool isInitialized() const { return _generator.has_value(); }

    /// Stops first if it is running. Port 0 lets the system choose; it listens on all interfaces
    /// unless given the address of one, and fails for an address that none has.
    bool start(unsigned short port, const std::string& address = "0.0.0.0");
    /// Ends all connections and their sessions.
    bool stop();
    bool isRunning() const { return _port != 0; }
    bool getServerPort(unsigned short& port) const;

    /// "." at first. No request can name a path above it; links inside it are followed.
    void setBaseMediaDirectory(const std::string& directory) { _baseMediaDirectory = directory; }
    std::string getBaseMediaDirectory() const { return _baseMediaDirectory; }

    /// True, as at first, sends each video of a transport stream by itself; false sends the
    /// transport stream whole, with its audio and metadata.
    void setMPEG2TSPacketizerStreamingMode(bool elementary) { _elementaryStreamMode = elementary; }
    bool getMPEG2TSPacketizerStreamingMode() const { return _elementaryStreamMode; }

    /// A connection is closed when its first request, or one that it has begun, is not complete
    /// within this time; a minute at first.
    void setRequestTimeout(unsigned int milliseconds) { _requestTimeout = milliseconds; }

    /// Both are false for an odd port. They start at 17500 and 20500.
    bool setServerRTPStartPort(unsigned short port);
    bool setMulticastRTPStartPort(unsigned short port);
    /// "224.0.0.1" at first.
    bool setMulticastAddress(const std::string& address);
    bool getMulticastRTPAddress(std::string& address) const;

    /// Each uses up the next two ports, without asking whether they are free; after the last
    /// pair comes the start port again. For any thread.
    bool getNextServerRTPPortPair(unsigned short& rtp, unsigned short& rtcp);
    bool getNextMulticastRTPPortPair(unsigned short& rtp, unsigned short& rtcp);

    /// False before `initialize`. For any thread.
    bool random(unsigned int& value);
    bool random(unsigned short& value);

private:
    friend class ConnectionThread;

    struct PortPairs {
        bool setStart(unsigned short port);
        bool take(unsigned short& rtp, unsigned short& rtcp);

        unsigned short start;
        std::atomic<unsigned short> next = start;
    };

    bool generateSessionName(std::string& name);

    std::string _baseMediaDirectory = ".";
    bool _elementaryStreamMode = true;
    std::string _multicastAddress = "224.0.0.1";
    unsigned int _requestTimeout = 60'000;
    PortPairs _serverPorts{17500};
    PortPairs _multicastPorts{20500};
    std::atomic<unsigned short> _port = 0;  ///< 0 while stopped.
    std::mutex _generatorLock;
    std::optional<std::mt19937> _generator;
    std::unique_ptr<DaemonThread> _listener;
};

}  // namespace quarnel::protocols::rtsp
