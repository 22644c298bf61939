/*
 * Answers a command that asks where in an archive a presentation time lies. The file is opened at
 * the first such command and stays open for the next, until `setArchive` names another. Each step
 * gives either a failure's text or nothing, and `conclude` turns that into the status of the
 * reply.
 */
#include "core/src/strell/tools/server/PTSLookup.h"

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/strell/tools/MPEG2TSCommandEnum.h"

namespace quarnel::strell::tools {

void conclude(Reply& reply, const std::optional<std::string>& failure) {
    if (failure) reply.setReturnStatusString(*failure);
    reply.setReturnStatus(failure ? Reply::FAILED : Reply::SUCCEEDED);
}

void PTSLookup::setArchive(const std::string& filename) {
    _filename = filename;
    _utilities.reset();
}

void PTSLookup::answer(Command& command, unsigned long long start) {
    Reply* reply = command.getReply();
    // The result has nowhere to go without a reply, so no search is made.
    if (!reply) return;
    // Peers know the text by this spelling.
    conclude(*reply, command.getID() == GET_PTS_OFFSET
                         ? handleGetPTSOffset(command, start)
                         : "Unknown comand ID (" + std::to_string(command.getID()) + ").");
}

std::optional<std::string> PTSLookup::handleGetPTSOffset(Command& command,
                                                         unsigned long long start) {
    const auto isInterrupted = [&] { return command.isAbandoned(); };
    // Opening may take long too, so it also heeds the abandoned command. A failed attempt is made
    // again at the next command.
    if (!_utilities.isInitialized() &&
        !initializeAnyStream(_utilities, _filename, true, isInterrupted)) {
        return "System utilities failed to initialize.";
    }
    if (!command.getPayload()) return "Command payload is NULL.";
    if (!command.getReply()->getPayload()) return "Reply payload is NULL.";

    // The request holds one 64-bit number, the time sought.
    std::uint64_t pts = 0;
    if (!BufferDeserializer(command.getPayload()).deserialize(pts)) return "Deserialization error.";

    std::uint64_t offset = 0;
    std::uint64_t found = 0;
    if (!_utilities.getPTSOffset(offset, found, pts, start, isInterrupted)) {
        return std::string("Failed to get PTS offset for ") + _ptsLabel + " = " +
               std::to_string(pts) + " and start offset = " + std::to_string(start) + ".";
    }
    BufferSerializer out(command.getReply()->getPayload());
    // Peers read the numbers in this order: first the byte offset, then the time that was found
    // there.
    if (!out.serialize(offset) || !out.serialize(found)) return "Serialization error.";
    return std::nullopt;
}

}  // namespace quarnel::strell::tools
