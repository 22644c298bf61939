#pragma once

#include "quarnel/protocols/jpip/Client.h"

namespace quarnel::protocols::jpip {

class QUARNEL_API StatusListener {
public:
    virtual ~StatusListener() = default;

    /// Called with `STATUS_IN_PROGRESS` on the thread that starts a request, and with its outcome
    /// on the request's thread. It must not call the client's `add`, `remove` or `disconnect`.
    virtual void statusUpdated(Client::StatusEnum /*status*/) {}
};

}  // namespace quarnel::protocols::jpip
