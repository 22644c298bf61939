#pragma once

#include <cstddef>
#include <functional>
#include <list>
#include <map>
#include <optional>
#include <utility>

/// Keeps the most recently used values, up to a capacity of which 0 means no limit. It holds no
/// lock, and a hit changes it too.
template <class Key, class Value>
class VSimpleMRUCache {
    using TRecency = std::list<Key>;

public:
    using TLoader = std::function<Value(const Key&)>;

    struct VEntry {
        Value m_Value;
        typename TRecency::iterator m_Use;
    };

    explicit VSimpleMRUCache(std::size_t capacity) : m_Capacity(capacity) {}
    VSimpleMRUCache(TLoader loader, std::size_t capacity)
        : m_Loader(std::move(loader)), m_Capacity(capacity) {}
    VSimpleMRUCache(const VSimpleMRUCache&) = delete;
    VSimpleMRUCache& operator=(const VSimpleMRUCache&) = delete;

    /// Loads a missing value. Throws std::bad_function_call when there is no loader to do that.
    Value Get(const Key& key) {
        if (std::optional<Value> hit = Find(key)) return *hit;
        MakeRoom();
        Value loaded = m_Loader(key);
        Insert(key, loaded);
        return loaded;
    }

    std::optional<Value> Find(const Key& key) {
        const auto found = m_Entries.find(key);
        if (found == m_Entries.end()) return std::nullopt;
        m_Recency.splice(m_Recency.end(), m_Recency, found->second.m_Use);
        return found->second.m_Value;
    }

    /// False, with no change at all, when the key is present.
    bool Insert(const Key& key, const Value& value) {
        if (m_Entries.contains(key)) return false;
        MakeRoom();
        m_Entries.emplace(key, VEntry{value, m_Recency.insert(m_Recency.end(), key)});
        return true;
    }

    void Clear() {
        m_Entries.clear();
        m_Recency.clear();
    }

    /// Pairs of key and entry, by ascending key. A visit does not count as a use.
    auto begin() const { return m_Entries.begin(); }
    auto end() const { return m_Entries.end(); }

private:
    void MakeRoom() {
        if (m_Capacity == 0 || m_Entries.size() < m_Capacity) return;
        m_Entries.erase(m_Recency.front());
        m_Recency.pop_front();
    }

    TLoader m_Loader;
    std::size_t m_Capacity;
    std::map<Key, VEntry> m_Entries;
    TRecency m_Recency;  ///< least recently used first
};
