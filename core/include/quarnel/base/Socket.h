#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Semaphore.h"

namespace quarnel {

/// An IPv4 stream or datagram socket, blocking at first. One thread may send while another
/// receives; all else is for the owner to serialise.
///
/// Transfers return the number of bytes moved, 0 when the call would block or was refused by
/// the peer, and -1 for a time-out or any other failure. A closed peer never raises a signal.
class QUARNEL_API Socket {
public:
    enum TypeEnum { TYPE_TCP = 0, TYPE_UDP = 1 };

    /// Each with the type that the `value` of `getOption` and `setOption` points to.
    enum OptionEnum {
        OPTION_ERROR_NUMBER = 0,         ///< `int`, read only
        OPTION_BROADCAST = 1,            ///< `bool`
        OPTION_REUSE_ADDRESS = 2,        ///< `bool`
        OPTION_KEEP_ALIVE = 3,           ///< `bool`
        OPTION_OOB_DATA_IN_LINE = 4,     ///< `bool`
        OPTION_SEND_BUFFER_SIZE = 5,     ///< `int`
        OPTION_RECEIVE_BUFFER_SIZE = 6,  ///< `int`
        OPTION_SEND_TIMEOUT = 7,         ///< `int`
        OPTION_RECEIVE_TIMEOUT = 8,      ///< `int`
        OPTION_ADD_MEMBERSHIP = 9,       ///< `std::string`, the group; write only
        OPTION_DROP_MEMBERSHIP = 10,     ///< `std::string`, the group; write only
        OPTION_TIME_TO_LIVE = 11         ///< `unsigned char`
    };

    enum SelectEnum { SELECT_READ = 0, SELECT_WRITE = 1, SELECT_EXCEPTION = 2 };
    enum SelectStatusEnum {
        SELECT_STATUS_READY = 0,
        SELECT_STATUS_TIMEOUT = 1,
        SELECT_STATUS_ERROR = 2
    };

    /// Whether the resolver knows `host`, in any address family.
    static bool isValidAddress(const std::string& host);
    /// The first IPv4 address of `host`, in dotted decimal.
    static bool resolve(std::string& address, const std::string& host);
    static bool isMulticast(const std::string& host);

    Socket() = default;
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;
    ~Socket();

    /// False when the socket is already valid.
    bool create(TypeEnum type);
    bool isValid() const { return _handle >= 0; }
    /// Makes the calls in which other threads are blocked return, and all later transfers fail or
    /// find the end. Unlike `close`, safe while those threads use the socket.
    bool shutdown();
    /// Ends the calls in which other threads wait, except that a `send` goes on.
    bool close();
    bool setBlocking(bool blocking);

    /// A stream gets a given port also while connections of an earlier one linger there.
    bool bind(unsigned short port);
    /// Binds to every interface when `address` is not one of this machine.
    bool bind(const std::string& address, unsigned short port);
    bool listen(unsigned int backlog);
    /// `client` must not be valid yet. It takes over the blocking mode of this socket.
    bool accept(Socket* client);
    /// On a non-blocking socket, true also while the connection is still being made.
    bool connect(const std::string& host, unsigned short port);

    int send(const unsigned char* data, unsigned int length);
    /// A name is resolved at each call. An empty `host` repeats the last destination; a `length` of
    /// 0 only sets it.
    int sendTo(const unsigned char* data, unsigned int length, const std::string& host,
               unsigned int port);
    /// Also 0 when a stream's peer has closed it. A datagram longer than `size` is lost, and -1.
    int receive(unsigned char* buffer, unsigned int size);
    /// The same. Sets `address` and `port` only when bytes arrived.
    int receiveFrom(unsigned char* buffer, unsigned int size, std::string& address,
                    unsigned int& port);
    /// Leaves the bytes queued. Here a call that would block gives -1, so 0 is the end of a stream.
    int peek(unsigned char* buffer, unsigned int size);
    /// 0 milliseconds poll. A closed or broken connection counts as readable and writable.
    SelectStatusEnum select(SelectEnum which, unsigned int milliseconds);
    /// Whether a stream's peer has stopped sending, though some of its bytes may still be unread.
    bool hasPeerClosed() const;

    bool getAddress(std::string& address) const;
    bool getPeerAddress(std::string& address) const;
    /// 0 on failure.
    unsigned short getPort() const;
    unsigned short getPeerPort() const;

    /// Takes the pending `errno` value, such as the outcome of a non-blocking `connect`.
    bool getErrorNumber(int& number) const;
    bool getBroadcast(bool& enabled) const;
    bool setBroadcast(bool enabled);
    bool getReuseAddress(bool& enabled) const;
    bool setReuseAddress(bool enabled);
    bool getKeepAlive(bool& enabled) const;
    /// Whether a connection ends after two minutes without any sign of its peer's system.
    bool setKeepAlive(bool enabled);
    bool getOOBDataInLine(bool& enabled) const;
    bool setOOBDataInLine(bool enabled);
    /// Sends small records at once instead of gathering them.
    bool setNoDelay(bool enabled);
    /// Buffer sizes count payload, without the kernel's bookkeeping; the system may cap them.
    bool getSendBufferSize(int& bytes) const;
    bool setSendBufferSize(int bytes);
    bool getReceiveBufferSize(int& bytes) const;
    bool setReceiveBufferSize(int bytes);
    /// How many datagrams the system has dropped so far, mostly for want of room in the buffer.
    bool getDroppedDatagrams(unsigned int& count) const;
    /// A time-out of 0 waits without limit.
    bool getSendTimeout(int& milliseconds) const;
    bool setSendTimeout(int milliseconds);
    bool getReceiveTimeout(int& milliseconds) const;
    bool setReceiveTimeout(int milliseconds);
    /// Of multicast datagrams.
    bool getTimeToLive(unsigned char& hops) const;
    bool setTimeToLive(unsigned char hops);
    /// Addresses in dotted decimal; the system picks the interface when that is empty.
    bool setIPAddMembership(const std::string& group, const std::string& interface);
    bool setIPDropMembership(const std::string& group, const std::string& interface);

    bool getOption(OptionEnum option, void* value) const;
    bool setOption(OptionEnum option, void* value);

private:
    /// Where datagrams go.
    struct Destination {
        std::uint32_t address;
        unsigned short port;
    };

    bool setDestination(const std::string& host, unsigned int port);

    std::atomic<int> _handle = -1;
    std::optional<Destination> _destination;
    Semaphore _sendLock;
    Semaphore _receiveLock;
};

}  // namespace quarnel
