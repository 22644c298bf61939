// Attaching and detaching conduits, channels and server APIs, which differ only in their names.

#include "core/src/strell/protocol/Outcome.h"
#include "core/src/strell/server/ServerCore.h"
#include "quarnel/strell/server/Channel.h"
#include "quarnel/strell/server/ServerAPI.h"
#include "quarnel/strell/server/ServerConduit.h"

namespace quarnel::strell {

namespace {

/// Clients can create no more conduits or channels than make this many; each may cost a thread.
constexpr std::size_t kMaximumAttached = 1024;

template <class T>
struct Kind;

template <>
struct Kind<ServerConduit> {
    static constexpr auto registry = &ServerCore::conduits;
    static constexpr const char* name = "Conduit";
    static constexpr const char* getter = "getConduit";
    static constexpr const char* refusal = "Could not attach Conduit.";
};

template <>
struct Kind<Channel> {
    static constexpr auto registry = &ServerCore::channels;
    static constexpr const char* name = "Channel";
    static constexpr const char* getter = "getChannel";
    static constexpr const char* refusal = "Could not attach channel.";
};

template <>
struct Kind<ServerAPI> {
    static constexpr auto registry = &ServerCore::apis;
    static constexpr const char* name = "ServerAPI";
    static constexpr const char* getter = "getServerAPI";
    static constexpr const char* refusal = "Could not attach server API.";
};

template <class T>
std::string describe(unsigned int number) {
    return std::string(Kind<T>::name) + " with number " + std::to_string(number);
}

template <class T>
bool requireObject(const char* method, const T* object) {
    return object || kServerLog.fail(method, std::string(Kind<T>::name) + " is NULL.");
}

template <class T>
bool requireRoom(const char* method, Registry<T>& registry) {
    return registry.numbers().size() < kMaximumAttached ||
           kServerLog.fail(method, Kind<T>::refusal);
}

}  // namespace

template <class T>
std::optional<unsigned int> ServerCore::attach(T* object, std::function<void()> dispose) {
    if (!requireObject("attach", object) || !requireInitialized("attach")) return std::nullopt;
    const auto number = (this->*Kind<T>::registry).add(object, std::move(dispose), [&](auto next) {
        return object->attach(&server, next);
    });
    kServerLog.note("attach", number ? "Attached " + describe<T>(*number) + "." : Kind<T>::refusal);
    return number;
}

template <class T>
bool ServerCore::detach(T* object) {
    return requireObject("detach", object) && detach(object->getNumber(), object);
}

template <class T>
bool ServerCore::detach(unsigned int number, const T* object) {
    if (!requireInitialized("detach")) return false;
    if (!(this->*Kind<T>::registry).remove(number, object, [](T& found) { found.detach(); })) {
        return kServerLog.fail("detach", "A " + describe<T>(number) + " could not be found.");
    }
    kServerLog.note("detach", "Detached " + describe<T>(number) + ".");
    return true;
}

template <class T>
T* ServerCore::get(unsigned int number) {
    if (!requireInitialized(Kind<T>::getter)) return nullptr;
    if (const auto entry = (this->*Kind<T>::registry).lease(number)) return entry->object;
    kServerLog.note(Kind<T>::getter, describe<T>(number) + " not found.");
    return nullptr;
}

template <class T>
bool ServerCore::getNumbers(const char* method, std::list<unsigned int>& numbers) {
    if (!requireInitialized(method)) return false;
    numbers.splice(numbers.end(), (this->*Kind<T>::registry).numbers());
    return true;
}

template <class T>
void ServerCore::detachEach() {
    Registry<T>& registry = this->*Kind<T>::registry;
    for (const unsigned int number : registry.numbers()) {
        registry.remove(number, nullptr, [](T& object) { object.detach(); });
    }
}

void ServerCore::detachAll() {
    detachEach<ServerConduit>();
    detachEach<Channel>();
    detachEach<ServerAPI>();
}

std::optional<unsigned int> ServerCore::attachServerConduit(const std::string& serviceID) {
    if (!requireRoom("attachServerConduit", conduits)) return std::nullopt;
    auto configuration = catalog.allocateConfiguration(serviceID);
    if (!configuration) return std::nullopt;
    auto conduit = std::make_shared<ServerConduit>(configuration.get());
    ServerConduit* object = conduit.get();
    return attach(
        object, [configuration = std::move(configuration), conduit = std::move(conduit)]() mutable {
            conduit.reset();
            configuration.reset();
        });
}

std::optional<unsigned int> ServerCore::attachChannel() {
    if (!requireRoom("attachChannel", channels)) return std::nullopt;
    auto channel = std::make_shared<Channel>();
    Channel* object = channel.get();
    return attach(object, [channel = std::move(channel)]() mutable { channel.reset(); });
}

template bool ServerCore::detach(unsigned int number, const Channel* object);

bool Server::attach(ServerConduit* conduit) {
    return _core->attach(conduit).has_value();
}

bool Server::detach(ServerConduit* conduit) {
    return _core->detach(conduit);
}

bool Server::detach(unsigned int conduitNumber) {
    return _core->detach<ServerConduit>(conduitNumber);
}

ServerConduit* Server::getConduit(unsigned int number) {
    return _core->get<ServerConduit>(number);
}

bool Server::getAttachedConduitNumbers(std::list<unsigned int>& numbers) {
    return _core->getNumbers<ServerConduit>("getAttachedConduitNumbers", numbers);
}

bool Server::attach(Channel* channel) {
    return _core->attach(channel).has_value();
}

bool Server::detach(Channel* channel) {
    return _core->detach(channel);
}

Channel* Server::getChannel(unsigned int number) {
    return _core->get<Channel>(number);
}

bool Server::getAttachedChannelNumbers(std::list<unsigned int>& numbers) {
    return _core->getNumbers<Channel>("getAttachedChannelNumbers", numbers);
}

bool Server::attach(ServerAPI* api) {
    return _core->attach(api).has_value();
}

bool Server::detach(ServerAPI* api) {
    return _core->detach(api);
}

ServerAPI* Server::getServerAPI(unsigned int number) {
    return _core->get<ServerAPI>(number);
}

bool Server::getAttachedServerAPINumbers(std::list<unsigned int>& numbers) {
    return _core->getNumbers<ServerAPI>("getAttachedServerAPINumbers", numbers);
}

}  // namespace quarnel::strell
