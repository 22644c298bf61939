#include "core/src/protocols/rtsp/DaemonThread.h"

namespace quarnel::protocols::rtsp {
namespace {

/// A plain `bind` falls back on every interface, which would open the files to all of them.
bool bindExactly(Socket& socket, const std::string& host, unsigned short port) {
    std::string wanted, bound;
    return Socket::resolve(wanted, host) && socket.bind(wanted, port) && socket.getAddress(bound) &&
           bound == wanted;
}

}  // namespace

DaemonThread::~DaemonThread() {
    _stopping = true;
    _socket.shutdown();
    waitUntilInactive();
}

bool DaemonThread::listen(const std::string& address, unsigned short port) {
    return _socket.create(Socket::TYPE_TCP) && _socket.setBlocking(false) &&
           bindExactly(_socket, address, port) && _socket.listen(Server::MAXIMUM_CONNECTIONS);
}

void DaemonThread::run() {
    while (!_stopping) {
        const auto status = _socket.select(Socket::SELECT_READ, kPatience);
        _connections.remove_if([](const Thread& connection) { return !connection.isActive(); });
        if (status == Socket::SELECT_STATUS_READY) accept();
    }
    for (ConnectionThread& connection : _connections) connection.stop();
    _connections.clear();
}

void DaemonThread::accept() {
    auto client = std::make_unique<Socket>();
    if (!_socket.accept(client.get())) {
        // Out of descriptors, the client stays queued, and asking again at once would spin.
        constexpr unsigned int kPauseMilliseconds = 10;
        sleep(kPauseMilliseconds);
    } else if (_connections.size() < Server::MAXIMUM_CONNECTIONS) {
        client->setKeepAlive(true);  // A player whose network fails cannot say that it leaves.
        _connections.emplace_back(_server, std::move(client)).start();
    }
}

}  // namespace quarnel::protocols::rtsp
