/*
 * Keeps a registry of named, typed properties whose current and default values are both held as
 * text. Registration fixes a property's type and default and must come first, since setting or
 * reading an unregistered name fails with a log entry. Writers turn values into text, and readers
 * parse the text again on each call. Listeners on the changed notifier are called after values
 * have been stored, once per call however many properties it touched.
 */
#include "capture/project/PropertyManager.h"

#include <boost/core/demangle.hpp>

#include "capture/project/PropertyText.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

// Needs an overload for each alternative of TPropertyValue. Having both int and bool matters:
// without the bool overload, true would convert to a number and take another path.
struct VToText {
    std::string operator()(const std::string& text) const { return text; }
    std::string operator()(double number) const { return DoubleToPropertyText(number); }
    std::string operator()(int number) const { return std::to_string(number); }
    std::string operator()(bool flag) const { return flag ? "1" : "0"; }
};

// Gives nothing when the text does not parse as the type, or when the type is none of the four. A
// string accepts any text.
std::optional<TPropertyValue> ReadAs(EPropertyType type, const std::string& text) {
    switch (type) {
        case EPropertyTypeString: return text;
        case EPropertyTypeDouble: return ReadPropertyText<double>(text);
        case EPropertyTypeInt: return ReadPropertyText<int>(text);
        case EPropertyTypeBool: return ReadPropertyText<bool>(text);
    }
    return std::nullopt;
}

// Relies on String and Bool being the lowest and highest of the valid enumerators.
bool IsKnown(EPropertyType type) {
    return type >= EPropertyTypeString && type <= EPropertyTypeBool;
}

template <class T>
std::string TypeName() {
    return boost::core::demangle(typeid(T).name());
}

// On a miss, value keeps what the caller had in it.
template <class Value>
bool CopyEntry(const std::map<std::string, Value>& map, const std::string& name, Value& value) {
    const auto found = map.find(name);
    if (found == map.end()) return false;
    value = found->second;
    return true;
}

}  // namespace

// Like the other setters, returns the property itself, so that calls can be chained onto a
// Register call.
VProperty& VProperty::SetLabel(std::string label) {
    Label = std::move(label);
    return *this;
}

VProperty& VProperty::SetCategory(std::int32_t category) {
    Category = category;
    return *this;
}

VProperty& VProperty::SetFlag(bool flag) {
    Flag = flag;
    return *this;
}

VProperty& VProperty::SetMin(TPropertyLimit min) {
    Min = min;
    return *this;
}

// The limits are only recorded here; storing a value does not consult them.
VProperty& VProperty::SetRange(TPropertyLimit min, TPropertyLimit max, TPropertyLimit step) {
    Min = min;
    Max = max;
    Step = step;
    return *this;
}

VPropertyManager::VPropertyManager() = default;

VPropertyManager::~VPropertyManager() = default;

Zelm::IMultiCallbackPostal<void()>& VPropertyManager::GetChangedNotifier() {
    return m_ChangedNotifier;
}

// A second call with the same name replaces the label.
void VPropertyManager::RegisterGroup(const std::string& name, const std::string& label) {
    m_GroupLabels[name] = label;
}

VProperty& VPropertyManager::RegisterInt(const std::string& name, int value) {
    return Register(name, value);
}

VProperty& VPropertyManager::RegisterDouble(const std::string& name, double value) {
    return Register(name, value);
}

VProperty& VPropertyManager::RegisterBool(const std::string& name, bool value) {
    return Register(name, value);
}

VProperty& VPropertyManager::RegisterString(const std::string& name, const std::string& value) {
    return Register(name, value);
}

// Listeners are called on every successful call, even when the new text equals the old. The check
// comes first because `at` throws for a missing name.
bool VPropertyManager::SetValue(const std::string& name, const TPropertyValue& value) {
    if (!CheckRegistered(name)) return false;
    m_Properties.at(name).Value = std::visit(VToText(), value);
    m_ChangedNotifier();
    return true;
}

template <class T>
bool VPropertyManager::GetValue(const std::string& name, T& value) const {
    if (!CheckRegistered(name)) return false;
    const std::string& text = m_Properties.at(name).Value;
    // Parses as the type the caller asks for, not the registered one, so success depends on the
    // text alone. On failure the caller's value stays as it was.
    const std::optional<T> read = ReadPropertyText<T>(text);
    if (!read) {
        VANTRACE_ERROR("Fenra", "Property [%s] not of type %s. Value is [%s]", name, TypeName<T>(),
                       text);
        return false;
    }
    value = *read;
    return true;
}

// The template's body is visible only in this source, so a caller that needs another type needs a
// line here to link.
template bool VPropertyManager::GetValue(const std::string&, bool&) const;
template bool VPropertyManager::GetValue(const std::string&, int&) const;
template bool VPropertyManager::GetValue(const std::string&, unsigned&) const;
template bool VPropertyManager::GetValue(const std::string&, std::uint64_t&) const;
template bool VPropertyManager::GetValue(const std::string&, float&) const;
template bool VPropertyManager::GetValue(const std::string&, double&) const;
template bool VPropertyManager::GetValue(const std::string&, std::string&) const;

template <class T>
bool VPropertyManager::GetValueOr(const std::string& name, T& value, T fallback) const {
    // Assigned before any check, so both failure paths leave the fallback in place while still
    // returning false.
    value = fallback;
    if (!CheckRegistered(name)) return false;
    const std::optional<T> read = ReadPropertyText<T>(m_Properties.at(name).Value);
    if (!read) {
        VANTRACE_ERROR("Fenra", "Property [%s] not of type %s", name, TypeName<T>());
        return false;
    }
    value = *read;
    return true;
}

bool VPropertyManager::GetValue(const std::string& name, bool& value, bool fallback) const {
    return GetValueOr(name, value, fallback);
}

bool VPropertyManager::GetValue(const std::string& name, int& value, int fallback) const {
    return GetValueOr(name, value, fallback);
}

bool VPropertyManager::GetProperty(const std::string& name, VProperty& property) const {
    return CopyEntry(m_Properties, name, property);
}

bool VPropertyManager::GetGroupLabel(const std::string& name, std::string& label) const {
    return CopyEntry(m_GroupLabels, name, label);
}

void VPropertyManager::GetProperties(TTextMap& texts) const {
    texts.clear();
    for (const auto& [name, property] : m_Properties) texts[name] = property.Value;
}

void VPropertyManager::GetPropertiesInCategory(std::int32_t category, TTextMap& texts) const {
    texts.clear();
    for (const auto& [name, property] : m_Properties) {
        if (property.Category == category) texts[name] = property.Value;
    }
}

// Lists properties in the order of their first registration, whereas the text maps are filled in
// name order. A value that does not parse as its registered type is logged and left out; an
// unknown type is left out silently.
void VPropertyManager::GetProperties(TValueList& values) const {
    values.clear();
    for (const auto* entry : m_RegistrationOrder) {
        const VProperty& property = entry->second;
        if (const auto value = ReadAs(property.Type, property.Value)) {
            values.emplace_back(entry->first, *value);
        } else if (IsKnown(property.Type)) {
            VANTRACE_ERROR("Internal", "Failed to convert [%s]", property.Value);
        }
    }
}

// Entries are judged one by one: an unknown name or unfit text is logged and skipped, and the rest
// are still stored. With three entries of which one is unfit, two are stored and listeners are
// called once.
void VPropertyManager::SetProperties(const TTextMap& texts) {
    bool hasStored = false;
    for (const auto& [name, text] : texts) {
        const auto found = m_Properties.find(name);
        if (found == m_Properties.end()) {
            VANTRACE_WARN("Fenra", "Property [%s] has not been registered.", name);
        } else if (!IsValidValueForType(found->second.Type, text)) {
            VANTRACE_WARN("Fenra", "Value [%s] is wrong type for property [%s] c.", text, name);
        } else {
            found->second.Value = text;
            hasStored = true;
        }
    }
    if (hasStored) m_ChangedNotifier();
}

void VPropertyManager::ResetToDefaults() {
    bool hasChanged = false;
    for (auto& [name, property] : m_Properties) {
        // Has to compare before the next line overwrites the value. Listeners hear of a reset only
        // if at least one property differed from its default.
        hasChanged |= property.Value != property.Default;
        property.Value = property.Default;
    }
    if (hasChanged) m_ChangedNotifier();
}

bool VPropertyManager::IsValidValueForType(EPropertyType type, const std::string& text) {
    return ReadAs(type, text).has_value();
}

VProperty& VPropertyManager::FindOrAddProperty(const std::string& name) {
    const auto [entry, isNew] = m_Properties.try_emplace(name);
    // Keeps a pointer to the map's own entry. That is sound because a std::map never moves its
    // entries when others are added, but erasing one would leave a dangling pointer here.
    // Registering a name again keeps its first position.
    if (isNew) m_RegistrationOrder.push_back(&*entry);
    return entry->second;
}

// Registering an existing name resets its value, default and type but keeps its label, category,
// flag and limits. Listeners are not called.
VProperty& VPropertyManager::Register(const std::string& name, const TPropertyValue& value) {
    VProperty& property = FindOrAddProperty(name);
    property.Value = property.Default = std::visit(VToText(), value);
    // The alternative's position becomes the type, so the alternatives of TPropertyValue and the
    // enumerators of EPropertyType must stay in the same order.
    property.Type = static_cast<EPropertyType>(value.index());
    return property;
}

bool VPropertyManager::CheckRegistered(const std::string& name) const {
    if (m_Properties.contains(name)) return true;
    VANTRACE_ERROR("Fenra", "No property named [%s]", name);
    return false;
}

}  // namespace Fenra
