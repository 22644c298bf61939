/*
 * Reads and writes the options of a `Socket` through typed wrappers around `getsockopt` and
 * `setsockopt`. Small helpers convert between the kernel's forms and plain values: flags as
 * `bool`, time-outs in milliseconds, buffer sizes without the kernel's surcharge. `getOption` and
 * `setOption` offer the same methods through an option number and an untyped pointer.
 */
#include <arpa/inet.h>
#include <linux/sock_diag.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/time.h>

#include "quarnel/base/Socket.h"

namespace quarnel {

namespace {

// The size given to the kernel comes from `T`, so `T` has to be the type that the option expects.
template <class T>
bool get(int handle, int name, T& value, int level = SOL_SOCKET) {
    socklen_t size = sizeof value;
    return getsockopt(handle, level, name, &value, &size) == 0;
}

template <class T>
bool set(int handle, int name, const T& value, int level = SOL_SOCKET) {
    return setsockopt(handle, level, name, &value, sizeof value) == 0;
}

bool getFlag(int handle, int name, bool& enabled) {
    // The kernel stores flags as an `int`; a `bool` would be too small to receive one.
    int value = 0;
    if (!get(handle, name, value)) return false;
    enabled = value != 0;
    return true;
}

/// Linux doubles a size that is set, to make room for its bookkeeping, and reports that.
bool getBufferSize(int handle, int name, int& bytes) {
    if (!get(handle, name, bytes)) return false;
    // A request for 65'536 bytes is reported by the kernel as 131'072 and returned here as 65'536.
    bytes /= 2;
    return true;
}

bool getTimeout(int handle, int name, int& milliseconds) {
    timeval value{};
    if (!get(handle, name, value)) return false;
    // Two seconds and 500'000 microseconds become 2500; fractions of a millisecond are dropped.
    milliseconds = static_cast<int>(value.tv_sec * 1000 + value.tv_usec / 1000);
    return true;
}

// 2500 becomes 2 s and 500'000 µs. The kernel takes 0 as "no time-out", so it makes calls wait
// without limit; negative values are refused.
bool setTimeout(int handle, int name, int milliseconds) {
    return milliseconds >= 0 &&
           set(handle, name, timeval{milliseconds / 1000, milliseconds % 1000 * 1000});
}

bool setMembership(int handle, int name, const std::string& group, const std::string& interface) {
    // Zeroed, so an empty `interface` stays the "any" address and the system chooses the
    // interface. Both strings have to be numeric addresses, as `inet_aton` looks up no names.
    ip_mreq request{};
    return inet_aton(group.c_str(), &request.imr_multiaddr) &&
           (interface.empty() || inet_aton(interface.c_str(), &request.imr_interface)) &&
           set(handle, name, request, IPPROTO_IP);
}

// The type is not checked: the caller's pointer has to lead to exactly the type that the option's
// case names.
template <class T>
T& as(void* value) {
    return *static_cast<T*>(value);
}

}  // namespace

// Reading the pending error also clears it, so a second call reports 0. This is how the result of
// a non-blocking `connect` is learnt.
bool Socket::getErrorNumber(int& number) const {
    return get(_handle, SO_ERROR, number);
}

bool Socket::getBroadcast(bool& enabled) const {
    return getFlag(_handle, SO_BROADCAST, enabled);
}

bool Socket::setBroadcast(bool enabled) {
    // `int` is named explicitly, since deducing `bool` would pass one byte where the kernel
    // requires a whole `int`. The other flags do the same.
    return set<int>(_handle, SO_BROADCAST, enabled);
}

bool Socket::getReuseAddress(bool& enabled) const {
    return getFlag(_handle, SO_REUSEADDR, enabled);
}

bool Socket::setReuseAddress(bool enabled) {
    return set<int>(_handle, SO_REUSEADDR, enabled);
}

bool Socket::getKeepAlive(bool& enabled) const {
    return getFlag(_handle, SO_KEEPALIVE, enabled);
}

bool Socket::setKeepAlive(bool enabled) {
    // Left to itself, the system first asks after two hours.
    constexpr int kSilentSeconds = 60, kSecondsBetweenProbes = 10, kProbes = 6;
    set(_handle, TCP_KEEPIDLE, kSilentSeconds, IPPROTO_TCP);
    set(_handle, TCP_KEEPINTVL, kSecondsBetweenProbes, IPPROTO_TCP);
    set(_handle, TCP_KEEPCNT, kProbes, IPPROTO_TCP);
    // Only this switch decides the result; the timings before it are set as far as the socket
    // supports them. A silent, dead peer is noticed after about 60 + 6 * 10 = 120 seconds.
    return set<int>(_handle, SO_KEEPALIVE, enabled);
}

bool Socket::getOOBDataInLine(bool& enabled) const {
    return getFlag(_handle, SO_OOBINLINE, enabled);
}

bool Socket::setOOBDataInLine(bool enabled) {
    return set<int>(_handle, SO_OOBINLINE, enabled);
}

// Turns off the delay that gathers small writes into larger packets, which suits short messages
// that await an answer.
bool Socket::setNoDelay(bool enabled) {
    return set<int>(_handle, TCP_NODELAY, enabled, IPPROTO_TCP);
}

bool Socket::getSendBufferSize(int& bytes) const {
    return getBufferSize(_handle, SO_SNDBUF, bytes);
}

bool Socket::setSendBufferSize(int bytes) {
    // The kernel silently caps the size at a system-wide limit, so success does not prove that it
    // was granted; `getSendBufferSize` shows the actual one.
    return set(_handle, SO_SNDBUF, bytes);
}

bool Socket::getReceiveBufferSize(int& bytes) const {
    return getBufferSize(_handle, SO_RCVBUF, bytes);
}

bool Socket::setReceiveBufferSize(int bytes) {
    return set(_handle, SO_RCVBUF, bytes);
}

bool Socket::getDroppedDatagrams(unsigned int& count) const {
    // The kernel fills a whole array of memory counters, of which one entry is the number of
    // dropped packets.
    std::uint32_t counters[SK_MEMINFO_VARS] = {};
    if (!get(_handle, SO_MEMINFO, counters)) return false;
    count = counters[SK_MEMINFO_DROPS];
    return true;
}

bool Socket::getSendTimeout(int& milliseconds) const {
    return getTimeout(_handle, SO_SNDTIMEO, milliseconds);
}

bool Socket::setSendTimeout(int milliseconds) {
    // Also limits how long a blocking `connect` waits.
    return setTimeout(_handle, SO_SNDTIMEO, milliseconds);
}

bool Socket::getReceiveTimeout(int& milliseconds) const {
    // A result of 0 means that no time-out is set.
    return getTimeout(_handle, SO_RCVTIMEO, milliseconds);
}

bool Socket::setReceiveTimeout(int milliseconds) {
    return setTimeout(_handle, SO_RCVTIMEO, milliseconds);
}

bool Socket::getTimeToLive(unsigned char& hops) const {
    // This is the limit for multicast datagrams only; those to a single host keep the system's
    // own.
    return get(_handle, IP_MULTICAST_TTL, hops, IPPROTO_IP);
}

bool Socket::setTimeToLive(unsigned char hops) {
    return set(_handle, IP_MULTICAST_TTL, hops, IPPROTO_IP);
}

bool Socket::setIPAddMembership(const std::string& group, const std::string& interface) {
    // Linux would otherwise also deliver the groups that other sockets on this port have joined.
    return setMembership(_handle, IP_ADD_MEMBERSHIP, group, interface) &&
           set<int>(_handle, IP_MULTICAST_ALL, false, IPPROTO_IP);
}

bool Socket::setIPDropMembership(const std::string& group, const std::string& interface) {
    // Group and interface have to match those given when joining, or the kernel finds no
    // membership to end.
    return setMembership(_handle, IP_DROP_MEMBERSHIP, group, interface);
}

bool Socket::getOption(OptionEnum option, void* value) const {
    // `value` has to point to a `bool` for the flags, an `int` for the error number, sizes and
    // time-outs, and an `unsigned char` for the time to live.
    if (!value) return false;
    switch (option) {
        case OPTION_ERROR_NUMBER: return getErrorNumber(as<int>(value));
        case OPTION_BROADCAST: return getBroadcast(as<bool>(value));
        case OPTION_REUSE_ADDRESS: return getReuseAddress(as<bool>(value));
        case OPTION_KEEP_ALIVE: return getKeepAlive(as<bool>(value));
        case OPTION_OOB_DATA_IN_LINE: return getOOBDataInLine(as<bool>(value));
        case OPTION_SEND_BUFFER_SIZE: return getSendBufferSize(as<int>(value));
        case OPTION_RECEIVE_BUFFER_SIZE: return getReceiveBufferSize(as<int>(value));
        case OPTION_SEND_TIMEOUT: return getSendTimeout(as<int>(value));
        case OPTION_RECEIVE_TIMEOUT: return getReceiveTimeout(as<int>(value));
        case OPTION_TIME_TO_LIVE: return getTimeToLive(as<unsigned char>(value));
        // The membership options end here, as they can be set but not read.
        default: return false;
    }
}

bool Socket::setOption(OptionEnum option, void* value) {
    if (!value) return false;
    switch (option) {
        case OPTION_BROADCAST: return setBroadcast(as<bool>(value));
        case OPTION_REUSE_ADDRESS: return setReuseAddress(as<bool>(value));
        case OPTION_KEEP_ALIVE: return setKeepAlive(as<bool>(value));
        case OPTION_OOB_DATA_IN_LINE: return setOOBDataInLine(as<bool>(value));
        case OPTION_SEND_BUFFER_SIZE: return setSendBufferSize(as<int>(value));
        case OPTION_RECEIVE_BUFFER_SIZE: return setReceiveBufferSize(as<int>(value));
        case OPTION_SEND_TIMEOUT: return setSendTimeout(as<int>(value));
        case OPTION_RECEIVE_TIMEOUT: return setReceiveTimeout(as<int>(value));
        // The value is a `std::string` holding the group's numeric address. The empty interface
        // leaves the choice to the system; `setIPAddMembership` has to be called directly to name
        // one.
        case OPTION_ADD_MEMBERSHIP: return setIPAddMembership(as<std::string>(value), "");
        case OPTION_DROP_MEMBERSHIP: return setIPDropMembership(as<std::string>(value), "");
        case OPTION_TIME_TO_LIVE: return setTimeToLive(as<unsigned char>(value));
        // The error number ends here, since it can only be read.
        default: return false;
    }
}

}  // namespace quarnel
