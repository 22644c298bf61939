#include "core/src/strell/protocol/Framing.h"

#include "core/src/strell/protocol/Routing.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel::strell {

namespace {

bool isForService(const Command& command) {
    return command.getClassification() != Command::INTERNAL &&
           command.getDestination() == Command::SERVICE_COMMAND_HANDLER;
}

bool writeKind(Serializer& out, MessageKind kind) {
    return out.serialize(static_cast<unsigned int>(kind));
}

}  // namespace

bool writeCommandMessage(Serializer& out, const Command& command, const std::string& serviceID) {
    return out.serialize(command) && (!isForService(command) || out.serialize(serviceID));
}

bool readCommandMessage(Deserializer& in, Command& command, std::string& serviceID) {
    serviceID.clear();
    return in.deserialize(command) && (!isForService(command) || in.deserialize(serviceID));
}

bool writeReplyMessage(Serializer& out, const Command& command) {
    const Reply* reply = command.getReply();
    return reply && reply->getReturnStatus() != Reply::PENDING &&
           writeKind(out, MessageKind::Reply) && out.serializeAll(command.getNumber(), *reply);
}

bool writeEventMessage(Serializer& out, Event event) {
    Routing::setType(event, Event::SERVER);
    return writeKind(out, MessageKind::Event) && out.serialize(event);
}

}  // namespace quarnel::strell
