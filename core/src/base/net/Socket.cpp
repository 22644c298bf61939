/*
 * Wraps an IPv4 TCP or UDP socket. `create` opens the handle that the other methods work on, and
 * `close` gives it up, waking threads that wait in it. Transfers go through shared helpers that
 * repeat interrupted calls and map results to a count, 0 or -1. Separate locks for sending and
 * receiving let one thread send while another waits for data.
 */
#include "quarnel/base/Socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>

#include "quarnel/base/SemaphoreLock.h"

namespace quarnel {

namespace {

sockaddr* generic(sockaddr_in& endpoint) {
    return reinterpret_cast<sockaddr*>(&endpoint);
}

// The address is already in network byte order; the port is in the host's and is converted here.
sockaddr_in makeEndpoint(in_addr_t address, unsigned short port) {
    return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {address}};
}

std::optional<in_addr_t> lookUp(const std::string& host) {
    // Numeric addresses are taken as they are, without asking the resolver.
    if (in_addr numeric; inet_pton(AF_INET, host.c_str(), &numeric) == 1) return numeric.s_addr;
    // Naming one socket type keeps the resolver from listing each address once per type. The first
    // result is used.
    const addrinfo hints{.ai_family = AF_INET, .ai_socktype = SOCK_DGRAM};
    addrinfo* results = nullptr;
    if (host.empty() || getaddrinfo(host.c_str(), nullptr, &hints, &results) != 0) return {};
    const in_addr_t address = reinterpret_cast<sockaddr_in*>(results->ai_addr)->sin_addr.s_addr;
    freeaddrinfo(results);
    return address;
}

std::string toText(in_addr_t address) {
    char text[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, &address, text, sizeof text) ? text : "";
}

/// Repeats a system call that a signal has interrupted.
template <class Call>
int uninterrupted(Call call) {
    for (;;) {
        // `errno` means something only after a negative result, so the result is tested first.
        const auto result = call();
        if (result >= 0 || errno != EINTR) return static_cast<int>(result);
    }
}

bool isBlocking(int handle) {
    // For an invalid handle `fcntl` returns -1, which has all bits set, so the socket counts as
    // non-blocking.
    return !(fcntl(handle, F_GETFL) & O_NONBLOCK);
}

/// On a blocking socket, "try again" means that its time-out has passed.
template <class Call>
int transfer(int handle, Call call) {
    const int count = uninterrupted(call);
    if (count >= 0) return count;
    // A time-out and a refusal both give 0. Refusal on UDP reports that an earlier datagram found
    // no listener, which need not end the exchange. A non-blocking socket with nothing to do gives
    // -1, with EAGAIN in `errno`.
    return errno == ECONNREFUSED || (errno == EAGAIN && !isBlocking(handle)) ? 0 : -1;
}

/// A datagram that does not fit is an error: what is left of it would pass for a whole one.
ssize_t receiveMessage(int handle, unsigned char* buffer, unsigned int size, sockaddr_in& sender) {
    iovec space{buffer, size};
    msghdr message{
        .msg_name = &sender, .msg_namelen = sizeof sender, .msg_iov = &space, .msg_iovlen = 1};
    const ssize_t count = ::recvmsg(handle, &message, 0);
    // The kernel has already discarded the rest of the datagram, so it cannot be fetched with a
    // larger buffer.
    if (count < 0 || !(message.msg_flags & MSG_TRUNC)) return count;
    errno = EMSGSIZE;
    return -1;
}

bool isStream(int handle) {
    int type = 0;
    socklen_t size = sizeof type;
    return getsockopt(handle, SOL_SOCKET, SO_TYPE, &type, &size) == 0 && type == SOCK_STREAM;
}

/// A server that has ended with clients connected can start again at once. A port that the system
/// chooses stays exclusive: with reuse allowed, another program could take it.
bool bindTo(int handle, in_addr_t address, unsigned short port) {
    if (const int reuse = 1; port != 0 && isStream(handle)) {
        setsockopt(handle, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    }
    sockaddr_in endpoint = makeEndpoint(address, port);
    return ::bind(handle, generic(endpoint), sizeof endpoint) == 0;
}

using EndpointQuery = int (*)(int, sockaddr*, socklen_t*);

std::optional<sockaddr_in> queryEndpoint(int handle, EndpointQuery query) {
    sockaddr_in endpoint{};
    socklen_t size = sizeof endpoint;
    if (query(handle, generic(endpoint), &size) != 0) return {};
    return endpoint;
}

bool queryAddress(int handle, EndpointQuery query, std::string& address) {
    const auto endpoint = queryEndpoint(handle, query);
    // On failure the caller's string is left unchanged.
    if (endpoint) address = toText(endpoint->sin_addr.s_addr);
    return endpoint.has_value();
}

unsigned short queryPort(int handle, EndpointQuery query) {
    const auto endpoint = queryEndpoint(handle, query);
    return endpoint ? ntohs(endpoint->sin_port) : 0;
}

}  // namespace

// Accepts any address family, unlike `resolve`: "::1" is valid here but has no IPv4 address to
// resolve to.
bool Socket::isValidAddress(const std::string& host) {
    addrinfo* results = nullptr;
    if (host.empty() || getaddrinfo(host.c_str(), nullptr, nullptr, &results) != 0) return false;
    freeaddrinfo(results);
    return true;
}

bool Socket::resolve(std::string& address, const std::string& host) {
    const auto found = lookUp(host);
    // A failed lookup empties the caller's string.
    address = found ? toText(*found) : "";
    return !address.empty();
}

bool Socket::isMulticast(const std::string& host) {
    const auto found = lookUp(host);
    return found && IN_MULTICAST(ntohl(*found));
}

Socket::~Socket() {
    close();
}

bool Socket::create(TypeEnum type) {
    // An open socket is refused, because overwriting its handle would leak it.
    if (isValid() || (type != TYPE_TCP && type != TYPE_UDP)) return false;
    // SOCK_CLOEXEC keeps the handle from being inherited by programs that this process starts.
    _handle = ::socket(AF_INET, (type == TYPE_TCP ? SOCK_STREAM : SOCK_DGRAM) | SOCK_CLOEXEC, 0);
    return isValid();
}

bool Socket::shutdown() {
    // An unconnected socket reports ENOTCONN, yet wakes its waiters all the same.
    return ::shutdown(_handle, SHUT_RDWR) == 0 || errno == ENOTCONN;
}

bool Socket::close() {
    // A second call returns `false`, which also makes the destructor harmless after an explicit
    // close.
    if (!isValid()) return false;
    ::shutdown(_handle, SHUT_RD);  // Closing alone would leave other threads waiting.
    ::close(_handle.exchange(-1));
    return true;
}

bool Socket::setBlocking(bool blocking) {
    // The other status flags are read first and written back unchanged.
    const int flags = fcntl(_handle, F_GETFL);
    return flags >= 0 &&
           fcntl(_handle, F_SETFL, blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK) == 0;
}

bool Socket::bind(unsigned short port) {
    return bindTo(_handle, htonl(INADDR_ANY), port);
}

bool Socket::bind(const std::string& address, unsigned short port) {
    const auto found = lookUp(address);
    // If the address does not belong to this machine, the socket is bound to all its interfaces
    // instead. `errno` still stems from `bindTo`, as nothing runs in between.
    return found && (bindTo(_handle, *found, port) || (errno == EADDRNOTAVAIL && bind(port)));
}

bool Socket::listen(unsigned int backlog) {
    // Capped, since a larger value would turn negative in the conversion.
    return ::listen(_handle, static_cast<int>(std::min<unsigned int>(backlog, INT_MAX))) == 0;
}

bool Socket::accept(Socket* client) {
    // The client has to be a fresh `Socket`; one that is already open would lose its handle.
    if (!isValid() || !client || client->isValid()) return false;
    // Linux does not pass the listener's non-blocking mode on to accepted sockets, so it is copied
    // here.
    const int flags = SOCK_CLOEXEC | (isBlocking(_handle) ? 0 : SOCK_NONBLOCK);
    client->_handle = uninterrupted([&] { return accept4(_handle, nullptr, nullptr, flags); });
    return client->isValid();
}

// On a non-blocking socket, `true` may mean that the connection is still being made. The caller
// can wait with `select` for SELECT_WRITE and then read the outcome with `getErrorNumber`.
bool Socket::connect(const std::string& host, unsigned short port) {
    const auto found = isValid() ? lookUp(host) : std::nullopt;
    if (!found) return false;
    sockaddr_in peer = makeEndpoint(*found, port);
    if (uninterrupted([&] { return ::connect(_handle, generic(peer), sizeof peer); }) == 0) {
        return true;
    }
    // On a blocking socket, "in progress" means that the send time-out has passed.
    return errno == EINPROGRESS && !isBlocking(_handle);
}

int Socket::send(const unsigned char* data, unsigned int length) {
    const SemaphoreLock lock(_sendLock);
    // MSG_NOSIGNAL turns a connection closed by the peer into an error; the SIGPIPE it replaces
    // would by default end the process. The count may be smaller than `length`.
    return transfer(_handle, [&] { return ::send(_handle, data, length, MSG_NOSIGNAL); });
}

bool Socket::setDestination(const std::string& host, unsigned int port) {
    const auto address = lookUp(host);
    if (!address || port > USHRT_MAX) {
        // A failed change also forgets the old destination, so a later `sendTo` without a host
        // fails instead of reaching the former peer.
        _destination.reset();
        return false;
    }
    _destination = Destination{*address, static_cast<unsigned short>(port)};
    return true;
}

int Socket::sendTo(const unsigned char* data, unsigned int length, const std::string& host,
                   unsigned int port) {
    if (!isValid()) return -1;
    const SemaphoreLock lock(_sendLock);
    // An empty host reuses the remembered destination and ignores `port`. Any other host is looked
    // up and remembered for later calls.
    if (host.empty() ? !_destination : !setDestination(host, port)) return -1;
    // Comes after the destination is stored, so an empty message can set it without sending
    // anything.
    if (length == 0) return 0;
    sockaddr_in peer = makeEndpoint(_destination->address, _destination->port);
    return transfer(_handle, [&] {
        return ::sendto(_handle, data, length, MSG_NOSIGNAL, generic(peer), sizeof peer);
    });
}

int Socket::receive(unsigned char* buffer, unsigned int size) {
    // The count is returned as an `int`, so a larger buffer could not be reported correctly.
    if (!isValid() || !buffer || size > INT_MAX) return -1;
    if (size == 0) return 0;
    sockaddr_in sender{};
    const SemaphoreLock lock(_receiveLock);
    // On TCP, 0 can mean that the peer has finished sending as well as that the time-out has
    // passed; `hasPeerClosed` helps to tell them apart.
    return transfer(_handle, [&] { return receiveMessage(_handle, buffer, size, sender); });
}

int Socket::receiveFrom(unsigned char* buffer, unsigned int size, std::string& address,
                        unsigned int& port) {
    sockaddr_in sender{};
    const SemaphoreLock lock(_receiveLock);
    const int count =
        transfer(_handle, [&] { return receiveMessage(_handle, buffer, size, sender); });
    // Without data there is no sender to report, and both outputs keep their values.
    if (count > 0) {
        address = toText(sender.sin_addr.s_addr);
        port = ntohs(sender.sin_port);
    }
    return count;
}

int Socket::peek(unsigned char* buffer, unsigned int size) {
    const SemaphoreLock lock(_receiveLock);
    // The data stays queued for the next `receive`. This bypasses `transfer`, so a time-out gives
    // -1 here and not 0.
    return uninterrupted([&] { return ::recv(_handle, buffer, size, MSG_PEEK); });
}

Socket::SelectStatusEnum Socket::select(SelectEnum which, unsigned int milliseconds) {
    using namespace std::chrono;
    if (!isValid()) return SELECT_STATUS_ERROR;
    const short events = which == SELECT_READ ? POLLIN : which == SELECT_WRITE ? POLLOUT : POLLPRI;
    pollfd request{_handle, events, 0};
    // A fixed deadline keeps repeated signals from starting the full wait again.
    const auto deadline = steady_clock::now() + std::chrono::milliseconds(milliseconds);
    const int ready = uninterrupted([&] {
        // Rounded up, so that 0.4 ms left waits 1 ms and does not end early. The clamp turns a
        // passed deadline into 0, as a negative value would make `poll` wait for ever.
        const auto left = ceil<std::chrono::milliseconds>(deadline - steady_clock::now()).count();
        return poll(&request, 1, static_cast<int>(std::clamp<std::int64_t>(left, 0, INT_MAX)));
    });
    // Errors and hang-ups on the connection count as ready; the next transfer reports them. Only
    // an unusable handle is an error here.
    if (ready < 0 || (request.revents & POLLNVAL)) return SELECT_STATUS_ERROR;
    return ready == 0 ? SELECT_STATUS_TIMEOUT : SELECT_STATUS_READY;
}

bool Socket::hasPeerClosed() const {
    // POLLRDHUP also reports a peer that has merely stopped sending. The zero time-out makes this
    // a check without waiting, and a closed handle of -1 is skipped by `poll`, giving `false`.
    pollfd request{_handle, POLLRDHUP, 0};
    return uninterrupted([&] { return poll(&request, 1, 0); }) > 0;
}

bool Socket::getAddress(std::string& address) const {
    return queryAddress(_handle, getsockname, address);
}

bool Socket::getPeerAddress(std::string& address) const {
    return queryAddress(_handle, getpeername, address);
}

unsigned short Socket::getPort() const {
    // Returns 0 on failure. After binding to port 0, this tells which port the system chose.
    return queryPort(_handle, getsockname);
}

unsigned short Socket::getPeerPort() const {
    return queryPort(_handle, getpeername);
}

}  // namespace quarnel
