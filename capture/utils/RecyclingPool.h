#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <vector>

/// Reuses the memory of objects that nobody holds any more: having the system map fresh pages for
/// every picture costs more than decoding it. Objects may be let go on any thread, at any time,
/// and outlive the pool.
template <class T>
class VRecyclingPool {
public:
    /// It keeps up to `capacity` objects that are not in use.
    explicit VRecyclingPool(std::size_t capacity)
        : m_Shelf(std::make_shared<VShelf>()), m_Capacity(capacity) {}

    /// The object is as its last holder left it.
    std::shared_ptr<T> Take() const {
        const auto putBack = [weak = std::weak_ptr(m_Shelf), capacity = m_Capacity](T* released) {
            std::unique_ptr<T> object(released);
            if (const auto shelf = weak.lock()) shelf->PutBack(std::move(object), capacity);
        };
        return {m_Shelf->TakeOrMake().release(), putBack};
    }

private:
    struct VShelf {
        std::mutex m_Mutex;
        std::vector<std::unique_ptr<T>> m_Objects;

        std::unique_ptr<T> TakeOrMake() {
            const std::lock_guard lock(m_Mutex);
            if (m_Objects.empty()) return std::make_unique<T>();
            auto object = std::move(m_Objects.back());
            m_Objects.pop_back();
            return object;
        }

        void PutBack(std::unique_ptr<T> object, std::size_t capacity) {
            const std::lock_guard lock(m_Mutex);
            if (m_Objects.size() < capacity) m_Objects.push_back(std::move(object));
        }
    };

    std::shared_ptr<VShelf> m_Shelf;
    std::size_t m_Capacity;
};
