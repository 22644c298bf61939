#include "core/src/strell/protocol/Routing.h"
#include "core/src/strell/server/ServerCore.h"
#include "core/src/strell/server/acquisition/ConduitAccess.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/strell/media/FileMediaSource.h"
#include "quarnel/strell/media/MediaDestination.h"
#include "quarnel/strell/media/SlicedFileMediaSource.h"
#include "quarnel/strell/media/UDPMediaSource.h"

namespace quarnel::strell {

namespace {

constexpr ClassLog kLog{"ServerConduit"};
constexpr unsigned int kImportBufferLength = 16384;

template <class Source>
std::shared_ptr<Source> borrow(Source* source) {
    return {std::shared_ptr<Source>(), source};
}

SourceRequest applicationRequest(MediaSource* source, unsigned int bufferLength, bool archive,
                                 std::optional<ArchiveID> continued = {}) {
    return {ServerConduit::APPLICATION_SOURCE, borrow(source), bufferLength, archive, continued};
}

SourceRequest sharingRequest(const std::shared_ptr<UDPMediaSource>& source,
                             unsigned int bufferLength, bool archive,
                             std::optional<ArchiveID> continued = {}) {
    return {
        ServerConduit::SHARED_UDP_SOURCE, source, bufferLength, archive, continued, source.get()};
}

SourceRequest importRequest(std::shared_ptr<MediaSource> source) {
    return {ServerConduit::IMPORT_SOURCE, std::move(source), kImportBufferLength, true};
}

/// Logs the text of a failure.
bool report(const char* method, const Outcome& outcome) {
    if (!outcome.text.empty()) kLog.note(method, outcome.text);
    return outcome.succeeded;
}

}  // namespace

ServerConduit::ServerConduit(ServerConfiguration* configuration) : _configuration(configuration) {}

ServerConduit::~ServerConduit() {
    if (Server* server = _server) server->detach(this);
}

bool ServerConduit::attach(Server* server, unsigned int number) {
    if (_server) return kLog.fail("attach", "The conduit already attached.");
    if (!_configuration) return kLog.fail("attach", "The ServerConfiguration is NULL.");
    _number = number;
    _server = server;
    if (!_configuration->attach(this)) {
        _number = 0;
        _server = nullptr;
        return kLog.fail("attach", "Could not attach ServerConfiguration.");
    }
    ServerMediaHandler* handler = _configuration->getMediaHandler();
    if (!handler) return true;

    auto thread = std::make_shared<ServerMediaAcquisitionThread>(
        ServerCore::of(*server), number, *_configuration, [this] {
            const std::lock_guard lock(_mutex);
            return _destinations;
        });
    if (!thread->start(0, handler->getMediaAcquisitionThreadStackSize())) {
        detach();
        return kLog.fail("attach", "Thread execution failed.");
    }
    const std::lock_guard lock(_mutex);
    _thread = std::move(thread);
    return true;
}

void ServerConduit::detach() {
    if (const auto thread = getMediaAcquisitionThread()) {
        thread->stop();
        const std::lock_guard lock(_mutex);
        _thread.reset();
    }
    _configuration->detach();
    _number = 0;
    _server = nullptr;  // Last: from here on the destructor does not wait for this call.
}

ServerConduit::AcquisitionThread ServerConduit::getMediaAcquisitionThread() const {
    const std::lock_guard lock(_mutex);
    return _thread;
}

ServerConduit::AcquisitionThread ServerConduit::requireThread(const char* method) const {
    AcquisitionThread thread = getMediaAcquisitionThread();
    if (!thread) kLog.note(method, _server ? "Thread is NULL." : "The conduit is not attached.");
    return thread;
}

bool ServerConduit::addMediaDestination(MediaDestination* destination) {
    constexpr const char* kMethod = "addMediaDestination";
    if (!destination) return kLog.fail(kMethod, "MediaDestination is null.");
    if (!destination->open()) return kLog.fail(kMethod, "Unable to open MediaDestination.");
    const std::lock_guard lock(_mutex);
    _destinations.push_back(destination);
    return true;
}

bool ServerConduit::removeMediaDestination(MediaDestination* destination) {
    constexpr const char* kMethod = "removeMediaDestination";
    if (!destination) return kLog.fail(kMethod, "MediaDestination is null.");
    {
        const std::lock_guard lock(_mutex);
        const auto found = std::ranges::find(_destinations, destination);
        if (found == _destinations.end()) return kLog.fail(kMethod, "MediaDestination not found.");
        _destinations.erase(found);
    }
    awaitCurrentBlock();
    return true;
}

void ServerConduit::clearMediaDestinations() {
    {
        const std::lock_guard lock(_mutex);
        _destinations.clear();
    }
    awaitCurrentBlock();
}

void ServerConduit::awaitCurrentBlock() const {
    if (const auto thread = getMediaAcquisitionThread()) thread->call([] { return true; });
}

bool ServerConduit::setMediaSource(MediaSource* source, unsigned int bufferLength) {
    return setMediaSource(source, false, bufferLength);
}

bool ServerConduit::setMediaSource(MediaSource* source, bool archive, unsigned int bufferLength) {
    return setSource("setMediaSource", applicationRequest(source, bufferLength, archive));
}

bool ServerConduit::setMediaSource(MediaSource* source, const ArchiveInformation& archive,
                                   unsigned int bufferLength) {
    return setSource("setMediaSource",
                     applicationRequest(source, bufferLength, true, archive.getID()));
}

bool ServerConduit::setSharedMediaSource(UDPMediaSource* source, unsigned int bufferLength) {
    return setSharedMediaSource(source, false, bufferLength);
}

bool ServerConduit::setSharedMediaSource(UDPMediaSource* source, bool archive,
                                         unsigned int bufferLength) {
    return setSource("setSharedMediaSource", sharingRequest(borrow(source), bufferLength, archive));
}

bool ServerConduit::setSharedMediaSource(UDPMediaSource* source, const ArchiveInformation& archive,
                                         unsigned int bufferLength) {
    return setSource("setSharedMediaSource",
                     sharingRequest(borrow(source), bufferLength, true, archive.getID()));
}

bool ConduitAccess::setSharedMediaSource(ServerConduit& conduit,
                                         std::shared_ptr<UDPMediaSource> source,
                                         unsigned int bufferLength,
                                         const std::optional<ArchiveID>& continuedArchive) {
    return conduit.setSource("setSharedMediaSource",
                             sharingRequest(source, bufferLength, true, continuedArchive));
}

bool ServerConduit::import(const std::string& filename, bool sliced, unsigned long long& length) {
    if (!requireThread("import")) return false;
    if (!sliced) {
        if (!FileUtilities::fileExists(filename) ||
            !FileUtilities::getFileLength(length, filename)) {
            return kLog.fail("import", "File " + filename + " does not exist.");
        }
        return setSource("import", importRequest(std::make_shared<FileMediaSource>(filename, 0)));
    }
    SlicedFile file;
    if (!file.open(filename, SlicedFile::READ)) {
        return kLog.fail("import", "Sliced file " + filename + " does not exist.");
    }
    length = file.getLength();
    return setSource("import", importRequest(std::make_shared<SlicedFileMediaSource>(filename, 0)));
}

bool ConduitAccess::import(ServerConduit& conduit, std::shared_ptr<MediaSource> sender) {
    // On the caller's thread: waits for silent senders must not queue up on the conduit's, where
    // stopping the server would sit through one after the other.
    if (sender->open()) return conduit.setSource("import", importRequest(std::move(sender)));
    conduit.setMediaSource(nullptr, 0);
    Logger::log("ServerConduit Internal Error: Could not open media source.");
    return false;
}

bool ServerConduit::setSource(const char* method, SourceRequest request) {
    const auto thread = requireThread(method);
    if (!thread) return false;
    if (request.type == SHARED_UDP_SOURCE && !request.source) {
        return kLog.fail(method, "The media source is NULL.");
    }
    return report(method, thread->call([&]() -> Outcome {
        std::unique_ptr<Recording> recording;
        if (Outcome ready = thread->prepareRecording(request, recording); !ready) return ready;
        const Outcome set = thread->setMediaSource(request, std::move(recording));
        if (!set) Logger::log("ServerConduit Internal Error: " + set.text);
        return set.succeeded;
    }));
}

bool ServerConduit::getMediaAcquisitionDirection(MediaSource::DirectionEnum& direction) const {
    const auto thread = requireThread("getMediaAcquisitionDirection");
    if (thread) direction = thread->getMediaAcquisitionDirection();
    return thread != nullptr;
}

bool ServerConduit::setMediaAcquisitionDirection(MediaSource::DirectionEnum direction) {
    constexpr const char* kMethod = "setMediaAcquisitionDirection";
    const auto thread = requireThread(kMethod);
    return thread && report(kMethod, thread->call([&] { return thread->setDirection(direction); }));
}

bool ServerConduit::startMediaAcquisition() {
    return setAcquiring("startMediaAcquisition", true);
}

bool ServerConduit::stopMediaAcquisition() {
    return setAcquiring("stopMediaAcquisition", false);
}

bool ServerConduit::setAcquiring(const char* method, bool acquiring) {
    const auto thread = requireThread(method);
    return thread && report(method, thread->call([&] { return thread->setAcquiring(acquiring); }));
}

ServerConduit::MediaSourceTypeEnum ServerConduit::getMediaSourceType() const {
    const auto thread = getMediaAcquisitionThread();
    return thread ? thread->getMediaSourceType() : NO_SOURCE;
}

bool ServerConduit::getOffset(unsigned long long& offset) const {
    const auto thread = getMediaAcquisitionThread();
    if (thread) offset = thread->getOffset();
    return thread != nullptr;
}

bool ServerConduit::isAcquiringMedia() const {
    const auto thread = getMediaAcquisitionThread();
    return thread && thread->isAcquiringMedia();
}

bool ServerConduit::isArchivingMedia() const {
    const auto thread = getMediaAcquisitionThread();
    return thread && thread->isArchivingMedia();
}

bool ServerConduit::sendEvent(Event& event) {
    Server* server = _server;
    if (!server) return kLog.fail("sendEvent", "The conduit is not attached.");
    Routing::setServiceID(event, _configuration->getServiceID());
    Routing::setOriginConduitNumber(event, _number);
    return server->sendEvent(event);
}

}  // namespace quarnel::strell
