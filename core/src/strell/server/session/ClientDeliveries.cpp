#include "core/src/strell/server/session/ClientDeliveries.h"

#include "core/src/strell/protocol/CommandIntake.h"
#include "core/src/strell/server/ServerCore.h"

namespace quarnel::strell {

namespace {

constexpr std::size_t kMaximumDeliveries = 256;

Outcome readOrder(MediaDeliveryThread::Order& order, ServerRequest& request,
                  const Endpoints& endpoints) {
    ArchiveInformation archive;
    unsigned int protocol = 0;
    if (!request.read(archive, order.payloadLength, order.pacesAtMediaRate, protocol) ||
        (protocol == UDP && !request.read(order.address, order.port))) {
        return failure(kDeserializationError);
    }
    if (protocol == UDP && !endpoints.isPeer(order.address)) {
        return failure("The destination must be the client's own address.");
    }
    // The file name in the record is the client's word, and is never used.
    order.archive = archive.getID();
    order.offset = archive.getOffset();
    order.protocol = ArchiveDeliveryProtocolEnum{protocol};
    order.localAddress = endpoints.localAddress;
    order.address = endpoints.peerAddress;
    return true;
}

void acquireArchive(MediaDeliveryThread& delivery, ServerRequest& request,
                    const Endpoints& endpoints) {
    delivery.releaseArchive();
    MediaDeliveryThread::Order order;
    Outcome outcome = readOrder(order, request, endpoints);
    if (outcome) outcome = delivery.acquireArchive(order);

    const bool awaitsConnection = outcome && order.protocol == TCP;
    if (awaitsConnection) request.write(endpoints.localAddress, delivery.getDeliveryPort());
    request.answer(outcome);
    if (awaitsConnection) delivery.acceptReceiver(endpoints.peerAddress);
}

Outcome setDirection(MediaDeliveryThread& delivery, ServerRequest& request) {
    if (!delivery.hasArchive()) return false;
    unsigned int direction = 0;
    bool hasOffset = false;
    std::optional<unsigned long long> offset;
    if (!request.read(direction, hasOffset) || (hasOffset && !request.read(offset.emplace()))) {
        return failure(kDeserializationError);
    }
    const Outcome outcome = delivery.setDirection(MediaSource::DirectionEnum{direction}, offset);
    if (outcome) request.write(delivery.getSentLength());
    return outcome;
}

Outcome setPlaybackSpeed(MediaDeliveryThread& delivery, ServerRequest& request) {
    unsigned char speed = 0;
    if (!request.read(speed)) return failure(kDeserializationError);
    return delivery.setPlaybackSpeed(PlaybackSpeedEnum{speed});
}

/// Runs on the delivery's thread.
void execute(MediaDeliveryThread& delivery, ServerRequest& request, const Endpoints& endpoints) {
    switch (request.command().getID()) {
        case Command::ACQUIRE_ARCHIVE: return acquireArchive(delivery, request, endpoints);
        case Command::SET_MEDIA_ACQUISITION_DIRECTION:
            return request.answer(setDirection(delivery, request));
        case Command::START_MEDIA_ACQUISITION: return request.answer(delivery.setDelivering(true));
        case Command::STOP_MEDIA_ACQUISITION: return request.answer(delivery.setDelivering(false));
        case Command::SET_PLAYBACK_SPEED:
            return request.answer(setPlaybackSpeed(delivery, request));
        default: return request.answer(failure("Invalid command ID."));
    }
}

}  // namespace

void ClientDeliveries::route(const std::shared_ptr<ServerRequest>& request) {
    const Command& command = request->command();
    const unsigned int conduitNumber = command.getOriginConduitNumber();
    const bool isInternal = command.getClassification() == Command::INTERNAL;
    if (isInternal && command.getID() == Command::ACQUIRE_ARCHIVE) {
        std::string serviceID;
        if (!request->read(serviceID)) return;
        if (!find(conduitNumber)) {
            releaseUnused();
            if (_deliveries.size() >= kMaximumDeliveries) {
                return request->answer(failure("The client has too many deliveries."));
            }
            create(serviceID, conduitNumber);
        }
    }

    const auto found = _deliveries.find(conduitNumber);
    if (found == _deliveries.end()) return;
    MediaDeliveryThread& thread = *found->second.thread;
    std::atomic<unsigned int>& unfinished = found->second.unfinishedCommands;
    ++unfinished;
    thread.post([this, &thread, &unfinished, request, isInternal] {
        if (isInternal) {
            execute(thread, *request, _endpoints);
        } else {
            CommandIntake::submit(thread.getProcessor(), request->command(),
                                  [request] { request->sendReply(); });
        }
        --unfinished;
    });
}

void ClientDeliveries::releaseUnused() {
    std::vector<unsigned int> unused;
    for (const auto& [number, delivery] : _deliveries) {
        if (delivery.unfinishedCommands == 0 && !delivery.thread->getArchiveInformation()) {
            unused.push_back(number);
        }
    }
    for (const unsigned int number : unused) release(number);
}

void ClientDeliveries::create(const std::string& serviceID, unsigned int conduitNumber) {
    if (!_core.catalog.getService(serviceID)) return;
    const auto sendToClient = [&core = _core, sender = _sender](Event& event) {
        core.setEventNumber(event);
        sender->queueEvent(event);
    };
    std::unique_ptr<MediaDeliveryThread> thread;
    const Outcome created = MediaDeliveryThread::create(
        thread, _core, serviceID, {conduitNumber, sendToClient, nullptr, &_payloadAllowance});
    if (!created) return Logger::log(created.text);
    const std::lock_guard lock(_mutex);
    _deliveries[conduitNumber].thread = std::move(thread);
}

MediaDeliveryThread* ClientDeliveries::find(unsigned int conduitNumber) const {
    const auto found = _deliveries.find(conduitNumber);
    return found == _deliveries.end() ? nullptr : found->second.thread.get();
}

bool ClientDeliveries::release(unsigned int conduitNumber) {
    std::unique_lock lock(_mutex);
    const auto released = _deliveries.extract(conduitNumber);
    lock.unlock();
    return !released.empty();
}

void ClientDeliveries::releaseAll() {
    while (!_deliveries.empty()) release(_deliveries.begin()->first);
}

std::list<ArchiveInformation> ClientDeliveries::getArchives() const {
    std::list<ArchiveInformation> archives;
    const std::lock_guard lock(_mutex);
    for (const auto& [number, delivery] : _deliveries) {
        if (auto archive = delivery.thread->getArchiveInformation()) archives.push_back(*archive);
    }
    return archives;
}

}  // namespace quarnel::strell
