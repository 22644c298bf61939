#pragma once

#include <string>

#include "quarnel/strell/protocol/Command.h"
#include "quarnel/strell/protocol/Event.h"

namespace quarnel::strell {

// The messages on the connection. A client sends commands, with neither kind nor length in front.
// A server opens each message with its kind; a reader skips a kind that it does not know.

enum class MessageKind : unsigned int {
    Reply = 0,  ///< The number of the command, then its `Reply`.
    Event = 1   ///< An `Event`.
};

/// `serviceID` travels only with an external command for a service's command handler.
bool writeCommandMessage(Serializer& out, const Command& command, const std::string& serviceID);
bool readCommandMessage(Deserializer& in, Command& command, std::string& serviceID);

/// False, with nothing written, while the command is unanswered.
bool writeReplyMessage(Serializer& out, const Command& command);
/// The event goes out as one of the server.
bool writeEventMessage(Serializer& out, Event event);

}  // namespace quarnel::strell
