/*
 * Runs the listening thread and keeps what the sessions draw on: port pairs, the multicast address
 * and random numbers. `initialize` comes first, since `start` refuses without it; `start` then
 * replaces any earlier listener, and a failure to listen or to start the thread ends in `stop`.
 * Port pairs come from atomic counters and random numbers from one generator under a lock, as
 * several threads may ask at once.
 */
#include "quarnel/protocols/rtsp/Server.h"

#include <ctime>

#include "core/src/base/text/Hex.h"
#include "core/src/protocols/rtsp/DaemonThread.h"
#include "quarnel/base/RandomDevice.h"

namespace quarnel::protocols::rtsp {

bool Server::PortPairs::setStart(unsigned short port) {
    // An even start keeps the RTP ports that follow even, and lets the counter land exactly on
    // 65534, where it wraps.
    if (port % 2 != 0) return false;
    next = start = port;
    return true;
}

bool Server::PortPairs::take(unsigned short& rtp, unsigned short& rtcp) {
    constexpr unsigned short kLastPair = 65534;
    rtp = next;
    // A failed exchange reloads `rtp` with the current value, so two threads cannot both take the
    // same step. From 5000 it gives 5000 and 5001, then 5002 and 5003; after 65534 it returns to
    // `start`, as adding 2 would overflow.
    while (!next.compare_exchange_weak(rtp, rtp == kLastPair ? start : rtp + 2)) {
    }
    rtcp = rtp + 1;
    return true;
}

Server::Server() = default;

Server::~Server() {
    // The listener holds a reference to this server, so its thread must end before the members go.
    stop();
}

bool Server::initialize() {
    if (isInitialized()) return true;
    RandomDevice device;
    unsigned int seed;
    if (!device.initialize("") || !device.generate(seed)) {
        seed = static_cast<unsigned int>(std::time(nullptr) + Thread::getCurrentThreadID() +
                                         reinterpret_cast<std::uintptr_t>(&_generator));
    }
    _generator.emplace(seed);
    return true;
}

bool Server::start(unsigned short port, const std::string& address) {
    if (!isInitialized()) return false;
    stop();
    _listener = std::make_unique<DaemonThread>(*this);
    if (_listener->listen(address, port)) _port = _listener->getPort();
    if (!isRunning() || !_listener->start()) stop();
    return isRunning();
}

bool Server::stop() {
    _listener.reset();
    _port = 0;
    return true;
}

bool Server::getServerPort(unsigned short& port) const {
    if (isRunning()) port = _port;
    return isRunning();
}

bool Server::setServerRTPStartPort(unsigned short port) {
    return _serverPorts.setStart(port);
}

bool Server::setMulticastRTPStartPort(unsigned short port) {
    return _multicastPorts.setStart(port);
}

bool Server::setMulticastAddress(const std::string& address) {
    _multicastAddress = address;
    return true;
}

bool Server::getMulticastRTPAddress(std::string& address) const {
    address = _multicastAddress;
    return true;
}

bool Server::getNextServerRTPPortPair(unsigned short& rtp, unsigned short& rtcp) {
    return _serverPorts.take(rtp, rtcp);
}

bool Server::getNextMulticastRTPPortPair(unsigned short& rtp, unsigned short& rtcp) {
    return _multicastPorts.take(rtp, rtcp);
}

bool Server::random(unsigned int& value) {
    const std::lock_guard lock(_generatorLock);
    if (_generator) value = static_cast<unsigned int>((*_generator)());
    return _generator.has_value();
}

bool Server::random(unsigned short& value) {
    unsigned int wide;
    if (!random(wide)) return false;
    value = static_cast<unsigned short>(wide);
    return true;
}

bool Server::generateSessionName(std::string& name) {
    unsigned int draws[2];
    if (!random(draws[0]) || !random(draws[1])) return false;
    name.clear();
    for (const unsigned int draw : draws) {
        // Takes the low four bits of each byte, lowest byte first: 0x12345678 gives the digits 8,
        // 6, 4, 2. Two draws make eight characters.
        for (int shift = 0; shift < 32; shift += 8) name += hex::kUpperCase[draw >> shift & 15];
    }
    return true;
}

}  // namespace quarnel::protocols::rtsp
