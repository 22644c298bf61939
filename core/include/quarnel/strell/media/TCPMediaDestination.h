#pragma once

#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/media/MediaDestination.h"
#include "quarnel/strell/media/TCPEndpoint.h"

namespace quarnel::strell {

/// Sends media over one TCP connection, which any error closes. `open`, `write` and
/// `testConnection` may be called from different threads.
class QUARNEL_API TCPMediaDestination : public MediaDestination, public TCPEndpoint {
public:
    /// Connects.
    TCPMediaDestination(const std::string& address, unsigned short port,
                        unsigned int connectionTimeout = 0, TransferModeEnum mode = STREAM);
    /// Listens.
    explicit TCPMediaDestination(unsigned short port, unsigned int connectionTimeout = 0,
                                 TransferModeEnum mode = STREAM);
    TCPMediaDestination(const TCPMediaDestination& other);
    TCPMediaDestination& operator=(const TCPMediaDestination& other);
    /// Closes.
    ~TCPMediaDestination() override;

    /// How long `write` waits for the connection to take more bytes, in milliseconds.
    unsigned int getSendTimeout() const { return _sendTimeout; }
    void setSendTimeout(unsigned int milliseconds) { _sendTimeout = milliseconds; }
    /// In bytes; 0 keeps the system's.
    unsigned int getSendBufferLength() const { return _sendBufferLength; }
    void setSendBufferLength(unsigned int bytes) { _sendBufferLength = bytes; }

    bool isOpen() const override { return _socket.isValid(); }
    bool open() override;
    /// Sends what is left of the last block first, unless the peer takes nothing for two seconds.
    /// Cuts short what other threads are doing.
    void close() override;
    /// Whether the peer is still there.
    bool testConnection();

    /// Sends what is left of the last block. False when the connection does not take it all in
    /// time; ask again then.
    bool flush() override;
    /// A block is taken whole or not at all; what the connection does not take of it in time goes
    /// out first in the next call. `reverse` needs `CHUNKED`.
    StatusEnum write(const unsigned char* data, unsigned int length, unsigned int& written,
                     bool reverse) override;

private:
    Failure establish();
    bool send(std::span<const unsigned char> bytes, unsigned int& sent);
    bool sendPending();
    StatusEnum writeChunk(std::span<const unsigned char> block, unsigned int& written);
    StatusEnum writePlain(std::span<const unsigned char> block, unsigned int& written);
    bool abandon(const char* reason);

    std::mutex _mutex;
    unsigned int _sendTimeout = 150;
    unsigned int _sendBufferLength = 0;
    std::vector<unsigned char> _pending;
};

}  // namespace quarnel::strell
