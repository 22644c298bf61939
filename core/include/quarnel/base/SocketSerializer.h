#pragma once

#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Serializer.h"
#include "quarnel/base/Socket.h"

namespace quarnel {

/// Writes to a borrowed, connected socket in batches of 64 KiB. Call `flush` after each record.
class QUARNEL_API SocketSerializer : public Serializer {
public:
    /// When the socket takes nothing, a write waits for it, up to `patience` milliseconds at a
    /// time; 0 waits until the connection ends. A blocking socket first spends its own time-out.
    explicit SocketSerializer(Socket* socket, unsigned int patience = 0);
    SocketSerializer(const SocketSerializer&) = delete;
    SocketSerializer& operator=(const SocketSerializer&) = delete;
    /// Flushes.
    ~SocketSerializer() override;

    /// Sends all that is staged. After a failure only the unsent bytes stay staged.
    bool flush();

private:
    int write(const unsigned char* data, unsigned int length) override;
    /// At least one byte, or -1.
    int sendSome(const unsigned char* data, unsigned int length);

    Socket* _socket;
    unsigned int _patience;
    std::vector<unsigned char> _staged;
};

}  // namespace quarnel
