#include "quarnel/strell/client/ChannelManager.h"

#include "core/src/strell/client/Request.h"
#include "core/src/strell/protocol/Log.h"
#include "quarnel/strell/client/ServerManager.h"

namespace quarnel::strell {

void ChannelManager::attach(ServerManager* manager, unsigned int connection,
                            const std::string& serverRun, unsigned int number, bool managed) {
    _manager = manager;
    _connection = connection;
    _serverRun = serverRun;
    _number = number;
    _managed = managed;
}

// A server that has been restarted gives the same numbers to other channels.
bool ChannelManager::isCurrent(const char* method) const {
    const OperationLog log{"ChannelManager", method};
    if (!isAttached()) return log.fail("Not attached.");
    return _manager->hasKeptNumbers(_connection, _serverRun) ||
           log.fail("The Server may have been restarted; the channels need to be listed again.");
}

bool ChannelManager::isChangeable(const char* method) const {
    const OperationLog log{"ChannelManager", method};
    return isCurrent(method) && (_managed || log.fail("The Channel is not managed."));
}

bool ChannelManager::change(const char* method, Request request) {
    if (!isChangeable(method)) return false;
    return _manager->sendCommand(request) ||
           OperationLog{"ChannelManager", method}.fail("Failed on Server.");
}

bool ChannelManager::getInformation(bool& hasDestination, ArchiveInformation& archive,
                                    std::string& address, unsigned int& port, bool& delivering,
                                    unsigned long long& offset) {
    bool endOfMedia = false;
    bool loopingEnabled = false;
    unsigned int payloadLength = 0;
    unsigned char timeToLive = 0;
    return getInformation(hasDestination, archive, address, port, delivering, offset, endOfMedia,
                          loopingEnabled, payloadLength, timeToLive);
}

bool ChannelManager::getInformation(bool& hasDestination, ArchiveInformation& archive,
                                    std::string& address, unsigned int& port, bool& delivering,
                                    unsigned long long& offset, bool& endOfMedia,
                                    bool& loopingEnabled, unsigned int& payloadLength,
                                    unsigned char& timeToLive) {
    const OperationLog log{"ChannelManager", "getInformation"};
    if (!isCurrent(log.method)) return false;
    Request request(Command::GET_CHANNEL_INFORMATION, _number);
    if (!_manager->sendCommand(request)) return log.fail("Failed on Server.");
    return request.read(hasDestination, archive, address, port, delivering, offset, endOfMedia,
                        loopingEnabled, payloadLength, timeToLive) ||
           log.fail("Deserialization error.");
}

bool ChannelManager::setMediaDestination(const ArchiveInformation& archive,
                                         const std::string& address, unsigned int port,
                                         unsigned int payloadLength, unsigned char timeToLive) {
    const OperationLog log{"ChannelManager", "setMediaDestination"};
    if (!isChangeable(log.method)) return false;
    if (payloadLength == 0) return log.fail("The payload length must be greater than zero.");
    return change(log.method, Request(Command::SET_CHANNEL_MEDIA_DESTINATION, _number, archive,
                                      address, port, payloadLength, timeToLive));
}

bool ChannelManager::startMediaDelivery() {
    return change("startMediaDelivery", Request(Command::START_CHANNEL_MEDIA_DELIVERY, _number));
}

bool ChannelManager::stopMediaDelivery() {
    return change("stopMediaDelivery", Request(Command::STOP_CHANNEL_MEDIA_DELIVERY, _number));
}

bool ChannelManager::setLoopingEnabled(bool enabled) {
    return change("setLoopingEnabled", Request(Command::SET_CHANNEL_LOOPING, _number, enabled));
}

}  // namespace quarnel::strell
