#pragma once

#include <list>

#include "core/src/protocols/rtsp/SendThread.h"

namespace quarnel::protocols::rtsp {

/// Answers the requests of one client. The sessions that it sets up belong to this connection, and
/// end with it.
class ConnectionThread final : public ServerThread {
public:
    ConnectionThread(Server& server, std::unique_ptr<Socket> socket);
    ~ConnectionThread() override;

    /// Asks the thread to end, without waiting for that.
    void stop();

private:
    using Clock = std::chrono::steady_clock;
    using Sessions = std::list<SendThread>;

    void run() override;
    void serve();

    Reply answer(const Request& request);
    Reply describe(const Request& request, const Target& target);
    Reply setup(const Request& request, const Target& target);
    Reply createSession(const Request& request, const Target& target);
    Reply setupStream(SendThread& session, const Request& request, const Target& target);
    /// PLAY, PAUSE and TEARDOWN.
    Reply control(const Request& request, const Target& target);

    Sessions::iterator findSession(const std::string& name);

    Server& _server;
    std::unique_ptr<Socket> _socket;
    std::string _localAddress;
    std::string _peerAddress;
    Sessions _sessions;
};

}  // namespace quarnel::protocols::rtsp
