#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <string>

#include "capture/notification/IPostalService.h"

/// Names one subscription. No value is given out twice in a process, and `{}` never.
enum class CallbackHandle : std::uint64_t {};

namespace Zelm {

/// Thrown by a callback that wants to be unsubscribed, typically because its target is gone.
class VDeregisterWeakCallbackException : public std::exception {
public:
    const char* what() const noexcept override { return "the callback asked to be removed"; }
};

/// The subscriber's side of a signal. Every operation may be called from any thread, and from
/// inside a callback. A firing in progress still calls the callbacks that it started with.
template <class Signature>
class IMultiCallback {
public:
    using Callback = std::function<Signature>;

    IMultiCallback() = default;
    IMultiCallback(const IMultiCallback&) = delete;
    IMultiCallback& operator=(const IMultiCallback&) = delete;
    virtual ~IMultiCallback() = default;

    /// False when the name is taken. Only `Remove(name)` is sure to free a name again.
    virtual bool Add(const Callback& callback, const std::string& name) = 0;
    virtual CallbackHandle Add(const Callback& callback) = 0;

    /// False when the name was not taken.
    virtual bool Remove(const std::string& name) = 0;
    virtual void Remove(CallbackHandle handle) = 0;

    virtual void Clear() = 0;
    virtual std::uint32_t Count() const = 0;
};

/// A signal whose subscribers choose the thread on which they are called.
template <class Signature>
class IMultiCallbackPostal : public IMultiCallback<Signature> {
public:
    using typename IMultiCallback<Signature>::Callback;
    using IMultiCallback<Signature>::Add;

    /// The callback runs on `service` with copies of the arguments; with none, synchronously.
    virtual CallbackHandle Add(const Callback& callback,
                               std::shared_ptr<IPostalService> service) = 0;

    /// The callback runs on the firing thread, whatever the signal's default service.
    virtual CallbackHandle AddSynchronous(const Callback& callback) = 0;
};

}  // namespace Zelm

namespace NotificationSystem {

/// Calls `callback`; false when it asked to be unsubscribed. Other exceptions pass.
template <class Signature, class... Arguments>
bool CallWeakCallback(const std::function<Signature>& callback, Arguments&&... arguments) {
    try {
        callback(std::forward<Arguments>(arguments)...);
        return true;
    } catch (const Zelm::VDeregisterWeakCallbackException&) {
        return false;
    }
}

}  // namespace NotificationSystem
