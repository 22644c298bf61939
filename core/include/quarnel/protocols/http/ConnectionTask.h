#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Socket.h"
#include "quarnel/base/ThreadTask.h"
#include "quarnel/protocols/http/Request.h"

namespace quarnel::protocols::http {

class Client;

/// Carries a request through one HTTP/1.1 exchange on a connection of its own. All failures are
/// told through the request. Time-outs are in milliseconds.
class QUARNEL_API ConnectionTask : public ThreadTask {
public:
    /// In bytes. A longer header is an `INVALID_RESPONSE_FORMAT`, a longer body a `MEMORY_ERROR`.
    static constexpr unsigned int MAXIMUM_HEADER_LENGTH = 64 << 10;
    static constexpr unsigned int MAXIMUM_BODY_LENGTH = 64 << 20;
    static constexpr unsigned int DEFAULT_TIMEOUT = 20000;

    /// `client` is borrowed, and may be null.
    explicit ConnectionTask(Client* client);
    ~ConnectionTask() override;

    /// Borrows the request and connects; a time-out of 0 leaves the limit to the system. A failure
    /// sets the request's error, but not its status.
    bool initialize(Request* request, unsigned int connectionTimeout);
    void run() override;
    /// From any thread, without waiting: the exchange ends as `ABORTED`, and its request does not
    /// finish. Always true.
    bool abort();

    /// The longest silence while sending or receiving.
    void setDataTimeout(unsigned int timeout) { _dataTimeout = timeout; }
    unsigned int getDataTimeout() const { return _dataTimeout; }
    unsigned int getConnectionTimeout() const { return _connectionTimeout; }

    bool isValid() const { return _valid; }
    /// `run` has ended, and touches neither the task nor the request again.
    bool isFinished() const { return _finished; }
    bool isConnected() const;
    /// Of the response, once the task is finished.
    bool isConnectionCloseRequested() const;

private:
    friend class Client;

    using Error = Request::ErrorEnum;

    Error connect(unsigned int timeout);
    Error reconnect();
    void disconnect();
    /// Gives the connection back until `run`: servers end one that stays silent in a queue, and
    /// small ones serve nobody else meanwhile.
    void postpone();
    Error sendRequest();
    Error download(Buffer& body);
    void exchange();

    Client* _client;
    Request* _request = nullptr;
    std::string _host;
    unsigned short _port = 0;
    std::string _requestText;
    Request::Headers _headers;
    unsigned int _dataTimeout = DEFAULT_TIMEOUT;
    unsigned int _connectionTimeout = DEFAULT_TIMEOUT;
    bool _valid = false;
    bool _reconnectAllowed = false;
    std::atomic<bool> _aborted = false;
    std::atomic<bool> _finished = false;
    /// Keeps `abort` off the socket while that is opened or closed.
    mutable std::mutex _socketMutex;
    Socket _socket;
};

}  // namespace quarnel::protocols::http
