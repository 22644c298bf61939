#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Socket.h"
#include "quarnel/base/Thread.h"

namespace quarnel::strell {

/// The sending side of a remote import: listens for a server conduit, and streams a file to it.
/// The thread ends with the file or the connection. One application thread at a time drives it.
class QUARNEL_API ImportDeliveryThread : public Thread {
public:
    static constexpr unsigned int BUFFER_LENGTH = 16384;

    ImportDeliveryThread();
    ~ImportDeliveryThread() override;

    /// From the next `start` on, listens only on `localAddress` and serves only `serverAddress`,
    /// both in dotted decimal. An empty one stands for any.
    void setEndpoints(const std::string& localAddress, const std::string& serverAddress);

    /// Listens, paused, on `port`, or with 0 on a free one. `length` receives the file's bytes.
    bool start(const std::string& filename, bool sliced, unsigned short port,
               unsigned long long& length, std::string& error);
    /// The port that the last `start` bound.
    unsigned short getPort() const { return _port; }
    /// Both are false when the thread is not running.
    bool startMediaDelivery() { return setMode(Mode::Sending); }
    bool stopMediaDelivery() { return setMode(Mode::Paused); }
    void stop();

protected:
    void run() override;

private:
    class Input;
    enum class Mode { Paused, Sending, Ending };

    std::string listen(unsigned short port);
    bool setMode(Mode mode);
    bool isEnding();
    bool awaitSending();
    bool accept(Socket& connection);
    bool send(Socket& connection, const unsigned char* data, unsigned int length);

    std::string _localAddress;
    std::string _serverAddress;
    unsigned short _port = 0;
    Socket _listener;
    std::unique_ptr<Input> _input;
    std::mutex _mutex;
    std::condition_variable _modeChanged;
    Mode _mode = Mode::Ending;
};

}  // namespace quarnel::strell
