#pragma once

#include <mutex>

#include "core/src/vision/mosaic/video/interfaces/Algorithms.h"
#include "quarnel/vision/BatchVideoMosaicker.h"

namespace quarnel::vision {

/// Carries a request to abort from any thread to the algorithm that runs, or to those that follow.
/// No callback is made under its lock, so a listener may abort too.
class BatchVideoMosaicker::AbortSwitch {
public:
    /// Lets requests reach an algorithm, which must outlive this.
    class Connection {
    public:
        Connection(AbortSwitch& owner, Tarrow::IAlgoBase& algorithm) : _owner(owner) {
            _owner.connect(&algorithm);
        }
        Connection(const Connection&) = delete;
        ~Connection() { _owner.connect(nullptr); }

    private:
        AbortSwitch& _owner;
    };

    void request() {
        const std::lock_guard lock(_mutex);
        _requested = true;
        if (_algorithm) _algorithm->abort();
    }

    void clear() {
        const std::lock_guard lock(_mutex);
        _requested = false;
    }

    bool isRequested() const {
        const std::lock_guard lock(_mutex);
        return _requested;
    }

private:
    void connect(Tarrow::IAlgoBase* algorithm) {
        const std::lock_guard lock(_mutex);
        _algorithm = algorithm;
        if (_algorithm && _requested) _algorithm->abort();
    }

    mutable std::mutex _mutex;
    bool _requested = false;
    Tarrow::IAlgoBase* _algorithm = nullptr;
};

}  // namespace quarnel::vision
