#pragma once

#include <functional>
#include <string>

#include "quarnel/strell/protocol/Command.h"

namespace quarnel::strell {

/// A command on its way, with its reply. It is a deep copy, so that no thread touches the sender's
/// memory, and the sender can give up on the command at any moment.
class Exchange {
public:
    using Completion = std::function<void(Exchange&)>;

    /// `original` must have a reply. `serviceID` is that of the conduit that sends it.
    Exchange(const Command& original, std::string serviceID, Completion completed);

    Command& getCommand() { return _command; }
    const std::string& getServiceID() const { return _serviceID; }

    /// One of these three ends the exchange, and calls its completion. The first is for a reply
    /// that was filled in place.
    void complete() { _completed(*this); }
    void answer(const Reply& reply);
    void fail(const std::string& reason = {});

    void copyReplyTo(Reply& reply) const;

private:
    Buffer _payload;
    Buffer _replyPayload;
    Reply _reply;
    Command _command;
    std::string _serviceID;
    Completion _completed;
};

/// Makes `target` hold the contents of `source`, read as far.
bool copyWithPosition(const Buffer& source, Buffer& target);

}  // namespace quarnel::strell
