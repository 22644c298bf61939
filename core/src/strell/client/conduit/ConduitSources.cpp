// How a conduit gains and loses its media source.

#include <limits>

#include "core/src/strell/client/Request.h"
#include "core/src/strell/client/conduit/ConduitOperation.h"
#include "quarnel/strell/client/Client.h"
#include "quarnel/strell/media/TCPMediaSource.h"
#include "quarnel/strell/media/UDPMediaSource.h"

namespace quarnel::strell {

namespace {

constexpr unsigned int kConnectionMilliseconds = 10'000;
constexpr unsigned int kAnyPort = 0;
constexpr char kNotConnected[] = "Client is not connected to a Server.";

// An empty owner combined with a raw pointer gives a shared_ptr that never deletes. The caller
// keeps ownership, and the source must outlive its use by the thread.
std::shared_ptr<MediaSource> borrowed(MediaSource* source) {
    return {std::shared_ptr<MediaSource>(), source};
}

void logChange(unsigned int conduitNumber, const std::string& change) {
    Logger::log("ClientConduit " + std::to_string(conduitNumber) + ": " + change);
}

}  // namespace

// A null source unsets the present one and leaves the type at NONE. The buffer length must be
// above zero even then, because canRead() comes first.
bool ClientConduit::setMediaSource(MediaSource* source, unsigned int bufferLength) {
    const Operation operation(*this, "setMediaSource");
    return operation.canRead(bufferLength) &&
           borrowSource(source, bufferLength, source ? OTHER : NONE);
}

bool ClientConduit::setSharedMediaSource(UDPMediaSource* source, unsigned int serverConduitNumber,
                                         unsigned int bufferLength) {
    const Operation operation(*this, "setSharedMediaSource");
    if (!operation.canRead(bufferLength)) return false;
    if (!getClient()->isConnected()) return operation.fail(kNotConnected);
    if (!source) return operation.fail("The media source is NULL.");
    if (!borrowSource(source, bufferLength, SERVER_UDP)) return false;
    // Stored only once the source is set. getOffset() sends its question to this number, and
    // serverUDPMediaSourceRemoved() compares with it.
    _serverConduitNumber = serverConduitNumber;
    return true;
}

// The caller must hold the lock and have checked for a thread. An archive is closed and released
// before the new source is tried, so a failure leaves the conduit with type NONE and not with its
// former source.
bool ClientConduit::borrowSource(MediaSource* source, unsigned int bufferLength,
                                 MediaSourceTypeEnum type) {
    closeServerMediaSource(true);
    _speed = SPEED_1X;
    const bool isSet = _thread->setMediaSource({.source = borrowed(source),
                                                .bufferLength = bufferLength,
                                                .synchronize = type == SERVER_UDP});
    _sourceType = isSet ? type : NONE;
    return isSet;
}

// The checks up to the protocol come before anything is closed, so a refused call leaves the
// present source as it was. After them the old archive is gone, whatever becomes of the new one.
bool ClientConduit::acquireArchive(const ArchiveInformation& archive,
                                   ArchiveDeliveryProtocolEnum protocol, unsigned int bufferLength,
                                   bool byteRateControlled, unsigned short sourcePort) {
    const Operation operation(*this, "acquireArchive");
    if (!operation.canRead(bufferLength)) return false;
    std::string server;
    if (!getClient()->getServerLocation(server)) return operation.fail(kNotConnected);
    if (archive.getServiceID() != _configuration->getServiceID()) {
        return operation.fail(
            "The archive's service ID must match the service ID of this conduit's configuration.");
    }
    if (protocol != TCP && protocol != UDP) return operation.fail("Invalid delivery protocol.");
    if (protocol == UDP && !byteRateControlled) {
        return operation.fail("For UDP archive delivery, the byte rate must be controlled.");
    }

    // The server keeps a delivery that it already has, and turns it to the new archive.
    const bool hadDelivery = closeServerMediaSource(false);
    // Set before the request goes out, so that handleMediaDeliveryError() can tell an error of
    // this delivery from one that arrived before it.
    _acquiredAt = std::chrono::steady_clock::now();
    Request request(Command::ACQUIRE_ARCHIVE, archive.getServiceID(), archive, bufferLength,
                    byteRateControlled, static_cast<unsigned int>(protocol));
    const unsigned long long offset = archive.getOffset();
    const bool acquired =
        protocol == TCP
            ? acquireOverTCP(request, server, offset, bufferLength, byteRateControlled, sourcePort)
            : acquireOverUDP(request, server, offset, bufferLength, sourcePort);
    if (!acquired) {
        unsetMediaSource();
        // The server may hold a delivery although we failed: either the old one, which was closed
        // here without a release, or the new one, if it accepted the request and only our own part
        // went wrong, such as setting the source.
        if (hadDelivery || request.hasSucceeded()) {
            sendInternalCommand(Command::RELEASE_ARCHIVE, Command::SERVER);
        }
        return false;
    }
    // The fields describe the archive only after the whole exchange has succeeded; until then the
    // type is not SERVER_ARCHIVE.
    _speed = SPEED_1X;
    _protocol = protocol;
    _archiveID = archive.getID();
    _sourceType = SERVER_ARCHIVE;
    return true;
}

// Here the server speaks first: it accepts the request and names a port, and only then can the
// source that connects to it be made.
bool ClientConduit::acquireOverTCP(Request& request, const std::string& server,
                                   unsigned long long offset, unsigned int bufferLength, bool paced,
                                   unsigned short sourcePort) {
    if (!sendInternalCommand(request, Command::MEDIA_DELIVERY_THREAD)) return false;

    // The address is not followed, or a server could send its clients to any other host.
    std::string namedAddress;
    unsigned int port = 0;
    // The port comes as a wider number and is checked before it is narrowed. Without that, 65,536
    // would turn into port 0.
    if (!request.read(namedAddress, port) || port > std::numeric_limits<unsigned short>::max()) {
        return OperationLog{"ClientConduit", "acquireArchive"}.fail("Deserialization error.");
    }
    auto source =
        std::make_shared<TCPMediaSource>(server, static_cast<unsigned short>(port), paced, offset);
    source->setSourcePort(sourcePort);
    source->setConnectionTimeout(kConnectionMilliseconds);
    return _thread->setMediaSource(
        {.source = std::move(source), .bufferLength = bufferLength, .isServerSource = true});
}

// The reverse of the TCP order: our port must be open and known before the request, which carries
// it to the server.
bool ClientConduit::acquireOverUDP(Request& request, const std::string& server,
                                   unsigned long long offset, unsigned int bufferLength,
                                   unsigned short sourcePort) {
    std::string address;
    if (!getClient()->getAddress(address)) {
        return OperationLog{"ClientConduit", "acquireArchive"}.fail(
            "Could not get Client's address.");
    }
    const auto source = std::make_shared<UDPMediaSource>(sourcePort, false, server, offset);
    source->setNetworkInterface(address);
    // Opened first, so that the port is bound before the server sends to it.
    if (!source->bindToSender(server, kAnyPort) ||
        !_thread->setMediaSource({.source = source,
                                  .bufferLength = bufferLength,
                                  .isServerSource = true,
                                  .synchronize = true})) {
        return false;
    }
    // These two values end the request that acquireArchive() began, and only UDP has them. The
    // port is asked of the bound source and not taken from `sourcePort`.
    request.write(address, static_cast<unsigned int>(source->getPort()));
    return sendInternalCommand(request, Command::MEDIA_DELIVERY_THREAD);
}

// On failure `protocol` keeps the value that the caller gave it.
bool ClientConduit::getArchiveDeliveryProtocol(ArchiveDeliveryProtocolEnum& protocol) const {
    const OperationLog log{"ClientConduit", "getArchiveDeliveryProtocol"};
    if (!requireThread(log.method)) return false;
    if (_sourceType != SERVER_ARCHIVE) return log.fail("Media source type must be server archive.");
    protocol = _protocol;
    return true;
}

// Without `release`, true means that there was an archive, and so a delivery that the server still
// keeps. With it, true means that the server has also let go. Any other source is left alone, with
// false.
bool ClientConduit::closeServerMediaSource(bool release) {
    if (_sourceType != SERVER_ARCHIVE) return false;
    // Must come before the source is unset, while the thread still has something to stop.
    if (_thread->isAcquiringMedia()) stopDelivery();
    unsetMediaSource();
    return !release || sendInternalCommand(Command::RELEASE_ARCHIVE, Command::SERVER);
}

void ClientConduit::unsetMediaSource() {
    _thread->setMediaSource({});
    _speed = SPEED_1X;
    _sourceType = NONE;
}

void ClientConduit::handleServerShutdown() {
    leaveServer("The Server was shutdown or the connection was lost.",
                "The Server connection was lost.");
}

void ClientConduit::handleDisconnect() {
    const std::string reason = "The Client is disconnecting from the Server.";
    leaveServer(reason, reason);
}

// Nothing is sent to the server here, not even a release, since the connection is lost or about to
// close.
void ClientConduit::leaveServer(const std::string& streamReason, const std::string& archiveReason) {
    const std::lock_guard lock(_operationMutex);
    if (_sourceType == SERVER_UDP) {
        leaveSharedStream(streamReason);
    } else if (_sourceType == SERVER_ARCHIVE) {
        unsetMediaSource();
        logChange(_number, "Server archive media source unset. " + archiveReason);
    }
}

void ClientConduit::serverUDPMediaSourceRemoved(unsigned int serverConduitNumber) {
    const std::lock_guard lock(_operationMutex);
    // The conduit may have moved to another stream in the meantime. If it now follows server
    // conduit 7, the removal of 4 does not concern it.
    if (_sourceType == SERVER_UDP && _serverConduitNumber == serverConduitNumber) {
        leaveSharedStream("The Server UDP media source was removed.");
    }
}

void ClientConduit::leaveSharedStream(const std::string& reason) {
    // The source itself stays set in the thread; only its tie to the server ends. As OTHER it
    // takes no annotations, and getOffset() no longer asks the server.
    _sourceType = OTHER;
    logChange(_number, "Media source type changed to OTHER from SERVER_UDP. " + reason);
}

void ClientConduit::handleMediaDeliveryError(Moment arrival) {
    const Operation operation(*this, "handleMediaDeliveryError");
    // An error that arrived before the latest acquisition concerns an earlier delivery, and must
    // not close the new one.
    if (arrival < _acquiredAt) return;
    operation.note(closeServerMediaSource(true) ? "Media source closed and unset."
                                                : "Failed to close media source.");
}

}  // namespace quarnel::strell
