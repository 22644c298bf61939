#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "capture/vesk/properties/Property.h"
#include "capture/vesk/properties/PropertyMap.h"

/// The recorder's settings, in order of name. Any thread may call any operation.
///
/// A refused change leaves the property as it was and notifies nobody. Checkers, and observers that
/// run under the lock, must not call the set.
class VVeskProperties {
public:
    using TMap = std::map<std::string, VVeskProperty>;
    /// Wildcard patterns; a name is selected when it matches any.
    using TPatterns = std::set<std::string>;
    /// Receives `EVeskPropertyChange` flags. Returns `kRemoveObserver` to hear no more.
    using TObserver =
        std::function<int(const std::string& name, int changes, const VVeskProperty& property)>;
    /// Sees the set as it would be after a change, and returns false to refuse that.
    using TChecker = std::function<bool(const TMap&)>;
    /// Ends a registration. It may outlive the set.
    using TRemover = std::function<void()>;

    static constexpr int kRemoveObserver = 1;

    VVeskProperties();
    /// Copies the properties, but not the observers, the checkers or the change count.
    VVeskProperties(const VVeskProperties& other);
    VVeskProperties& operator=(const VVeskProperties&) = delete;

    void GetNames(const TPatterns& patterns, std::vector<std::string>& names) const;
    void GetNames(const TPatterns& patterns, std::set<std::string>& names) const;
    void GetNamesAndProperties(const TPatterns& patterns, std::vector<std::string>& names,
                               std::vector<VVeskProperty>& properties) const;
    /// False, with `property` untouched, when the name is absent.
    bool GetProperty(const std::string& name, VVeskProperty& property) const;
    /// The value text of every property.
    TVeskPropertyMap GetValues() const;
    /// The number of changes notified so far.
    std::uint32_t GetChangeCount() const;

    /// Adds or replaces, without any check. True when the name is new.
    bool SetProperty(const std::string& name, const VVeskProperty& property);
    /// Adds, without any check. Of a present property, `overwrite` replaces all but the value.
    /// True when the name is new.
    bool AddProperty(const std::string& name, const VVeskProperty& property, bool overwrite);
    /// Adds or replaces if that is consistent; a replacement is notified with `changes`.
    bool UpdateProperty(const std::string& name, const VVeskProperty& property, int changes);

    /// These are false when the name is absent or the result would be inconsistent.
    bool SetValue(const std::string& name, const std::string& value);
    bool SetType(const std::string& name, EVeskPropertyType type);
    bool SetReadonly(const std::string& name, bool readonly);
    bool SetDescription(const std::string& name, const std::string& description);
    bool SetLowValue(const std::string& name, const std::string& value);
    bool SetHighValue(const std::string& name, const std::string& value);
    bool SetAllowedValues(const std::string& name, const std::vector<std::string>& values);
    bool SetVisibility(const std::string& name, EVeskPropertyVisibility visibility);
    bool SetPersistent(const std::string& name, bool persistent);

    bool RemoveProperty(const std::string& name);
    /// Returns how many went.
    int RemoveProperties(const TPatterns& patterns);

    /// The observer first hears of every present property. Those `underLock` hear of a change
    /// before other threads can see it, the others afterwards.
    TRemover AddObserver(TObserver observer, bool underLock);
    /// The result is empty, and nothing is added, if the checker refuses the present state.
    TRemover AddConsistencyChecker(TChecker checker);

    void WaitForProperty(const std::string& name);
    void WaitForValue(const std::string& name, const std::string& value);
    /// Sets the value and waits for the property's next change, such as a device's answer. If it
    /// has that value already, returns at once with no `changes`.
    bool SetValueAndWait(const std::string& name, const std::string& value, int& changes,
                         VVeskProperty& property);

private:
    struct VState;

    std::shared_ptr<VState> m_State;
};

bool HasProperty(const VVeskProperties& properties, const std::string& name);

std::string GetValueOr(const VVeskProperties& properties, const std::string& name,
                       const std::string& fallback = {});
std::string GetValueOr(const std::shared_ptr<const VVeskProperties>& properties,
                       const std::string& name, const std::string& fallback = {});

/// `values` ends with a null pointer.
bool SetAllowedValuesList(VVeskProperties& properties, const std::string& name,
                          const char* const* values);

/// Returns how many went.
int RemovePropertiesExcept(VVeskProperties& properties, const VVeskProperties::TPatterns& patterns,
                           const std::set<std::string>& keep);
