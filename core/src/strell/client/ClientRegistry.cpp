// The conduits that are attached to a client.

#include <algorithm>

#include "core/src/strell/protocol/Log.h"
#include "quarnel/strell/client/Client.h"
#include "quarnel/strell/client/ClientConduit.h"
#include "quarnel/strell/client/Control.h"

namespace quarnel::strell {

namespace {

constexpr OperationLog kAttachLog{"Client", "attach"};
constexpr OperationLog kDetachLog{"Client", "detach"};

ClientConduit* findConduit(const std::list<ClientConduit*>& conduits, unsigned int number) {
    const auto found = std::ranges::find(conduits, number, &ClientConduit::getNumber);
    return found == conduits.end() ? nullptr : *found;
}

bool failToFind(unsigned int number) {
    return kDetachLog.fail("A Conduit with number " + std::to_string(number) +
                           " could not be found.");
}

}  // namespace

bool Client::attach(ClientConduit* conduit) {
    if (!_initialized) return kAttachLog.fail("The Client is not initialized.");
    if (!conduit) return kAttachLog.fail("The Conduit is NULL.");

    const std::lock_guard attachLock(_attachMutex);
    if (!conduit->attach(this, _nextConduitNumber)) {
        return kAttachLog.fail("Could not attach Conduit.");
    }
    {
        const std::lock_guard lock(_stateMutex);
        _conduits.push_back(conduit);
    }
    kAttachLog.note("Attached Conduit #" + std::to_string(_nextConduitNumber++) + ".");
    return true;
}

bool Client::attach(Control* control, const std::string& serviceID) {
    if (!_initialized) return kAttachLog.fail("The Client is not initialized.");
    if (!control) return kAttachLog.fail("The Control is NULL.");

    auto configuration = std::make_unique<ClientConfiguration>(
        serviceID, nullptr, std::vector{control}, std::vector<MediaListener*>{});
    auto conduit = std::make_unique<ClientConduit>(configuration.get());
    conduit->setManaged(true);
    if (!attach(conduit.get())) return kAttachLog.fail("Failed to attach the Control's Conduit.");

    // Both are freed by `release` from now on.
    configuration.release();
    const unsigned int number = conduit.release()->getNumber();
    kAttachLog.note("Attached Control with Conduit #" + std::to_string(number) + ".");
    return true;
}

bool Client::detach(ClientConduit* conduit) {
    if (!conduit) return kDetachLog.fail("Conduit is NULL.");
    if (!_initialized) return kDetachLog.fail("Client is not initialized.");
    // The number of a detached conduit, or of another client's, may be that of one of ours.
    const unsigned int number = conduit->getNumber();
    return conduit->getClient() == this ? detach(number) : failToFind(number);
}

bool Client::detach(unsigned int conduitNumber) {
    if (!_initialized) return kDetachLog.fail("Client is not initialized.");
    const std::lock_guard lock(_attachMutex);
    ClientConduit* conduit = findConduit(getConduits(), conduitNumber);
    if (!conduit) return failToFind(conduitNumber);
    release(conduit);
    kDetachLog.note("Detached Conduit #" + std::to_string(conduitNumber) + ".");
    return true;
}

bool Client::detach(Control* control) {
    if (!control) return kDetachLog.fail("Control is NULL.");
    ClientConduit* conduit = control->getConduit();
    if (!conduit) return kDetachLog.fail("Control is not attached.");
    return detach(conduit) || kDetachLog.fail("Failed to detach Control's Conduit.");
}

void Client::release(ClientConduit* conduit) {
    {
        const std::lock_guard lock(_stateMutex);
        _conduits.remove(conduit);
    }
    conduit->detach();
    if (conduit->isManaged()) {
        const std::unique_ptr<ClientConfiguration> configuration(conduit->getConfiguration());
        delete conduit;
    }
}

ClientConduit* Client::getConduit(unsigned int number) {
    const OperationLog log{"Client", "getConduit"};
    if (!_initialized) {
        log.note("The Client is not initialized.");
        return nullptr;
    }
    {
        const std::lock_guard lock(_stateMutex);
        if (ClientConduit* conduit = findConduit(_conduits, number)) return conduit;
    }
    log.note("Conduit #" + std::to_string(number) + " not found.");
    return nullptr;
}

bool Client::getAttachedConduitNumbers(std::list<unsigned int>& numbers) {
    if (!_initialized) {
        return OperationLog{"Client", "getAttachedConduitNumbers"}.fail(
            "The Client is not initialized.");
    }
    const std::lock_guard lock(_stateMutex);
    numbers.clear();
    for (const ClientConduit* conduit : _conduits) numbers.push_back(conduit->getNumber());
    return true;
}

std::list<ClientConduit*> Client::getConduits() const {
    const std::lock_guard lock(_stateMutex);
    return _conduits;
}

void Client::withConduit(unsigned int number, const std::function<void(ClientConduit&)>& action) {
    const std::lock_guard lock(_attachMutex);
    if (ClientConduit* conduit = getConduit(number)) action(*conduit);
}

void Client::serverUDPMediaSourceRemoved(unsigned int serverConduitNumber) {
    const std::lock_guard lock(_attachMutex);
    for (ClientConduit* conduit : getConduits()) {
        conduit->serverUDPMediaSourceRemoved(serverConduitNumber);
    }
}

}  // namespace quarnel::strell
