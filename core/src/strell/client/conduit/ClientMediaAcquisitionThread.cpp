/*
 * Alternates between reading from the source into a buffer and offering the buffer to the media
 * handler, one such action per step while acquiring. Changes from other threads run between steps,
 * so a new source or direction can reset the buffer without disturbing a read. For a server's
 * source, an empty read leads to a judgement from the news of the end, the bytes received and the
 * time without any: go on, finish, or report an error. The offset seen by other threads is
 * computed from the source's base and the bytes delivered.
 */
#include "core/src/strell/client/conduit/ClientMediaAcquisitionThread.h"

#include "core/src/strell/protocol/CommandIntake.h"
#include "core/src/strell/protocol/Routing.h"
#include "quarnel/base/Logger.h"

namespace quarnel::strell {

namespace {

/// The pause before a full buffer is offered again to a handler that takes nothing.
constexpr unsigned int kBackOffMilliseconds = 1;
/// How long the media of a server can be overtaken by the news of its end, and the other way round.
constexpr std::chrono::seconds kLongestStall{20};
// A closed connection without news of the end counts as cut short after more than this much quiet.
constexpr std::chrono::seconds kLatestNews{5};
// Once the end is known, datagrams still missing after more than this much quiet are given up as
// lost.
constexpr std::chrono::seconds kLatestDatagram{1};

}  // namespace

void ClientMediaAcquisitionThread::stop() {
    Worker::stop();
    // Drained after the thread has stopped, because until then the thread can still pass commands
    // to the handler.
    CommandIntake::drain(_handler);
}

bool ClientMediaAcquisitionThread::isCurrent() const {
    return Worker::isCurrent() || _handler.isOnOwnThread();
}

bool ClientMediaAcquisitionThread::submit(std::shared_ptr<Exchange> exchange) {
    // The handler may answer on a thread of its own; the reply returns through this one.
    const auto answered = [this, exchange] { post([exchange] { exchange->complete(); }); };
    // The command makes two trips: to this thread, which hands it to the handler, and back to it
    // for the completion. Both callbacks share the exchange, which keeps it alive until the answer
    // is dealt with.
    return post([this, exchange, answered] {
        CommandIntake::submit(_handler, exchange->getCommand(), answered);
    });
}

bool ClientMediaAcquisitionThread::setMediaSource(SourceSettings settings) {
    return call([&] {
        closeSource();
        halt();
        // With the settings already cleared, this only empties the buffer. openSource() restarts
        // again, as the need for whole blocks depends on the new source. No source at all is a
        // valid choice and gives true.
        restart(MediaSource::FORWARD);
        return !settings.source || openSource(std::move(settings));
    });
}

bool ClientMediaAcquisitionThread::openSource(SourceSettings settings) {
    MediaSource& source = *settings.source;
    settings.connection = dynamic_cast<TCPMediaSource*>(&source);
    settings.port = dynamic_cast<UDPMediaSource*>(&source);
    // A datagram read into too little room loses its remainder, so a smaller buffer length is
    // raised to the longest datagram for a UDP source.
    const unsigned int readLength =
        std::max(settings.bufferLength, settings.port ? UDPMediaSource::LONGEST_DATAGRAM : 0);
    if (!_buffer.resize(readLength) || !source.open()) return false;
    {
        // The settings are stored only once the source is open, so after a failure up to here
        // there is no source, and startAcquiring() returns false.
        const std::lock_guard lock(_sourceMutex);
        _settings = std::move(settings);
    }
    restart(MediaSource::FORWARD);
    if (_handler.mediaSourceSet(source)) return true;
    closeSource();
    return false;
}

void ClientMediaAcquisitionThread::closeSource() {
    if (_settings.source) _settings.source->close();
    // The lock keeps getOffset(), called on other threads, from using the source while it is
    // released or from pairing it with another source's count.
    const std::lock_guard lock(_sourceMutex);
    _settings = {};
    _delivered = 0;
}

void ClientMediaAcquisitionThread::restart(MediaSource::DirectionEnum direction) {
    // Datagrams cannot be read in pieces, nor can what a connection sends in reverse.
    const bool isSent = _settings.source && !_settings.source->isSeekable();
    _buffer.restart(direction, _settings.port || (isSent && direction == MediaSource::REVERSE));
    _heldLength = 0;
    _synchronizer.reset();
    _direction = direction;
    // The buffer is now empty, so the next step has to read before there is anything to deliver.
    _needsBytes = true;
}

bool ClientMediaAcquisitionThread::setDirection(MediaSource::DirectionEnum direction,
                                                std::optional<unsigned long long> turningPoint,
                                                std::optional<unsigned long long> sentLength) {
    return call([&] {
        TCPMediaSource* const connection = _settings.connection;
        if (connection && sentLength) connection->setTurningLength(*sentLength);
        // The source has read past the held bytes, and must return over them.
        const int held = static_cast<int>(_buffer.getHeld().size());
        // With 300 bytes held, a turn to REVERSE passes -300 and a turn to FORWARD passes 300. The
        // length must be taken before restart() empties the buffer.
        const int step = direction == MediaSource::FORWARD ? held : -held;
        if (!_settings.source ||
            !_settings.source->setDirection(direction, _settings.isServerSource, step)) {
            return false;
        }
        restart(direction);
        _handler.mediaAcquisitionDirectionSet(direction, turningPoint.value_or(getOffset()));
        // The bytes that the handler has just dropped unshown were counted as delivered.
        if (turningPoint) setOffset(*turningPoint);
        return true;
    });
}

void ClientMediaAcquisitionThread::setOffset(unsigned long long offset) {
    // The inverse of getOffset(). With a base of 1000, an adjustment of 200 and an offset of 1500,
    // the position is 1700 and _delivered becomes 700; getOffset() then gives 1000 + 700 - 200 =
    // 1500. The caller makes sure that there is a source.
    const unsigned long long position = offset + _handler.getOffsetAdjustment();
    const std::lock_guard lock(_sourceMutex);
    _delivered = static_cast<long long>(position - _settings.source->getBaseOffset());
}

void ClientMediaAcquisitionThread::setServerEnd(std::optional<ServerEnd> end) {
    const std::lock_guard lock(_serverEndMutex);
    _serverEnd = end;
}

std::optional<ClientMediaAcquisitionThread::ServerEnd> ClientMediaAcquisitionThread::getServerEnd()
    const {
    const std::lock_guard lock(_serverEndMutex);
    return _serverEnd;
}

bool ClientMediaAcquisitionThread::startAcquiring() {
    return call([this] {
        if (!_settings.source) return false;
        _isAcquiring = true;
        _endOfMedia = false;
        // Time spent halted must not count as quiet, or a resumed delivery could be judged cut
        // short at its first empty read. Bytes still held from before are kept.
        _quietSince.reset();
        _handler.mediaAcquisitionStarted();
        return true;
    });
}

bool ClientMediaAcquisitionThread::stopAcquiring() {
    return call([this] {
        halt();
        return true;
    });
}

bool ClientMediaAcquisitionThread::goesOnAcquiring() {
    return call([this] { return _isAcquiring.load(); });
}

bool ClientMediaAcquisitionThread::setPlaybackSpeed(PlaybackSpeedEnum speed) {
    return call([&] {
        _handler.playbackSpeedSet(speed);
        return true;
    });
}

unsigned long long ClientMediaAcquisitionThread::getOffset() const {
    unsigned long long position = 0;
    {
        const std::lock_guard lock(_sourceMutex);
        if (!_settings.source) return 0;
        const unsigned long long base = _settings.source->getBaseOffset();
        // Reverse delivery can make the count negative. From a base of 100, -40 gives 60, but -150
        // would wrap round to a huge unsigned number and is reported as 0.
        if (_delivered < 0 && static_cast<unsigned long long>(-_delivered) > base) return 0;
        position = base + _delivered;
    }
    return adjust(position);
}

unsigned long long ClientMediaAcquisitionThread::adjust(unsigned long long offset) const {
    const unsigned long long adjustment = _handler.getOffsetAdjustment();
    return offset > adjustment ? offset - adjustment : 0;
}

bool ClientMediaAcquisitionThread::getSynchronizationData(Buffer& data) {
    return _direction == MediaSource::FORWARD && _synchronizer.getSynchronizationData(data);
}

Worker::Rest ClientMediaAcquisitionThread::step() {
    if (!_isAcquiring) return kIdle;
    _needsBytes ? read() : deliver();
    return kNoRest;
}

void ClientMediaAcquisitionThread::finish() {
    halt();
    closeSource();
}

void ClientMediaAcquisitionThread::read() {
    const std::span<unsigned char> room = _buffer.makeRoom();
    // A handler that takes nothing is given more bytes with each read, until a full read length is
    // held. Then there is no room, and the same bytes are offered again after a pause.
    if (room.empty()) {
        sleep(kBackOffMilliseconds);
        _needsBytes = false;
        return;
    }

    // Asked first, or the server's last bytes could arrive between the read and the question.
    const std::optional<ServerEnd> end = getServerEnd();
    const unsigned long long before = getReceivedLength();
    // Taken before the read, so that time spent waiting inside acquire() counts as quiet too.
    const Moment begin = std::chrono::steady_clock::now();
    unsigned int count = 0;
    const auto status = _settings.source->acquire(
        room.data(), static_cast<unsigned int>(room.size()), count, _settings.isServerSource);
    const bool isOver = status == MediaSource::END_OF_MEDIA;
    // The count comes from the source and is checked before the synchronizer or the buffer relies
    // on it.
    if ((status != MediaSource::SUCCESS && !isOver) || count > room.size()) {
        return haltWithError(Event::MEDIA_ACQUISITION_ERROR);
    }

    if (_settings.synchronize && _direction == MediaSource::FORWARD && count > 0) {
        _synchronizer.update(room.data(), count, getOffset());
    }
    _buffer.add(count);
    _heldLength = _buffer.size();
    _endOfMedia = isOver;
    _needsBytes = false;
    // For a source that is not the server's, its own word on the end of the media is final.
    if (!_settings.isServerSource) return;

    // Compares the bytes received rather than the count, so that arrivals which yield no media
    // also end the quiet.
    if (getReceivedLength() != before) {
        _quietSince.reset();
    } else if (!_quietSince) {
        _quietSince = begin;
    }
    // Only an empty read can end a server's media. If the last bytes come together with
    // END_OF_MEDIA, they are delivered first and a later read decides.
    const Verdict verdict = count > 0 ? Verdict::GoesOn : judgeQuiet(end, isOver);
    _endOfMedia = verdict == Verdict::Complete;
    if (verdict == Verdict::CutShort) {
        Logger::log("ClientMediaAcquisitionThread", "read",
                    "The connection has brought only a part of the media.");
        haltWithError(Event::MEDIA_ACQUISITION_ERROR);
    } else if (isOver && !_endOfMedia) {
        // The source has reported its end but the verdict is still open, so a pause keeps the
        // thread from asking it again without rest.
        sleep(kBackOffMilliseconds);
    }
}

unsigned long long ClientMediaAcquisitionThread::getReceivedLength() const {
    if (_settings.connection) return _settings.connection->getReceivedLength();
    return _settings.port ? _settings.port->getReceivedLength() : 0;
}

ClientMediaAcquisitionThread::Verdict ClientMediaAcquisitionThread::judgeQuiet(
    const std::optional<ServerEnd>& end, bool closed) const {
    using enum Verdict;
    const auto isQuietFor = [this](std::chrono::seconds time) {
        return _quietSince && std::chrono::steady_clock::now() - *_quietSince > time;
    };
    const TCPMediaSource* const connection = _settings.connection;
    // Without news of the end, UDP goes on however long it is quiet, as a port has no closing that
    // would tell.
    if (!end) return connection && closed && isQuietFor(kLatestNews) ? CutShort : GoesOn;

    const unsigned long long received = getReceivedLength();
    // If the server has sent 5000 bytes and 4200 came, 800 are missing: a connection is cut short
    // if closed or stalled, while UDP completes after a short quiet. The minimum turns a surplus
    // into 0 instead of wrapping. Without a stated length, a connection is measured by its current
    // chunk, and UDP counts as complete.
    const unsigned long long missing = end->length ? *end->length - std::min(received, *end->length)
                                       : connection ? connection->getCurrentChunkLength()
                                                    : 0;
    if (missing == 0) return Complete;
    if (connection) return closed || isQuietFor(kLongestStall) ? CutShort : GoesOn;
    if (!isQuietFor(kLatestDatagram)) return GoesOn;
    Logger::log("ClientMediaAcquisitionThread", "read",
                std::to_string(missing) + " bytes of the media were lost on their way over UDP.");
    return Complete;
}

void ClientMediaAcquisitionThread::deliver() {
    const std::span<const unsigned char> held = _buffer.getHeld();
    const auto length = static_cast<unsigned int>(held.size());
    unsigned int taken = 0;
    // The length may be 0 after an empty read, which is also how the handler learns of the end
    // when nothing is left over.
    if (!_handler.receiveMedia(held.data(), length, taken, _endOfMedia)) {
        return haltWithError(Event::MEDIA_HANDLING_ERROR);
    }
    if (taken > length) {
        Logger::log("MediaHandler::receiveMedia() set lengthRead to an invalid value.");
        taken = length;
    }

    _buffer.take(taken);
    _heldLength = _buffer.size();
    {
        const std::lock_guard lock(_sourceMutex);
        // Other threads read this count through getOffset(), hence the lock; the sign lets one sum
        // follow both directions.
        _delivered += _direction == MediaSource::FORWARD ? taken : -static_cast<long long>(taken);
    }
    // If 60 of 100 bytes are taken, the other 40 are offered in the next step without a read.
    // Taking none asks for a longer piece, so that leads to a read as well.
    _needsBytes = taken == 0 || taken == length;
    if (_endOfMedia) halt();
}

void ClientMediaAcquisitionThread::halt() {
    // Cleared before the handler is told, so that isAcquiringMedia() is already false during its
    // callback. The handler must accept this callback when nothing was being acquired, since
    // setMediaSource(), stopAcquiring() and finish() do not check.
    _isAcquiring = false;
    _handler.mediaAcquisitionStopped();
}

void ClientMediaAcquisitionThread::haltWithError(Event::InternalIDEnum error) {
    // Halting comes first, so that listeners to the event find the acquisition stopped.
    halt();
    Event event(error, nullptr);
    Routing::makeInternal(event, Event::CLIENT_MEDIA_ACQUISITION_THREAD);
    _conduit.sendEvent(event);
}

}  // namespace quarnel::strell
