#pragma once

#include <functional>
#include <list>
#include <mutex>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "quarnel/base/Socket.h"

// A header alone, so that it serves both a module's tests and programs on the whole library.
namespace quarnel::test {

/// An HTTP server on the loopback interface whose answers are the test's own bytes. Each connection
/// has a thread, and ends when the script returns.
class ScriptedServer {
public:
    static constexpr char kHost[] = "127.0.0.1";

    struct Connection {
        /// False once the client has gone.
        bool send(std::string_view bytes) {
            while (!bytes.empty()) {
                const int count =
                    socket.send(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
                if (count <= 0) return false;
                bytes.remove_prefix(count);
            }
            return true;
        }

        /// Says nothing until the client goes.
        void stall() {
            for (unsigned char byte; socket.receive(&byte, 1) > 0;) {
            }
        }

        Socket socket;
        std::string request;
    };
    using Script = std::function<void(Connection&)>;

    /// A complete answer with a length.
    static std::string reply(const std::string& type, const std::string& body,
                             const std::string& status = "200 OK") {
        return "HTTP/1.1 " + status + "\r\nContent-Type: " + type +
               "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    }
    static Script sending(std::string bytes) {
        return [bytes = std::move(bytes)](Connection& connection) { connection.send(bytes); };
    }

    explicit ScriptedServer(Script script = &Connection::stall) : _script(std::move(script)) {
        if (!_listener.create(Socket::TYPE_TCP) || !_listener.bind(kHost, 0) ||
            !_listener.listen(256)) {
            throw std::runtime_error("cannot listen");
        }
        _acceptor = std::thread([this] { acceptAll(); });
    }

    ~ScriptedServer() {
        _listener.shutdown();
        _acceptor.join();
        for (Connection& connection : _connections) connection.socket.shutdown();
    }

    unsigned short port() const { return _listener.getPort(); }

    void setScript(Script script) {
        const std::lock_guard lock(_mutex);
        _script = std::move(script);
    }

    /// Those that have arrived whole.
    std::vector<std::string> requests() const {
        const std::lock_guard lock(_mutex);
        return _requests;
    }

private:
    void acceptAll() {
        while (_listener.accept(&_connections.emplace_back().socket)) {
            _threads.emplace_back([this, &connection = _connections.back()] { serve(connection); });
        }
    }

    void serve(Connection& connection) {
        while (!connection.request.ends_with("\r\n\r\n")) {
            unsigned char bytes[1024];
            const int count = connection.socket.receive(bytes, sizeof bytes);
            if (count <= 0) return;
            connection.request.append(bytes, bytes + count);
        }
        std::unique_lock lock(_mutex);
        _requests.push_back(connection.request);
        const Script script = _script;
        lock.unlock();
        script(connection);
        connection.socket.shutdown();
    }

    mutable std::mutex _mutex;
    Script _script;
    std::vector<std::string> _requests;
    Socket _listener;
    std::list<Connection> _connections;
    std::list<std::jthread> _threads;
    std::thread _acceptor;
};

/// Polls until `condition` holds. False after a minute.
inline bool eventually(const std::function<bool()>& condition) {
    for (int round = 0; round < 60000; ++round) {
        if (condition()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return false;
}

}  // namespace quarnel::test
