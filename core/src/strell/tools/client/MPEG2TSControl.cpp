/*
 * Asks the server for the offset that belongs to a timestamp, and works only if the media comes
 * from a server, live over UDP or from an archive.
 */
#include "quarnel/strell/tools/MPEG2TSControl.h"

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/strell/client/ClientConduit.h"
#include "quarnel/strell/tools/MPEG2TSCommandEnum.h"

namespace quarnel::strell::tools {

bool MPEG2TSControl::getPTSOffset(unsigned long long& offset, unsigned long long& foundPTS,
                                  unsigned long long pts) {
    const ClientConduit* conduit = getConduit();
    // Without a conduit the source counts as NONE, which leads to false below.
    const auto source = conduit ? conduit->getMediaSourceType() : ClientConduit::NONE;
    const bool live = source == ClientConduit::SERVER_UDP;
    if (!live && source != ClientConduit::SERVER_ARCHIVE) return false;

    Buffer question;
    Buffer answer;
    Reply reply(&answer);
    // Live media is asked of one conduit's media handler, by its number; an archive is asked of
    // the media processor, with 0.
    Command command(GET_PTS_OFFSET, live ? Command::SERVER_MEDIA_HANDLER : Command::MEDIA_PROCESSOR,
                    &reply, &question, live ? conduit->getServerConduitNumber() : 0);
    // Each part runs only if the one before it succeeded, so the answer is not read unless the
    // server reported success.
    return BufferSerializer(&question).serialize(pts) && sendCommand(command, true) &&
           reply.getReturnStatus() == Reply::SUCCEEDED &&
           BufferDeserializer(&answer).deserializeAll(offset, foundPTS);
}

}  // namespace quarnel::strell::tools
