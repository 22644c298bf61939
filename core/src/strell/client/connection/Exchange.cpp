#include "core/src/strell/client/connection/Exchange.h"

#include "core/src/strell/protocol/Routing.h"

namespace quarnel::strell {

namespace {

void copyReply(const Reply& source, Reply& target) {
    const bool intact = !source.getPayload() || !target.getPayload() ||
                        copyWithPosition(*source.getPayload(), *target.getPayload());
    const bool succeeded = intact && source.getReturnStatus() == Reply::SUCCEEDED;
    target.setReturnStatus(succeeded ? Reply::SUCCEEDED : Reply::FAILED);
    target.setReturnStatusString(source.getReturnStatusString());
}

}  // namespace

bool copyWithPosition(const Buffer& source, Buffer& target) {
    target.clear();
    return source.copy(target) && target.seek(source.getReadOffset());
}

Exchange::Exchange(const Command& original, std::string serviceID, Completion completed)
    : _payload(original.getPayload() ? original.getPayload()->getBlockLength() : 0),
      _reply(original.getReply()->getPayload() ? &_replyPayload : nullptr),
      _command(original.getID(), original.getDestination(), &_reply,
               original.getPayload() ? &_payload : nullptr, original.getDestinationConduitNumber()),
      _serviceID(std::move(serviceID)),
      _completed(std::move(completed)) {
    Routing::setClassification(_command, original.getClassification());
    Routing::setOrigin(_command, original.getOrigin());
    Routing::setOriginConduitNumber(_command, original.getOriginConduitNumber());
    Routing::setNumber(_command, original.getNumber());
    if (original.getPayload()) copyWithPosition(*original.getPayload(), _payload);
}

void Exchange::answer(const Reply& reply) {
    copyReply(reply, _reply);
    complete();
}

void Exchange::fail(const std::string& reason) {
    _reply.setReturnStatus(Reply::FAILED);
    _reply.setReturnStatusString(reason);
    complete();
}

void Exchange::copyReplyTo(Reply& reply) const {
    copyReply(_reply, reply);
}

}  // namespace quarnel::strell
