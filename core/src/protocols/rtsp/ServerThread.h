#pragma once

#include <atomic>

#include "quarnel/base/Thread.h"

namespace quarnel::protocols::rtsp {

/// A thread of the server. Each kind ends in its destructor, having woken whatever it waits in.
class ServerThread : public Thread {
public:
    bool start() { return Thread::start(getNormalPriority(), kStackSize); }

protected:
    /// The longest wait for a socket, in milliseconds.
    static constexpr unsigned int kPatience = 1000;

    std::atomic<bool> _stopping = false;

private:
    static constexpr unsigned int kStackSize = 1 << 20;
};

}  // namespace quarnel::protocols::rtsp
