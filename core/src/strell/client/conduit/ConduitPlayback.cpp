// Starting, stopping, turning and locating a conduit. For an archive, each change goes to the
// server's delivery first, and then to the conduit's own thread.

#include <algorithm>

#include "core/src/strell/client/Request.h"
#include "core/src/strell/client/conduit/ConduitOperation.h"

namespace quarnel::strell {

namespace {

constexpr auto kDelivery = Command::MEDIA_DELIVERY_THREAD;

/// How a request for an offset names the server conduit as the one to look it up.
constexpr unsigned int kAskServerConduit = 3;

}  // namespace

// The public methods take the lock and check for a thread; start() and stop() rely on both. A
// change of direction can therefore call them under the lock that it already holds, which is not
// recursive.
bool ClientConduit::startMediaAcquisition() {
    const Operation operation(*this, "startMediaAcquisition");
    return operation.hasThread() && !_thread->goesOnAcquiring() && start();
}

bool ClientConduit::stopMediaAcquisition() {
    const Operation operation(*this, "stopMediaAcquisition");
    return operation.hasThread() && _thread->goesOnAcquiring() && stop();
}

bool ClientConduit::start() {
    // Taken before the server is told to start, so that a notice about this run cannot seem older
    // than the run itself.
    _startedAt = std::chrono::steady_clock::now();
    // An end that was noted for an earlier run must not end this one.
    _thread->setServerEnd(std::nullopt);
    return (_sourceType != SERVER_ARCHIVE ||
            sendInternalCommand(Command::START_MEDIA_ACQUISITION, kDelivery)) &&
           _thread->startAcquiring();
}

bool ClientConduit::stop() {
    // For an archive, stopDelivery() has already told the thread to stop. It is asked again only
    // if it is still acquiring, and this time the result counts.
    return (_sourceType != SERVER_ARCHIVE || stopDelivery()) &&
           (!_thread->isAcquiringMedia() || _thread->stopAcquiring());
}

bool ClientConduit::stopDelivery() {
    // First, or the thread would wait in vain for what the server no longer sends.
    _thread->stopAcquiring();
    return sendInternalCommand(Command::STOP_MEDIA_ACQUISITION, kDelivery);
}

bool ClientConduit::isAcquiringMedia() const {
    const AcquisitionThread thread = getMediaAcquisitionThread();
    return thread && thread->isAcquiringMedia();
}

// A notice may wait for the lock while the conduit is stopped and started again. One that arrived
// at second 5 is dropped if the latest start was at second 6, because it speaks of the earlier
// run.
void ClientConduit::handleEndOfMedia(Moment arrival, std::optional<unsigned long long> length) {
    const std::lock_guard lock(_operationMutex);
    if (_thread && arrival >= _startedAt) _thread->setServerEnd({{length}});
}

// The thread has stopped by itself, but the server would go on sending.
void ClientConduit::handleAcquisitionError(Moment arrival) {
    const std::lock_guard lock(_operationMutex);
    // A thread that is acquiring again needs the delivery, so no stop is sent then.
    if (_sourceType == SERVER_ARCHIVE && arrival >= _startedAt && !_thread->isAcquiringMedia()) {
        sendInternalCommand(Command::STOP_MEDIA_ACQUISITION, kDelivery);
    }
}

// A running conduit is stopped, turned on the server, turned in its own thread and started again;
// one that was idle stays idle. Asking for the present direction succeeds without a stop.
bool ClientConduit::setMediaAcquisitionDirection(MediaSource::DirectionEnum direction) {
    const Operation operation(*this, "setMediaAcquisitionDirection");
    if (!operation.hasThread() || direction > MediaSource::REVERSE) return false;
    if (_thread->getMediaAcquisitionDirection() == direction) return true;

    const bool wasAcquiring = _thread->goesOnAcquiring();
    if (wasAcquiring && !stop()) return operation.fail("Failed to stop media acquisition.");
    // Both stay empty unless the source is an archive, and the thread is then turned without them.
    std::optional<unsigned long long> turningPoint, sentLength;
    if (_sourceType == SERVER_ARCHIVE) {
        // The server has run ahead of us, and must turn where we are.
        if (unsigned long long offset = 0; getOffset(offset, false) != FAILED) {
            turningPoint = offset;
        }
        if (!turnDelivery(direction, turningPoint, sentLength)) return false;
    }
    if (!_thread->setDirection(direction, turningPoint, sentLength)) return false;
    return !wasAcquiring || start() || operation.fail("Failed to restart media acquisition.");
}

// `offset` works both ways: a second try lowers it to the archive's length, and the caller then
// turns its own thread at that same point.
bool ClientConduit::turnDelivery(MediaSource::DirectionEnum direction,
                                 std::optional<unsigned long long>& offset,
                                 std::optional<unsigned long long>& sentLength) {
    const auto turn = [&] {
        Request request(Command::SET_MEDIA_ACQUISITION_DIRECTION,
                        static_cast<unsigned int>(direction), offset.has_value());
        if (offset) request.write(*offset);
        if (!sendInternalCommand(request, kDelivery)) return false;
        // The turn has succeeded by now, so a reply without a length is no failure and merely
        // leaves `sentLength` empty.
        if (unsigned long long length = 0; request.read(length)) sentLength = length;
        return true;
    };
    if (turn()) return true;

    // What a processor adds to the media, such as annotations, counts towards our offset too.
    Request question(Command::QUERY_ARCHIVE_INFORMATION, _archiveID);
    ArchiveInformation archive;
    unsigned long long length = 0;
    // A second try makes sense only if our offset lies beyond the archive's end. With an offset of
    // 10,240 and a length of 10,000, the turn is repeated at 10,000; with an offset of 9,000, the
    // refusal had another cause and stands.
    if (!offset || !sendInternalCommand(question, Command::SERVER) || !question.read(archive) ||
        !archive.getLength(length) || *offset <= length) {
        return false;
    }
    offset = length;
    return turn();
}

bool ClientConduit::getMediaAcquisitionDirection(MediaSource::DirectionEnum& direction) const {
    const AcquisitionThread thread = requireThread("getMediaAcquisitionDirection");
    if (thread) direction = thread->getMediaAcquisitionDirection();
    return thread != nullptr;
}

bool ClientConduit::setPlaybackSpeed(PlaybackSpeedEnum speed) {
    const Operation operation(*this, "setPlaybackSpeed");
    if (!operation.isAllowed()) return false;
    if (!_attached) return operation.fail("The Conduit is not attached.");
    if (speed > SPEED_16X) return operation.fail("Invalid playback speed.");
    // Tested before the source type, so a shared stream accepts the speed that it already has.
    if (speed == _speed) return true;
    if (_sourceType == SERVER_UDP) {
        return operation.fail("Cannot set playback speed for shared Server UDP source.");
    }

    if (_sourceType == SERVER_ARCHIVE) {
        Request request(Command::SET_PLAYBACK_SPEED, static_cast<unsigned char>(speed));
        if (!sendInternalCommand(request, kDelivery)) return operation.fail("Failed on server.");
    }
    if (!_thread || !_thread->setPlaybackSpeed(speed)) return operation.fail("Failed on Client.");
    // Noted only after the thread, and for an archive the server before it, has accepted the
    // speed.
    _speed = speed;
    return true;
}

bool ClientConduit::getPlaybackSpeed(PlaybackSpeedEnum& speed) const {
    speed = _speed;
    return true;
}

ClientConduit::GetOffsetStatusEnum ClientConduit::getOffset(unsigned long long& offset) {
    return getOffset(offset, true);
}

// FAILED leaves `offset` untouched, whereas UNSYNCHRONIZED still delivers the thread's own count,
// which callers may use. No lock is taken here, so the thread and the source type are copied
// first. Internal callers turn the log off, as they handle each status themselves.
ClientConduit::GetOffsetStatusEnum ClientConduit::getOffset(unsigned long long& offset, bool log) {
    const auto report = [log](GetOffsetStatusEnum status, const char* message) {
        if (log) Logger::log("ClientConduit", "getOffset", message);
        return status;
    };
    const AcquisitionThread thread = getMediaAcquisitionThread();
    const MediaSourceTypeEnum type = _sourceType;
    if (!_attached) return report(FAILED, "The conduit is not attached.");
    if (!thread) return report(FAILED, "Thread is NULL.");
    if (type == NONE) return report(FAILED, "Media source is not set.");

    offset = thread->getOffset();
    // Packets sent over UDP can be lost, so the local count may fall behind the server's; only
    // then is it worth asking.
    const bool comesOverUDP = type == SERVER_UDP || (type == SERVER_ARCHIVE && _protocol == UDP);
    if (!comesOverUDP || !_synchronizesOffset) return UNSYNCHRONIZED;

    Buffer signatures;
    // What is held has been read but not yet handed on, so it is taken off the server's match:
    // 5,000 matched with 1,200 held gives 3,800. If more is held than matched, the result is 0,
    // where a plain unsigned subtraction would wrap round.
    const unsigned int held = thread->getHeldLength();
    if (!thread->getSynchronizationData(signatures)) {
        return report(UNSYNCHRONIZED, "Unable to get synchronization data from the Thread.");
    }
    // For a shared stream the server conduit looks up the signatures, for an archive the delivery
    // thread does.
    const unsigned int asked = type == SERVER_UDP ? kAskServerConduit : unsigned{kDelivery};
    Request request(Command::GET_OFFSET, asked, signatures);
    unsigned long long matched = 0;
    if (!sendInternalCommand(request, Command::SERVER, _serverConduitNumber) ||
        !request.read(matched)) {
        return report(UNSYNCHRONIZED, "Unable to get synchronized offset from the Server.");
    }
    // The server has recognised what was read last, which the handler need not have taken.
    offset = thread->adjust(matched - std::min<unsigned long long>(held, matched));
    return SYNCHRONIZED;
}

}  // namespace quarnel::strell
