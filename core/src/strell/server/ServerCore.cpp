#include "core/src/strell/server/ServerCore.h"

#include "core/src/strell/protocol/Outcome.h"
#include "core/src/strell/protocol/Routing.h"
#include "core/src/strell/server/session/DaemonThread.h"
#include "core/src/strell/server/state/FolderClaim.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/strell/database/ArchiveManager.h"

namespace quarnel::strell {

bool ServerCore::requireInitialized(const char* method) const {
    return initialized || kServerLog.fail(method, "The Server is not initialized.");
}

bool ServerCore::requireRunning(const char* method) const {
    return requireInitialized(method) &&
           (_running || kServerLog.fail(method, "The Server is not running."));
}

bool ServerCore::start(std::optional<unsigned short> port) {
    if (!requireInitialized("start")) return false;
    const std::lock_guard lock(_runMutex);
    if (_running) return kServerLog.fail("start", "The Server is already running.");

    const ArchiveManager* manager = archiveManager;
    const std::string archives = manager ? manager->getArchivesHome() : "";
    // An empty home is the working directory.
    Claim folder = claimFolder(manager && archives.empty() ? "." : archives);
    if (!folder) {
        return kServerLog.fail("start", "Another server uses the archives in " + archives + '.');
    }
    const auto daemon = port ? std::make_shared<DaemonThread>(*this) : nullptr;
    if (daemon && !daemon->listen(*port)) {
        return kServerLog.fail("start", "Failed to start daemon.");
    }
    // The first client may come at once, and must find the server running.
    setDaemonThread(daemon);
    _running = true;
    if (daemon && !daemon->start()) {
        _running = false;
        setDaemonThread(nullptr);
        return kServerLog.fail("start", "Thread is not executing.");
    }
    _folder = std::move(folder);
    kServerLog.note("start", "Server started.");
    return true;
}

bool ServerCore::stop() {
    const std::lock_guard lock(_runMutex);
    if (!requireRunning("stop")) return false;
    if (const auto daemon = getDaemonThread()) {
        daemon->stop();
        setDaemonThread(nullptr);
    }
    detachAll();
    _folder.reset();
    _running = false;
    kServerLog.note("stop", "Server stopped.");
    return true;
}

std::shared_ptr<DaemonThread> ServerCore::getDaemonThread() const {
    const std::lock_guard lock(_daemonMutex);
    return _daemon;
}

void ServerCore::setDaemonThread(std::shared_ptr<DaemonThread> daemon) {
    const std::lock_guard lock(_daemonMutex);
    _daemon.swap(daemon);
}

void ServerCore::setEventNumber(Event& event) {
    Routing::setType(event, Event::SERVER);
    Routing::setNumber(event, _nextEventNumber++);
}

void ServerCore::announce(Event::InternalIDEnum id, Buffer* payload) {
    if (!getDaemonThread()) return;
    Event event(id, payload);
    Routing::makeInternal(event, Event::SERVER_ORIGIN);
    server.sendEvent(event);
}

Claim ServerCore::share(const ServerUDPMediaSourceInformation& source) {
    const std::lock_guard lock(_sharedMutex);
    const auto entry = _sharedSources.insert(_sharedSources.end(), source);
    Buffer added;
    BufferSerializer(&added).serializeAll(source.getConduitNumber(), source.getServiceID());
    announce(Event::SERVER_UDP_MEDIA_SOURCE_ADDED, &added);

    return Claim(this, [entry](ServerCore* core) {
        const std::lock_guard withdrawing(core->_sharedMutex);
        Buffer removed;
        BufferSerializer(&removed).serialize(entry->getConduitNumber());
        core->_sharedSources.erase(entry);
        core->announce(Event::SERVER_UDP_MEDIA_SOURCE_REMOVED, &removed);
    });
}

std::list<ServerUDPMediaSourceInformation> ServerCore::getSharedSources() const {
    const std::lock_guard lock(_sharedMutex);
    return _sharedSources;
}

}  // namespace quarnel::strell
