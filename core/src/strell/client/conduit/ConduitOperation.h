#pragma once

#include <mutex>

#include "core/src/strell/client/conduit/ClientMediaAcquisitionThread.h"
#include "core/src/strell/protocol/Log.h"
#include "quarnel/strell/client/ClientConduit.h"

namespace quarnel::strell {

/// The scope of an operation that changes a conduit: its log, and the conduit's lock.
class ClientConduit::Operation : public OperationLog {
public:
    Operation(ClientConduit& conduit, const char* name)
        : OperationLog{"ClientConduit", name}, _conduit(conduit) {
        // The lock's holder waits for that thread, which therefore must never wait for the lock.
        const AcquisitionThread thread = conduit.getMediaAcquisitionThread();
        if (!thread || !thread->isCurrent()) _lock = std::unique_lock(conduit._operationMutex);
    }

    /// Each logs why not.
    bool isAllowed() const {
        return _lock.owns_lock() || fail("Not allowed on the conduit's own thread.");
    }
    bool hasThread() const { return isAllowed() && _conduit.requireThread(method); }
    bool canRead(unsigned int bufferLength) const {
        return hasThread() && (bufferLength > 0 || fail("The acquisition buffer length is zero."));
    }

private:
    ClientConduit& _conduit;
    std::unique_lock<std::mutex> _lock;
};

}  // namespace quarnel::strell
