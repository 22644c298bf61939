/*
 * Sends a command without arguments to the server's media processor, and succeeds only if the
 * media comes from a server archive and the reply reports success.
 */
#include "quarnel/strell/tools/MPEG2TSTranscoderControl.h"

#include "quarnel/strell/client/ClientConduit.h"

namespace quarnel::strell::tools {

bool MPEG2TSTranscoderControl::send(MPEG2TSCommandEnum id) {
    const ClientConduit* conduit = getConduit();
    if (!conduit || conduit->getMediaSourceType() != ClientConduit::SERVER_ARCHIVE) return false;
    Reply reply(nullptr);
    Command command(id, Command::MEDIA_PROCESSOR, &reply, nullptr);
    return sendCommand(command, true) && reply.getReturnStatus() == Reply::SUCCEEDED;
}

}  // namespace quarnel::strell::tools
