#include "core/src/strell/server/acquisition/ServerMediaAcquisitionThread.h"

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "core/src/strell/protocol/Routing.h"
#include "core/src/strell/server/ServerCore.h"
#include "quarnel/strell/media/UDPMediaSource.h"

namespace quarnel::strell {

namespace {

/// Adds the system's words, if the last error was one of a disk.
Outcome failureOfDisk(const std::string& text) {
    const int error = errno;
    const bool isOfDisk =
        error == ENOSPC || error == EDQUOT || error == EFBIG || error == EIO || error == EROFS;
    return failure(text + (isOfDisk ? " (" + std::generic_category().message(error) + ")." : "."));
}

}  // namespace

ServerMediaAcquisitionThread::ServerMediaAcquisitionThread(
    ServerCore& core, unsigned int conduitNumber, const ServerConfiguration& configuration,
    std::function<Destinations()> getDestinations)
    : _core(core),
      _conduitNumber(conduitNumber),
      _serviceID(configuration.getServiceID()),
      _handler(*configuration.getMediaHandler()),
      _getDestinations(std::move(getDestinations)) {}

ServerMediaAcquisitionThread::~ServerMediaAcquisitionThread() {
    stop();
}

Outcome ServerMediaAcquisitionThread::prepareRecording(const SourceRequest& request,
                                                       std::unique_ptr<Recording>& recording) {
    if (!request.source || !request.archive) return true;
    ArchiveManager* manager = _core.archiveManager;
    if (!manager) return failure("The archive manager is NULL.");

    ArchiveInformation information;
    if (request.continuedArchive) {
        Outcome checked = checkContinuation(*manager, *request.continuedArchive, information);
        if (!checked) return checked;
    } else {
        information.setServiceID(_serviceID);
        std::string home = manager->getArchivesHome();
        _handler.getArchivesHome(home);
        if (!manager->newArchive(information, _handler.getArchiveExtension(), home,
                                 _handler.getUseMasterFile())) {
            return failure("ArchiveManager failed to create new archive.");
        }
    }
    recording = std::make_unique<Recording>(*manager, information, !request.continuedArchive);
    return true;
}

Outcome ServerMediaAcquisitionThread::checkContinuation(ArchiveManager& manager,
                                                        const ArchiveID& id,
                                                        ArchiveInformation& information) const {
    if (!manager.getArchive(id, information)) return failure("The archive does not exist.");
    if (information.getServiceID() != _serviceID) {
        return failure("Archive service ID must match this ServerConduit's service ID.");
    }
    return require(_core.recordings.conduitOf(id).value_or(_conduitNumber) == _conduitNumber,
                   "The archive is actively being written.");
}

Outcome ServerMediaAcquisitionThread::setMediaSource(const SourceRequest& request,
                                                     std::unique_ptr<Recording> recording) {
    if (_recording && request.continuedArchive == _recording->getInformation().getID()) {
        _recording->keepIfEmpty();
    }
    catchUp();
    dropSource();
    halt();
    if (!request.source) return true;

    _recording = std::move(recording);
    if (Outcome opened = openSource(request); !opened) {
        dropSource();
        return opened;
    }
    if (_recording) _recording->markUnderWay();
    _archiving = _recording != nullptr;
    _type = request.type;
    if (const UDPMediaSource* udp = request.shared) {
        const ArchiveID archive = _recording ? _recording->getInformation().getID() : ArchiveID();
        _sharing = _core.share(ServerUDPMediaSourceInformation(_conduitNumber, _serviceID, archive,
                                                               udp->getMulticastAddress(),
                                                               udp->getPort(), udp->hasGroup()));
    }
    return true;
}

Outcome ServerMediaAcquisitionThread::openSource(const SourceRequest& request) {
    if (request.bufferLength == 0) return failure("Acquisition buffer length cannot be 0.");
    if (!request.source->open()) return failure("Could not open media source.");
    _source = request.source;
    const auto* udp = dynamic_cast<UDPMediaSource*>(_source.get());
    const unsigned int readLength =
        udp ? std::max(request.bufferLength, UDPMediaSource::LONGEST_DATAGRAM)
            : request.bufferLength;
    if (!_input.resize(readLength)) return failure("Memory allocation error (2).");
    restartBuffer();
    if (udp) {
        const bool isMulticast = udp->hasGroup() && Socket::isMulticast(udp->getMulticastAddress());
        if (!isMulticast) _port = _core.feedPorts.claim(udp->getPort(), _conduitNumber);
        if (_recording) _readAhead = std::make_unique<ReadAhead>(*_source, readLength);
    }

    ArchiveInformation information;
    if (_recording) {
        Outcome opened = _recording->open(_core.recordings, _conduitNumber, _handler,
                                          /*takesDatagrams=*/_readAhead != nullptr);
        if (!opened) return opened;
        information = _recording->getInformation();
    }
    advance(_recording ? static_cast<long long>(_recording->getSoundLength()) : 0);
    return require(_handler.mediaSourceSet(*_source, _recording != nullptr, information),
                   "ServerMediaHandler::mediaSourceSet() failed.");
}

void ServerMediaAcquisitionThread::dropSource() {
    _acquiring = false;
    _type = ServerConduit::NO_SOURCE;
    _sharing.reset();
    _readAhead.reset();
    if (_source) _source->close();
    _port.reset();
    _source.reset();
    _recording.reset();
    _archiving = false;
    _synchronizer.reset();
    _direction = MediaSource::FORWARD;
    _runningOffset = 0;
    _offset = 0;
}

void ServerMediaAcquisitionThread::restartBuffer() {
    // A datagram that did not fit beside what the handler has left would be lost, as would the
    // next.
    _input.restart(_direction, dynamic_cast<UDPMediaSource*>(_source.get()) != nullptr);
    _needsInput = true;
}

Outcome ServerMediaAcquisitionThread::setDirection(MediaSource::DirectionEnum direction) {
    if (direction == _direction) return true;
    if (!_source || direction > MediaSource::REVERSE) return false;
    if (_recording) return failure("Reverse media acquisition not supported when archiving.");

    const bool wasAcquiring = _acquiring;
    if (wasAcquiring) halt();
    // The source is ahead of the handler by the bytes that are held.
    const int held = static_cast<int>(_input.size());
    if (!_source->setDirection(direction, false,
                               direction == MediaSource::FORWARD ? held : -held)) {
        return false;
    }
    _direction = direction;
    _synchronizer.reset();
    _handler.mediaAcquisitionDirectionSet(direction, _offset);
    restartBuffer();
    return !wasAcquiring || setAcquiring(true);
}

Outcome ServerMediaAcquisitionThread::setAcquiring(bool acquiring) {
    if (acquiring == _acquiring || !_source) return false;
    if (!acquiring) {
        catchUp();
        if (_acquiring) halt();
        return true;
    }
    if (_recording && _recording->hasFailed()) {
        if (!_recording->recover()) return failure("Failed to open Archive.");
        advance(static_cast<long long>(_recording->getSoundLength()) - _runningOffset);
    }
    if (_readAhead && !_readAhead->open()) return failure("Thread execution failed.");
    _acquiring = true;
    _endOfMedia = false;
    _handler.mediaAcquisitionStarted();
    return true;
}

bool ServerMediaAcquisitionThread::isSynchronizing() const {
    return _type == ServerConduit::SHARED_UDP_SOURCE && _direction == MediaSource::FORWARD;
}

bool ServerMediaAcquisitionThread::getSynchronizedOffset(Buffer& data, unsigned long long& offset) {
    return isSynchronizing() && _synchronizer.getOffset(data, offset);
}

bool ServerMediaAcquisitionThread::getSynchronizationData(Buffer& data) {
    return isSynchronizing() && _synchronizer.getSynchronizationData(data);
}

Worker::Rest ServerMediaAcquisitionThread::step() {
    if (!_acquiring) return kIdle;
    if (_needsInput && !_endOfMedia && !read()) {
        haltWithEvent(Event::MEDIA_ACQUISITION_ERROR, "The media source failed.");
    } else if (const Outcome handled = handOver(); !handled) {
        if (_recording) _recording->markFailed();
        haltWithEvent(Event::MEDIA_HANDLING_ERROR, handled.text);
    }
    return kNoRest;
}

void ServerMediaAcquisitionThread::catchUp() {
    if (!_readAhead) return;
    _readAhead->close();
    while (_acquiring && !(_needsInput && _readAhead->isEmpty())) step();
}

void ServerMediaAcquisitionThread::finish() {
    catchUp();
    dropSource();
}

bool ServerMediaAcquisitionThread::read() {
    std::span<const unsigned char> fresh;
    const auto status = _input.fill(_readAhead ? *_readAhead : *_source, fresh);
    if (!fresh.empty() && isSynchronizing()) {
        _synchronizer.update(fresh.data(), static_cast<unsigned int>(fresh.size()), _offset);
    }
    _endOfMedia = status == MediaSource::END_OF_MEDIA;
    return _endOfMedia || status == MediaSource::SUCCESS;
}

Outcome ServerMediaAcquisitionThread::handOver() {
    Archive* archive = _recording ? &_recording->getArchive() : nullptr;
    Destinations destinations = _getDestinations();
    unsigned int taken = 0;
    unsigned long long adjustment = 0;
    bool stopAsked = false;
    errno = 0;
    if (!_handler.receiveMedia(_input.getHeld().data(), _input.size(), _offset, taken, archive,
                               adjustment, destinations, _endOfMedia, stopAsked)) {
        return failureOfDisk("The media handler failed");
    }
    // Each block goes to the system at once: viewers follow the file, and a crash loses nothing.
    if (archive && archive->isOpen()) {
        if (!archive->flush()) return failureOfDisk("Failed to write the archive");
        _recording->markSound();
    }

    if (taken > _input.size()) {
        Logger::log("MediaHandler::receiveMedia() set lengthRead to an invalid value.");
        taken = _input.size();
    }
    _input.take(taken);
    const auto distance = static_cast<long long>(taken + adjustment);
    advance(_input.isReverse() ? -distance : distance);

    _needsInput = taken == 0 || _input.size() == 0;
    if (stopAsked || (_endOfMedia && _needsInput)) {
        halt();
        return true;
    }
    // A handler that takes nothing of a full buffer can never be offered more.
    return require(taken > 0 || !_input.isFull(),
                   "The media handler takes nothing of a full buffer.");
}

void ServerMediaAcquisitionThread::advance(long long distance) {
    _runningOffset += distance;
    _offset = std::max(0LL, static_cast<long long>(_source->getBaseOffset()) + _runningOffset);
}

void ServerMediaAcquisitionThread::halt() {
    if (_readAhead) _readAhead->close();
    _acquiring = false;
    _handler.mediaAcquisitionStopped();
}

void ServerMediaAcquisitionThread::haltWithEvent(Event::InternalIDEnum id,
                                                 const std::string& cause) {
    Logger::log(
        "ServerConduit " + std::to_string(_conduitNumber) + " stopped " +
        (_recording ? "recording " + _recording->getInformation().getFilename() : "acquiring") +
        ": " + cause);
    halt();
    Event event(id, nullptr);
    Routing::makeInternal(event, Event::SERVER_MEDIA_ACQUISITION_THREAD, _conduitNumber);
    Routing::setServiceID(event, _serviceID);
    _core.server.sendEvent(event);
}

}  // namespace quarnel::strell
