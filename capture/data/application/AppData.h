#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "capture/notification/MultiCallbackPostal.h"
#include "capture/project/Keys.h"
#include "capture/project/PropertyManager.h"

namespace Fenra {

/// The state of an open project that lies outside its tables and its undo history. It holds no
/// lock, and its notifiers fire inside the setters.
class VAppData {
public:
    using INotifier = Zelm::IMultiCallbackPostal<void()>;

    VAppData();
    virtual ~VAppData();

    virtual INotifier& GetCurrentFrameChangedNotifier() { return m_CurrentFrameChanged; }
    virtual INotifier& GetFrameRangeChangedNotifier() { return m_FrameRangeChanged; }
    virtual INotifier& GetIdSetChangedNotifier() { return m_IdSetChanged; }

    /// Reserved: it never fires.
    virtual INotifier& GetSpareChangedNotifier() { return m_SpareChanged; }

    /// Checks nothing, and notifies even if the index stays the same.
    void SetCurrentFrameIndex(std::uint64_t index);
    std::uint64_t GetCurrentFrameIndex() const { return m_CurrentFrameIndex; }

    /// Also moves the current frame into the range, which `notify` does not keep quiet.
    void SetFrameRange(std::uint64_t first, std::uint64_t last, bool notify);

    /// False, with the outputs untouched, unless both bounds are set.
    bool GetFrameRange(std::uint64_t& first, std::uint64_t& last) const;
    bool GetFallbackFrameRange(std::uint64_t& first, std::uint64_t& last) const;

    void SetIdSet(const std::vector<std::int32_t>& ids);
    void SetIdSet(const std::set<std::int32_t>& ids);

    /// In ascending order.
    void GetIdSet(std::vector<std::int32_t>& ids) const;

    /// Short cuts to the property manager's `GetValue` and `SetValue`.
    template <class T>
    bool GetProperty(const std::string& name, T& value) const {
        return m_PropertyManager->GetValue(name, value);
    }
    template <class T>
    bool SetProperty(const std::string& name, const T& value) {
        return m_PropertyManager->SetValue(name, value);
    }

    const std::shared_ptr<VPropertyManager> m_PropertyManager;
    std::mt19937 m_RandomEngine;

    /// Capture files that lie beside this file are preferred to those at their stored paths.
    std::string m_ProjectFilePath;

    /// Overrides the data manager's default structure.
    std::optional<StructureId> m_CurrentStructureId;

    /// Frame indices, both included. A fallback stands in for a bound that is not set.
    std::optional<std::uint64_t> m_FrameRangeFirst;
    std::optional<std::uint64_t> m_FrameRangeLast;
    std::optional<std::uint64_t> m_FallbackFrameRangeFirst;
    std::optional<std::uint64_t> m_FallbackFrameRangeLast;

private:
    using TNotifier = NotificationSystem::VMultiCallbackPostal<void()>;

    std::uint64_t m_CurrentFrameIndex = 0;
    std::set<std::int32_t> m_IdSet;
    TNotifier m_CurrentFrameChanged;
    TNotifier m_FrameRangeChanged;
    TNotifier m_IdSetChanged;
    TNotifier m_SpareChanged;
};

}  // namespace Fenra
