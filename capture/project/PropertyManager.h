#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "capture/notification/MultiCallbackPostal.h"

namespace Fenra {

/// Each value is the index of its alternative in `TPropertyValue`.
enum EPropertyType : std::int32_t {
    EPropertyTypeString,
    EPropertyTypeDouble,
    EPropertyTypeInt,
    EPropertyTypeBool,
};

using TPropertyValue = std::variant<std::string, double, int, bool>;
using TPropertyLimit = std::variant<double, int>;

/// One named parameter. The label, the flag and the bounds are for a user interface: no value is
/// checked against them.
struct VProperty {
    /// The category of the properties that are saved with the project.
    static constexpr std::int32_t kProjectCategory = 1;

    std::string Value;
    std::string Default;
    EPropertyType Type = EPropertyTypeString;
    std::string Label;
    std::int32_t Category = 2;
    bool Flag = true;
    std::optional<TPropertyLimit> Min;
    std::optional<TPropertyLimit> Max;
    std::optional<TPropertyLimit> Step;

    VProperty& SetLabel(std::string label);
    VProperty& SetCategory(std::int32_t category);
    VProperty& SetFlag(bool flag);
    VProperty& SetMin(TPropertyLimit min);
    VProperty& SetRange(TPropertyLimit min, TPropertyLimit max, TPropertyLimit step);
};

/// The application's named parameters, held as text (PropertyText.h) and converted at each access.
/// It holds no lock: writing must not overlap with any other call.
class VPropertyManager {
public:
    using TTextMap = std::map<std::string, std::string>;
    using TValueList = std::vector<std::pair<std::string, TPropertyValue>>;

    VPropertyManager();
    virtual ~VPropertyManager();

    /// Fires after values were written, even if they are the same as before.
    virtual Zelm::IMultiCallbackPostal<void()>& GetChangedNotifier();

    void RegisterGroup(const std::string& name, const std::string& label);

    /// The record lives as long as the manager. Registering a name again sets its value, default
    /// and type, and keeps the rest.
    VProperty& RegisterInt(const std::string& name, int value);
    VProperty& RegisterDouble(const std::string& name, double value);
    VProperty& RegisterBool(const std::string& name, bool value);
    VProperty& RegisterString(const std::string& name, const std::string& value);

    /// Stores the value's text, whatever the registered type. An unknown name is logged and fails.
    bool SetValue(const std::string& name, const TPropertyValue& value);

    /// For the integers that `TPropertyValue` cannot hold.
    template <std::integral T>
    requires(!std::convertible_to<T, TPropertyValue>) bool SetValue(const std::string& name,
                                                                    T value) {
        return SetValue(name, std::to_string(value));
    }

    /// Reads the text as a T (any type of `ReadPropertyText`), whatever the registered type. A
    /// failure is logged and leaves `value` as it was.
    template <class T>
    bool GetValue(const std::string& name, T& value) const;

    /// As above, but a failure sets `value` to `fallback`.
    bool GetValue(const std::string& name, bool& value, bool fallback) const;
    bool GetValue(const std::string& name, int& value, int fallback) const;

    /// These two fail without a message.
    bool GetProperty(const std::string& name, VProperty& property) const;
    bool GetGroupLabel(const std::string& name, std::string& label) const;

    void GetProperties(TTextMap& texts) const;
    void GetPropertiesInCategory(std::int32_t category, TTextMap& texts) const;

    /// In the order of registration. A text that is not of its type is logged and left out.
    void GetProperties(TValueList& values) const;

    /// Stores each text that fits its property's type, as it is, and warns of the others.
    void SetProperties(const TTextMap& texts);

    /// Notifies only if a value changes.
    void ResetToDefaults();

    static bool IsValidValueForType(EPropertyType type, const std::string& text);

private:
    using TStore = std::map<std::string, VProperty>;

    VProperty& FindOrAddProperty(const std::string& name);
    VProperty& Register(const std::string& name, const TPropertyValue& value);

    /// Logs a name that is not registered.
    bool CheckRegistered(const std::string& name) const;

    template <class T>
    bool GetValueOr(const std::string& name, T& value, T fallback) const;

    TStore m_Properties;
    std::vector<const TStore::value_type*> m_RegistrationOrder;
    TTextMap m_GroupLabels;
    NotificationSystem::VMultiCallbackPostal<void()> m_ChangedNotifier;
};

}  // namespace Fenra
