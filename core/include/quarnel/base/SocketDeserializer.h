#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Socket.h"

namespace quarnel {

/// Reads from a borrowed, connected socket, never more than is asked for. A read fails when the
/// peer closes the connection.
class QUARNEL_API SocketDeserializer : public Deserializer {
public:
    /// When the socket has nothing, a read waits for it, up to `patience` milliseconds at a time;
    /// 0 waits until the connection ends. A blocking socket first spends its own time-out.
    explicit SocketDeserializer(Socket* socket, unsigned int patience = 0)
        : _socket(socket), _patience(patience) {}

    /// Tells that the socket was just found readable: receiving nothing then means it is closed.
    void selectReturnedReadReady() { _ready = true; }

private:
    int read(unsigned char* data, unsigned int length) override;

    Socket* _socket;
    unsigned int _patience;
    bool _ready = false;
};

}  // namespace quarnel
