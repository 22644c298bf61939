#include "core/src/strell/server/session/DaemonThread.h"

#include "core/src/strell/server/ServerCore.h"
#include "core/src/strell/server/session/ServerReceiveThread.h"
#include "quarnel/strell/server/ServerConduit.h"

namespace quarnel::strell {

namespace {

using SteadyClock = std::chrono::steady_clock;

constexpr unsigned int kBacklog = 1024;
constexpr std::size_t kMaximumSessions = 4096;
constexpr unsigned int kAcceptPollMilliseconds = 50;
constexpr unsigned int kFarewellPollMilliseconds = 5;
constexpr std::chrono::seconds kLongestQueue{1};
constexpr std::chrono::seconds kFarewellPatience{20};
constexpr std::chrono::seconds kDiskCheckPeriod{30};
constexpr double kAlarmingDiskUse = 0.95;

bool fail(const std::string& message) {
    Logger::log(message);
    return false;
}

}  // namespace

DaemonThread::DaemonThread(ServerCore& core) : _core(core) {}

DaemonThread::~DaemonThread() {
    stop();
}

bool DaemonThread::listen(unsigned short port) {
    if (!_listener.create(Socket::TYPE_TCP)) {
        return fail("Unable to create socket for connections.");
    }

    const std::string interface = _core.reach.getNetworkInterface();
    std::string wanted;
    std::string bound;
    // A socket falls back to every interface for an address that is not of this machine.
    const bool isBound = interface.empty()
                             ? _listener.bind(port)
                             : Socket::resolve(wanted, interface) && _listener.bind(wanted, port) &&
                                   _listener.getAddress(bound) && bound == wanted;
    if (!isBound) return fail("Could not bind to port " + std::to_string(port) + ".");
    if (!_listener.listen(kBacklog) || !_listener.setBlocking(false)) {
        return fail("Socket listen failed.");
    }
    _port = _listener.getPort();
    return true;
}

void DaemonThread::stop() {
    _stopping = true;
    waitUntilInactive();
}

void DaemonThread::run() {
    SteadyClock::time_point nextDiskCheck = SteadyClock::now() + kDiskCheckPeriod;
    while (!_stopping) {
        const auto status = _listener.select(Socket::SELECT_READ, kAcceptPollMilliseconds);
        if (status == Socket::SELECT_STATUS_READY && !_stopping) acceptClient();
        removeEndedSessions();
        if (SteadyClock::now() >= nextDiskCheck) {
            nextDiskCheck = SteadyClock::now() + kDiskCheckPeriod;
            checkDiskSpace();
        }
    }
    // A client that is still in the queue believes itself connected.
    const SteadyClock::time_point deadline = SteadyClock::now() + kLongestQueue;
    while (_listener.select(Socket::SELECT_READ, 0) == Socket::SELECT_STATUS_READY &&
           SteadyClock::now() < deadline) {
        acceptClient();
    }
    _listener.close();
    _core.announce(Event::SERVER_SHUTDOWN);
    awaitFarewells();
}

void DaemonThread::acceptClient() {
    auto socket = std::make_unique<Socket>();
    // Out of descriptors, the listener stays readable; the pause keeps that from spinning.
    if (!_listener.accept(socket.get())) return sleep(kAcceptPollMilliseconds);

    auto session = std::make_unique<ServerReceiveThread>(_core, std::move(socket));
    // Locked before it starts, so that no event can pass a client that has had an answer.
    const std::lock_guard lock(_mutex);
    if (_sessions.size() >= kMaximumSessions || !session->startCommunicationThreads()) {
        fail("Failed to start communication threads while accepting Client connection.");
        return;
    }
    Logger::log("Client at " + session->getPeer() + " connected.");
    _sessions.push_back(std::move(session));
}

void DaemonThread::removeEndedSessions() {
    const std::lock_guard lock(_mutex);
    _sessions.remove_if([](const auto& session) {
        if (session->isActive()) return false;
        Logger::log("Client at " + session->getPeer() + " disconnected.");
        return true;
    });
}

void DaemonThread::awaitFarewells() {
    const SteadyClock::time_point deadline = SteadyClock::now() + kFarewellPatience;
    while (!_sessions.empty()) {
        if (SteadyClock::now() >= deadline) {
            for (const auto& session : _sessions) session->disconnect();
        }
        sleep(kFarewellPollMilliseconds);
        removeEndedSessions();
    }
}

void DaemonThread::broadcastEvent(const Event& event) {
    const std::lock_guard lock(_mutex);
    for (const auto& session : _sessions) session->queueEvent(event);
}

std::list<ClientInformation> DaemonThread::getClients() const {
    std::list<ClientInformation> clients;
    const std::lock_guard lock(_mutex);
    for (const auto& session : _sessions) {
        if (session->isActive()) clients.push_back(session->getInformation());
    }
    return clients;
}

void DaemonThread::checkDiskSpace() {
    const bool hasSource = std::ranges::any_of(_core.conduits.leaseAll(), [](const auto& conduit) {
        return conduit->object->getMediaSourceType() != ServerConduit::NO_SOURCE;
    });
    std::string path;
    unsigned long long total = 0;
    unsigned long long used = 0;
    unsigned long long free = 0;
    if (!hasSource || !_core.server.getDiskInformation(path, total, used, free) ||
        used <= kAlarmingDiskUse * total) {
        return;
    }
    Buffer payload;
    BufferSerializer(&payload).serialize(free);
    _core.announce(Event::LOW_DISK_SPACE, &payload);
}

}  // namespace quarnel::strell
