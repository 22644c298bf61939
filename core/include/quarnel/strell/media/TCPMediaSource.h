#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/media/TCPEndpoint.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

/// Receives media over one TCP connection. A connection that the peer closes in good order ends
/// the media; one that is reset, or cut amid a chunk, is a failure.
///
/// Reverse play needs `CHUNKED` or a server at the other end, and a buffer that holds a whole
/// block.
class QUARNEL_API TCPMediaSource : public MediaSource, public TCPEndpoint {
public:
    /// Connects.
    TCPMediaSource(const std::string& address, unsigned short port, bool managesTiming = false,
                   unsigned long long baseOffset = 0);
    /// Listens.
    explicit TCPMediaSource(unsigned short port, bool managesTiming = false,
                            unsigned long long baseOffset = 0);

    /// The local port of a source that connects; 0 for any.
    unsigned short getSourcePort() const { return _sourcePort; }
    void setSourcePort(unsigned short port) { _sourcePort = port; }
    /// How long `acquire` waits for bytes, in milliseconds.
    unsigned int getReceiveTimeout() const { return _receiveTimeout; }
    void setReceiveTimeout(unsigned int milliseconds) { _receiveTimeout = milliseconds; }
    /// The bytes of the present chunk that are still to come.
    unsigned int getCurrentChunkLength() const { return _chunk.remaining; }

    bool isOpen() const override { return _socket.isValid(); }
    bool open() override;
    void close() override { _socket.close(); }

    StatusEnum acquire(unsigned char* buffer, unsigned int length, unsigned int& acquired,
                       bool serverControlled) override;
    /// Discards what is under way in the old direction. A server is then sent the acknowledgement
    /// for which it waits. `offset` is not used.
    bool setDirection(DirectionEnum direction, bool serverControlled, int offset) override;

private:
    friend class ClientMediaAcquisitionThread;

    /// All that has come over the present connection.
    unsigned long long getReceivedLength() const { return _receivedLength; }
    /// All that a server had sent before it turned. The next `setDirection` discards exactly that;
    /// without it, what comes until the connection is quiet, which on a slow one can be too little.
    void setTurningLength(unsigned long long length) { _turningLength = length; }

    /// What has arrived of a chunk, which may take several acquisitions.
    struct Chunk {
        std::array<unsigned char, 4> prefix{};
        unsigned int prefixLength = 0;
        unsigned int remaining = 0;
        std::vector<unsigned char> held;  ///< In reverse, until the chunk is whole.
    };

    enum class Arrival { Bytes, Nothing, Closed, Broken };

    Arrival receive(unsigned char* buffer, unsigned int length, unsigned int& count,
                    unsigned int timeout);
    Arrival receivePrefix();
    Arrival receiveRestOfChunk();
    unsigned int handOverChunk(unsigned char* buffer, unsigned int length);

    StatusEnum acquireStream(unsigned char* buffer, unsigned int length, unsigned int& acquired);
    StatusEnum acquireReverseBlock(unsigned char* buffer, unsigned int length,
                                   unsigned int& acquired);
    StatusEnum acquireChunk(unsigned char* buffer, unsigned int length, unsigned int& acquired);

    bool drain();
    bool drainUpTo(unsigned long long length);
    bool skipRestOfChunk();

    unsigned short _sourcePort = 0;
    unsigned int _receiveTimeout = 250;
    unsigned long long _receivedLength = 0;
    std::optional<unsigned long long> _turningLength;
    Chunk _chunk;
};

}  // namespace quarnel::strell
