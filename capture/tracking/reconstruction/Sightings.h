#pragma once

#include <cstddef>
#include <map>
#include <optional>

namespace Fenra {

/// Looks along the frames of a pass for the one nearest to an index in which something was seen.
///
/// What stays hidden for thousands of frames would be looked for in all of them, again for each
/// frame. Where that is allowed, a search goes on from where the last one for its key ended.
template <class Key>
class VSightings {
public:
    /// With `remember`, until the next call the frames must keep their order, the index may only
    /// rise, and no frame may change but that of the index. At first nothing is remembered.
    void StartPass(bool remember) {
        m_Remembers = remember;
        m_Earlier.clear();
        m_Later.clear();
    }

    /// The last index before `index` for which `isSeen` holds.
    std::optional<std::size_t> FindEarlier(const Key& key, std::size_t index, auto isSeen) {
        const VSearch last = m_Remembers ? m_Earlier[key] : VSearch();
        std::size_t end = index;
        while (end > last.m_End && !isSeen(end - 1)) --end;
        const auto found = end > last.m_End ? std::optional(end - 1) : last.m_Found;
        if (m_Remembers) m_Earlier[key] = {index, found};
        return found;
    }

    /// The first index after `index`, and below `count`, for which `isSeen` holds.
    std::optional<std::size_t> FindLater(const Key& key, std::size_t index, std::size_t count,
                                         auto isSeen) {
        std::size_t next = m_Remembers ? m_Later[key] : 0;
        if (next <= index) {
            next = index + 1;
            while (next < count && !isSeen(next)) ++next;
            if (m_Remembers) m_Later[key] = next;
        }
        return next < count ? std::optional(next) : std::nullopt;
    }

private:
    struct VSearch {
        std::size_t m_End = 0;  ///< All indices below were searched.
        std::optional<std::size_t> m_Found;
    };

    bool m_Remembers = false;
    std::map<Key, VSearch> m_Earlier;
    std::map<Key, std::size_t> m_Later;
};

}  // namespace Fenra
