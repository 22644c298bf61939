#include "quarnel/strell/protocol/ImportDeliveryThread.h"

#include <array>
#include <fstream>

#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/SlicedFile.h"

namespace quarnel::strell {

namespace {

constexpr unsigned int kPollMilliseconds = 50;
constexpr unsigned int kBacklog = 8;

}  // namespace

/// A plain or a sliced file.
class ImportDeliveryThread::Input {
public:
    /// The reason for a failure, or nothing.
    std::string open(const std::string& filename, bool sliced, unsigned long long& length) {
        if (sliced) {
            if (!_sliced.open(filename, SlicedFile::READ)) {
                return "Failed to open sliced file (" + filename + ").";
            }
            length = _sliced.getLength();
            return {};
        }
        if (FileUtilities::fileExists(filename)) _plain.open(filename, std::ios::binary);
        if (!_plain.is_open()) return "Failed to open file (" + filename + ").";
        if (FileUtilities::getFileLength(length, filename)) return {};
        return "Failed to get file length (" + filename + ").";
    }

    int read(unsigned char* data, int length) {
        if (_sliced.isOpen()) return _sliced.read(data, length);
        return static_cast<int>(_plain.read(reinterpret_cast<char*>(data), length).gcount());
    }

private:
    SlicedFile _sliced;
    std::ifstream _plain;
};

ImportDeliveryThread::ImportDeliveryThread() = default;

ImportDeliveryThread::~ImportDeliveryThread() {
    stop();
}

void ImportDeliveryThread::setEndpoints(const std::string& localAddress,
                                        const std::string& serverAddress) {
    const std::lock_guard lock(_mutex);
    _localAddress = localAddress;
    _serverAddress = serverAddress;
}

bool ImportDeliveryThread::start(const std::string& filename, bool sliced, unsigned short port,
                                 unsigned long long& length, std::string& error) {
    if (isActive()) {
        error = "A remote import is already active.";
        return false;
    }
    stop();
    _input = std::make_unique<Input>();
    error = _input->open(filename, sliced, length);
    if (error.empty()) error = listen(port);
    if (error.empty()) {
        _mode = Mode::Paused;
        if (Thread::start()) return true;
        error = "Failed to start thread.";
    }
    stop();
    return false;
}

std::string ImportDeliveryThread::listen(unsigned short port) {
    if (!_listener.create(Socket::TYPE_TCP)) return "Failed to create socket.";
    if (!(_localAddress.empty() ? _listener.bind(port) : _listener.bind(_localAddress, port))) {
        return "Failed to bind to port " + std::to_string(port) + ".";
    }
    if (!_listener.listen(kBacklog) || !_listener.setBlocking(false)) {
        return "Failed to listen on socket.";
    }
    _port = _listener.getPort();
    return {};
}

void ImportDeliveryThread::stop() {
    setMode(Mode::Ending);
    waitUntilInactive();
    _listener.close();
    _input.reset();
}

bool ImportDeliveryThread::setMode(Mode mode) {
    const std::lock_guard lock(_mutex);
    if (_mode == Mode::Ending) return false;
    _mode = mode;
    _modeChanged.notify_all();
    return true;
}

bool ImportDeliveryThread::isEnding() {
    const std::lock_guard lock(_mutex);
    return _mode == Mode::Ending;
}

bool ImportDeliveryThread::awaitSending() {
    std::unique_lock lock(_mutex);
    _modeChanged.wait(lock, [this] { return _mode != Mode::Paused; });
    return _mode == Mode::Sending;
}

void ImportDeliveryThread::run() {
    Socket connection;
    const bool connected = accept(connection);
    _listener.close();
    std::array<unsigned char, BUFFER_LENGTH> block;
    while (connected && awaitSending()) {
        const int count = _input->read(block.data(), BUFFER_LENGTH);
        if (count <= 0 || !send(connection, block.data(), count)) break;
    }
    _input.reset();
    setMode(Mode::Ending);
}

bool ImportDeliveryThread::accept(Socket& connection) {
    const std::string server = [this] {
        const std::lock_guard lock(_mutex);
        return _serverAddress;
    }();
    while (!isEnding()) {
        const auto status = _listener.select(Socket::SELECT_READ, kPollMilliseconds);
        if (status == Socket::SELECT_STATUS_TIMEOUT) continue;
        if (status == Socket::SELECT_STATUS_ERROR || !_listener.accept(&connection)) return false;
        std::string peer;
        if (server.empty() || (connection.getPeerAddress(peer) && peer == server)) return true;
        connection.close();
    }
    return false;
}

bool ImportDeliveryThread::send(Socket& connection, const unsigned char* data,
                                unsigned int length) {
    while (length > 0 && awaitSending()) {
        const int sent = connection.send(data, length);
        if (sent < 0) return false;
        if (sent == 0) connection.select(Socket::SELECT_WRITE, kPollMilliseconds);
        data += sent;
        length -= sent;
    }
    return length == 0;
}

}  // namespace quarnel::strell
