#pragma once

#include <functional>
#include <list>
#include <string>

#include "core/src/strell/client/connection/Exchange.h"
#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"

namespace quarnel::strell {

/// An internal command that its sender waits for: the fields that go out, and those that return.
class Request {
public:
    /// Sends a command on its way; false when the completion will never be called.
    using Router = std::function<bool(Command&, Exchange::Completion)>;

    /// A request without fields has no payload.
    template <class... Fields>
    explicit Request(Command::InternalIDEnum id, const Fields&... fields) : _id(id) {
        write(fields...);
    }

    template <class... Fields>
    void write(const Fields&... fields) {
        _isIntact = _isIntact && BufferSerializer(&_payload).serializeAll(fields...);
    }

    /// Addresses the request as one of the client itself.
    Command makeCommand(Command::InternalLocationEnum destination,
                        unsigned int destinationConduitNumber = 0);
    /// Routes `command`, which `makeCommand` gave, and waits. True when it has succeeded.
    bool send(Command& command, const Router& route);
    bool hasSucceeded() const { return _reply.getReturnStatus() == Reply::SUCCEEDED; }
    /// Why it failed, or what the server adds to a success; may be empty.
    std::string getStatusText() const { return _reply.getReturnStatusString(); }

    /// Reads the next fields of the reply.
    template <class... Fields>
    bool read(Fields&... fields) {
        return _reader.deserializeAll(fields...);
    }
    /// A failure empties the list.
    template <class Item>
    bool readList(std::list<Item>& items) {
        if (readEach([&] { return read(items.emplace_back()); })) return true;
        items.clear();
        return false;
    }
    /// Reads a count, and calls `readItem` that often or until it fails.
    bool readEach(const std::function<bool()>& readItem);

private:
    Command::InternalIDEnum _id;
    Buffer _payload;
    bool _isIntact = true;
    Buffer _replyPayload;
    Reply _reply{&_replyPayload};
    BufferDeserializer _reader{&_replyPayload};
};

}  // namespace quarnel::strell
