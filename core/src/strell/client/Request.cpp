#include "core/src/strell/client/Request.h"

#include <future>

#include "core/src/strell/protocol/Routing.h"

namespace quarnel::strell {

namespace {

/// A few bytes of a reply can stand for an item of hundreds, so its length alone is no bound.
constexpr unsigned int kMaximumItems = 1'000'000;

}  // namespace

Command Request::makeCommand(Command::InternalLocationEnum destination,
                             unsigned int destinationConduitNumber) {
    Buffer* payload = _payload.getLength() > 0 ? &_payload : nullptr;
    Command command(_id, destination, &_reply, payload, destinationConduitNumber);
    Routing::makeInternal(command, Command::CLIENT);
    return command;
}

bool Request::send(Command& command, const Router& route) {
    if (!_isIntact) {
        _reply.setReturnStatusString("Serialization error.");
        return false;
    }
    const auto answered = std::make_shared<std::promise<void>>();
    const std::future<void> answer = answered->get_future();
    const bool routed = route(command, [this, answered](Exchange& exchange) {
        exchange.copyReplyTo(_reply);
        answered->set_value();
    });
    if (!routed) return false;
    answer.wait();
    return hasSucceeded();
}

bool Request::readEach(const std::function<bool()>& readItem) {
    unsigned int count = 0;
    if (!read(count) || count > kMaximumItems) return false;
    for (; count > 0; --count) {
        if (!readItem()) return false;
    }
    return true;
}

}  // namespace quarnel::strell
