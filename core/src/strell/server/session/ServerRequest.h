#pragma once

#include <memory>
#include <string>
#include <utility>

#include "core/src/strell/protocol/Lists.h"
#include "core/src/strell/protocol/Outcome.h"
#include "core/src/strell/protocol/Routing.h"
#include "core/src/strell/server/session/ServerSendThread.h"
#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"

namespace quarnel::strell {

/// A client's command with its reply and both payloads. It is answered exactly once: one that is
/// dropped unanswered fails. It may outlive its session, and its answer then goes nowhere.
class ServerRequest {
public:
    explicit ServerRequest(std::shared_ptr<ServerSendThread> sender) : _sender(std::move(sender)) {
        Routing::setAbandonment(_command, [this] { return !_sender || _sender->isAbandoned(); });
    }
    ~ServerRequest() { sendReply(); }

    Command& command() { return _command; }

    template <class... Fields>
    bool read(Fields&... fields) {
        return BufferDeserializer(&_payload).deserializeAll(fields...);
    }
    template <class... Fields>
    bool write(const Fields&... fields) {
        return BufferSerializer(&_replyPayload).serializeAll(fields...);
    }
    template <class Items>
    bool writeList(const Items& items) {
        BufferSerializer out(&_replyPayload);
        return strell::writeList(out, items);
    }

    void answer(const Outcome& outcome) {
        _reply.setReturnStatus(outcome ? Reply::SUCCEEDED : Reply::FAILED);
        _reply.setReturnStatusString(outcome.text);
        sendReply();
    }
    /// Sends the reply as a `CommandHandler` has filled it.
    void sendReply() {
        if (!_sender) return;
        if (_reply.getReturnStatus() == Reply::PENDING) _reply.setReturnStatus(Reply::FAILED);
        std::exchange(_sender, nullptr)->queueReply(_command);
    }

private:
    std::shared_ptr<ServerSendThread> _sender;  ///< Null once answered.
    Buffer _payload;
    Buffer _replyPayload;
    Reply _reply{&_replyPayload};
    Command _command{0, 0, &_reply, &_payload};
};

/// The two ends of a client's connection, in dotted decimal.
struct Endpoints {
    std::string localAddress;
    std::string peerAddress;

    /// A client may have media sent to, or fetched from, no host but its own.
    bool isPeer(const std::string& host) const {
        std::string address;
        return host == peerAddress || (Socket::resolve(address, host) && address == peerAddress);
    }
};

}  // namespace quarnel::strell
