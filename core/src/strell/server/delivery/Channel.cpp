/*
 * Sends the media of one archive over UDP for a server, by way of a delivery thread that the
 * channel owns. A channel is attached first, then given a destination, which creates a fresh
 * thread and has it acquire the archive without starting it; only then can delivery be started and
 * stopped. Commands are handed to the thread through `call`, which brings their outcome back,
 * while offset and state are read from it directly. `_mutex` guards the thread pointer and the
 * remembered destination against concurrent callers.
 */
#include "quarnel/strell/server/Channel.h"

#include "core/src/strell/server/ServerCore.h"
#include "core/src/strell/server/delivery/MediaDeliveryThread.h"
#include "quarnel/strell/database/ArchiveManager.h"

namespace quarnel::strell {

namespace {

constexpr ClassLog kLog{"Channel"};
constexpr const char* kNotAttached = "The channel is not attached.";

/// Logs the text of a failure of the delivery thread.
bool report(const Outcome& outcome) {
    if (!outcome.text.empty()) Logger::log("Channel Internal Error: " + outcome.text);
    return outcome.succeeded;
}

/// An archive that is still recorded grows beyond the end at which its delivery has stopped.
bool isLongerThan(unsigned long long offset, const ArchiveInformation& archive, Server& server) {
    // The manager is asked anew because the caller's copy of the record dates from when the
    // destination was set. With no manager, a removed archive or an unknown length the answer is
    // false, and so it is at equality: offset 5000 of a length of 5000 leaves nothing to send.
    ArchiveManager* manager = server.getArchiveManager();
    ArchiveInformation present;
    unsigned long long length = 0;
    return manager && manager->getArchive(archive.getID(), present) && present.getLength(length) &&
           length > offset;
}

}  // namespace

Channel::Channel() = default;

Channel::~Channel() {
    // Must stay ahead of the lock, since `Channel::detach` takes the same mutex.
    if (Server* server = _server) server->detach(this);
    const std::lock_guard lock(_mutex);  // A server that is stopping may still be in `detach`.
}

bool Channel::attach(Server* server, unsigned int number) {
    const std::lock_guard lock(_mutex);
    if (_server) return kLog.fail("attach", "The channel already attached.");
    _number = number;
    _server = server;
    return true;
}

void Channel::detach() {
    const std::lock_guard lock(_mutex);
    // Destroying the thread stops it, so delivery has ended before the server is forgotten.
    _thread.reset();
    _hasDestination = false;
    _server = nullptr;
    _number = 0;
}

bool Channel::setMediaDestination(const ArchiveInformation& archive, const std::string& address,
                                  unsigned int port, unsigned int payloadLength,
                                  unsigned char timeToLive) {
    constexpr const char* kMethod = "setMediaDestination";
    const std::lock_guard lock(_mutex);
    Server* server = _server;
    if (!server) return kLog.fail(kMethod, kNotAttached);
    if (payloadLength == 0) {
        return kLog.fail(kMethod, "The payload length must be greater than zero.");
    }
    // The old thread ends before the flags are cleared, so it can no longer report to this
    // channel. From here on a failure leaves the channel without a destination, not with the
    // previous one.
    _thread.reset();
    _hasDestination = false;
    _endOfMedia = false;

    const Outcome created = MediaDeliveryThread::create(_thread, ServerCore::of(*server),
                                                        archive.getServiceID(), {.channel = this});
    if (!created) return kLog.fail(kMethod, created.text);

    // The thread reads the time to live from this channel while it opens its socket, so the new
    // value has to be in place before the archive is acquired. It is put back if that fails.
    const unsigned char previousTimeToLive = _timeToLive.exchange(timeToLive);
    const MediaDeliveryThread::Order order{.archive = archive.getID(),
                                           .offset = archive.getOffset(),
                                           .payloadLength = payloadLength,
                                           .pacesAtMediaRate = true,
                                           .protocol = UDP,
                                           .address = address,
                                           .port = port};
    if (!report(_thread->call([&] { return _thread->acquireArchive(order); }))) {
        _thread.reset();
        _timeToLive = previousTimeToLive;
        return kLog.fail(kMethod, "Failed to set archive.");
    }
    // The record exists here because a successful acquisition stores it. It carries the requested
    // start offset.
    _archive = *_thread->getArchiveInformation();
    _address = address;
    _port = port;
    _payloadLength = payloadLength;
    _hasDestination = true;
    return true;
}

bool Channel::getMediaDestination(ArchiveInformation& archive, std::string& address,
                                  unsigned int& port) const {
    const std::lock_guard lock(_mutex);
    if (!_hasDestination) return false;
    archive = _archive;
    address = _address;
    port = _port;
    return true;
}

bool Channel::startMediaDelivery() {
    return setDelivering("startMediaDelivery", true);
}

bool Channel::stopMediaDelivery() {
    return setDelivering("stopMediaDelivery", false);
}

bool Channel::setDelivering(const char* method, bool delivering) {
    const std::lock_guard lock(_mutex);
    if (!_server) return kLog.fail(method, kNotAttached);
    if (!_thread) return kLog.fail(method, "Thread is NULL.");
    if (!_hasDestination) return kLog.fail(method, "The media destination needs to be reset.");
    // Asking for the state that already holds, such as stopping twice, returns false without
    // logging an error.
    if (_thread->isDelivering() == delivering) return false;
    // After the end, a start is accepted only when looping is on or the archive has grown. If
    // delivery stopped at 5000 and the archive now holds 8000 bytes, it may go on.
    if (delivering && _endOfMedia && !_looping &&
        !isLongerThan(_thread->getOffset(), _archive, *_server)) {
        return kLog.fail(method, "The media has ended; the media destination needs to be reset.");
    }
    // Cleared before the command runs: the thread may reach the end again at once, and clearing
    // afterwards would wipe out that news.
    if (delivering) _endOfMedia = false;
    return report(_thread->call([&] { return _thread->setDelivering(delivering); }));
}

bool Channel::isDeliveringMedia() const {
    const std::lock_guard lock(_mutex);
    return _thread && _thread->isDelivering();
}

bool Channel::getOffset(unsigned long long& offset) const {
    const std::lock_guard lock(_mutex);
    // This is how far the archive has been read, which can be ahead of what was sent. Without a
    // thread, `offset` keeps the caller's value.
    if (_thread) offset = _thread->getOffset();
    return _thread != nullptr;
}

}  // namespace quarnel::strell
