#pragma once

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>

namespace quarnel::strell {

/// The numbered objects of one kind that are attached to a server. The lock is held only to look
/// at the list; whoever works with an object holds a lease, which its removal waits for.
template <class T>
class Registry {
public:
    struct Entry {
        T* object;
        unsigned int number;
        /// Destroys an object that the server created for a client.
        std::function<void()> dispose;
        unsigned int leases = 0;
        bool leaving = false;

        bool isManaged() const { return dispose != nullptr; }
    };
    using Lease = std::shared_ptr<const Entry>;

    /// `attach` is given the next number, which stays unused when it refuses.
    template <class Attach>
    std::optional<unsigned int> add(T* object, std::function<void()> dispose, Attach attach) {
        const std::lock_guard numbering(_numberMutex);
        if (!attach(_nextNumber)) return std::nullopt;
        const std::lock_guard lock(_mutex);
        _entries.push_back({object, _nextNumber, std::move(dispose)});
        return _nextNumber++;
    }

    /// Calls `detach` once nobody uses the object, which when given must be the one of that number.
    /// False when there is none; an object that another thread is removing has gone by then.
    template <class Detach>
    bool remove(unsigned int number, const T* object, Detach detach) {
        std::unique_lock lock(_mutex);
        const auto entry = find(number);
        if (entry == _entries.end() || (object && entry->object != object)) return false;
        if (entry->leaving) {
            _changed.wait(lock, [&] { return find(number) == _entries.end(); });
            return false;
        }
        entry->leaving = true;
        _changed.wait(lock, [&] { return entry->leases == 0; });

        lock.unlock();
        detach(*entry->object);
        if (entry->dispose) entry->dispose();
        lock.lock();
        _entries.erase(entry);
        _changed.notify_all();
        return true;
    }

    /// Null when there is no such object.
    Lease lease(unsigned int number) {
        const std::lock_guard lock(_mutex);
        const auto entry = find(number);
        return entry == _entries.end() || entry->leaving ? nullptr : makeLease(*entry);
    }

    /// In the order of attachment.
    std::list<Lease> leaseAll() {
        std::list<Lease> leases;
        const std::lock_guard lock(_mutex);
        for (Entry& entry : _entries) {
            if (!entry.leaving) leases.push_back(makeLease(entry));
        }
        return leases;
    }

    std::list<unsigned int> numbers() {
        std::list<unsigned int> all;
        const std::lock_guard lock(_mutex);
        for (const Entry& entry : _entries) all.push_back(entry.number);
        return all;
    }

private:
    auto find(unsigned int number) { return std::ranges::find(_entries, number, &Entry::number); }

    Lease makeLease(Entry& entry) {
        ++entry.leases;
        return Lease(&entry, [this](Entry* leased) {
            const std::lock_guard lock(_mutex);
            --leased->leases;
            _changed.notify_all();
        });
    }

    std::mutex _numberMutex;
    unsigned int _nextNumber = 0;
    std::mutex _mutex;
    std::condition_variable _changed;
    std::list<Entry> _entries;
};

}  // namespace quarnel::strell
