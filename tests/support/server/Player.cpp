/*
 * Opens the two TCP connections that playing an archive takes: one for commands and their replies,
 * the other for media. The constructor asks for the archive over the first and learns from the
 * answer which port to connect the second to. Every command goes through `ask`, which reads the
 * reply before it returns, so one request is finished before the next is sent.
 */
#include "tests/support/server/Player.h"

#include <stdexcept>

#include "core/src/strell/protocol/Routing.h"
#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/SocketDeserializer.h"
#include "quarnel/base/SocketSerializer.h"
#include "quarnel/strell/protocol/Playback.h"

namespace quarnel::test {

using namespace strell;

namespace {

void connect(Socket& socket, unsigned short port) {
    if (!socket.create(Socket::TYPE_TCP) || !socket.connect("127.0.0.1", port)) {
        throw std::runtime_error("cannot connect");
    }
}

}  // namespace

Player::Player(unsigned short port, const ArchiveInformation& archive, unsigned int payloadLength,
               bool pacesAtMediaRate) {
    connect(_control, port);
    Buffer order;
    BufferSerializer(&order).serializeAll(archive.getServiceID(), archive, payloadLength,
                                          pacesAtMediaRate, static_cast<unsigned int>(TCP));
    Buffer answer;
    ask(Command::ACQUIRE_ARCHIVE, &order, &answer);
    std::string address;
    unsigned int deliveryPort = 0;
    // The address has to be read to reach the port behind it, but is not used: `connect` goes to
    // loopback in any case.
    BufferDeserializer(&answer).deserializeAll(address, deliveryPort);
    connect(_media, deliveryPort);
}

void Player::ask(unsigned int id, Buffer* payload, Buffer* answer) {
    Reply reply(answer);
    Command command(id, Command::MEDIA_DELIVERY_THREAD, &reply, payload);
    Routing::makeInternal(command, Command::CLIENT_CONDUIT);
    SocketSerializer out(&_control);
    unsigned int kind = 0;
    unsigned int number = 0;
    if (!out.serialize(command) || !out.flush() ||
        !SocketDeserializer(&_control).deserializeAll(kind, number, reply) ||
        reply.getReturnStatus() != Reply::SUCCEEDED) {
        throw std::runtime_error("the server refused: " + reply.getReturnStatusString());
    }
}

}  // namespace quarnel::test
