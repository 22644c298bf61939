/*
 * Decodes program stream media once the base handler has accepted it, and passes each PES packet
 * to onPESPacket, whose body here is empty. A new media source resets the decoder, so that the
 * start of a packet from one source is not joined to data from another.
 */
#include "quarnel/strell/tools/MPEG2PSServerMediaHandler.h"

#include "core/src/strell/protocol/Log.h"
#include "core/src/strell/tools/demultiplexing/TransportReader.h"

namespace quarnel::strell::tools {

using namespace codecs::mpeg2;

// Program streams.

bool MPEG2PSServerMediaHandler::initialize() {
    return _decoder.initialize() ||
           ClassLog{"MPEG2PSServerMediaHandler"}.fail(
               "initialize", "The program stream decoder failed to initialize.");
}

bool MPEG2PSServerMediaHandler::receiveMedia(const unsigned char* data, unsigned int length,
                                             unsigned long long offset, unsigned int& lengthRead,
                                             Archive* archive,
                                             unsigned long long& offsetAdjustment) {
    if (!ServerMediaHandler::receiveMedia(data, length, offset, lengthRead, archive,
                                          offsetAdjustment)) {
        return false;
    }
    // A failed read is no failure of the method, because the base handler has already taken the
    // media by then.
    if (_decoder.read(data, length)) {
        PESPacket* packet = nullptr;
        while (_decoder.decode(packet) == DecodeStatusEnum::DECODED) onPESPacket(packet);
    }
    return true;
}

bool MPEG2PSServerMediaHandler::mediaSourceSet(ArchiveInformation&, bool) {
    _decoder.reset();
    return true;
}

void MPEG2PSServerMediaHandler::onPESPacket(PESPacket*) {}

}  // namespace quarnel::strell::tools
