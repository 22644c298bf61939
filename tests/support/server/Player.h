#pragma once

#include "quarnel/base/Socket.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"
#include "quarnel/strell/protocol/Command.h"

namespace quarnel::test {

/// The least client that can play an archive over TCP, so that measuring a server costs little
/// beside it. Throws on failure.
class Player {
public:
    Player(unsigned short port, const strell::ArchiveInformation& archive,
           unsigned int payloadLength, bool pacesAtMediaRate);

    void start() { ask(strell::Command::START_MEDIA_ACQUISITION, nullptr, nullptr); }
    Socket& media() { return _media; }

private:
    void ask(unsigned int id, Buffer* payload, Buffer* answer);

    Socket _control;
    Socket _media;
};

}  // namespace quarnel::test
