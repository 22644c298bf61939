/*
 * Compares, checks and prints single properties, without any state or lock of its own. Value,
 * limits and allowed values are stored as text, so IsWithinLimits has them read as the property's
 * type through Compare and CompareAs before it judges them. ChangesFrom turns the difference
 * between two properties into change flags; PrintPropertyChange and PropertyChangesToString read
 * such flags for output.
 */
#include "capture/vesk/properties/Property.h"

#include <algorithm>
#include <boost/lexical_cast/bad_lexical_cast.hpp>
#include <ostream>
#include <utility>

#include "capture/project/PropertyText.h"
#include "capture/vesk/properties/Tokens.h"
#include "libs/diagnostics/Log.h"

namespace {

// Each name carries its own leading space, so that PropertyChangesToString can append it without a
// separator.
constexpr std::pair<int, const char*> kChangeNames[] = {
    {EVeskPropertyChangeValue, " Value"},
    {EVeskPropertyChangeType, " Type"},
    {EVeskPropertyChangeDescription, " Description"},
    {EVeskPropertyChangeLowValue, " LowValue"},
    {EVeskPropertyChangeHighValue, " HighValue"},
    {EVeskPropertyChangeAllowedValues, " AllowedValues"},
    {EVeskPropertyChangeReadonly, " Readonly"},
    {EVeskPropertyChangeVisibility, " Visibility"},
};

// Gives -1, 0 or 1 after reading both texts as T. As int, "9" and "10" give 0 - 1 = -1, where
// comparing characters would put "9" last. Text that does not read as T throws, which IsConsistent
// in VVeskProperties::VState turns into a refusal.
template <class T>
int CompareAs(const std::string& a, const std::string& b) {
    const auto first = Fenra::ReadPropertyText<T>(a);
    const auto second = Fenra::ReadPropertyText<T>(b);
    if (!first || !second) throw boost::bad_lexical_cast();
    return (*first > *second) - (*first < *second);
}

int Compare(EVeskPropertyType type, const std::string& a, const std::string& b) {
    switch (type) {
        case EVeskPropertyTypeInt: return CompareAs<int>(a, b);
        case EVeskPropertyTypeFloat: return CompareAs<double>(a, b);
        case EVeskPropertyTypeString: return CompareAs<std::string>(a, b);
        case EVeskPropertyTypeBool: return CompareAs<bool>(a, b);
    }
    // Reached when the type is none of the four enumerators above, so a new one needs its own case
    // here and in NameOf.
    VANTRACE_CHECK(0);
    return 0;
}

const char* NameOf(EVeskPropertyType type) {
    switch (type) {
        case EVeskPropertyTypeInt: return "int";
        case EVeskPropertyTypeFloat: return "float";
        case EVeskPropertyTypeString: return "string";
        case EVeskPropertyTypeBool: return "bool";
    }
    // An unknown type gives empty text, not a null pointer, because callers stream the result or
    // turn it into a std::string.
    VANTRACE_INFO("FenraShared", "unrecognised EVeskPropertyType: %d", static_cast<int>(type));
    return "";
}

const char* NameOf(EVeskPropertyVisibility visibility) {
    switch (visibility) {
        case EVeskPropertyVisibilityNormal: return "normal";
        case EVeskPropertyVisibilityAdvanced: return "advanced";
        case EVeskPropertyVisibilityHidden: return "hidden";
    }
    VANTRACE_INFO("FenraShared", " (int)PropertyVisibility=%d", static_cast<int>(visibility));
    return "";
}

const char* AsDigit(bool flag) {
    return flag ? "1" : "0";
}

}  // namespace

// Zero means that nothing compared here differs, and Notify then stays silent. m_ChangeCount is
// left out, as it numbers the changes and is none itself.
int VVeskProperty::ChangesFrom(const VVeskProperty& other) const {
    int changes = 0;
    if (m_Value != other.m_Value) changes |= EVeskPropertyChangeValue;
    if (m_Type != other.m_Type) changes |= EVeskPropertyChangeType;
    if (m_Readonly != other.m_Readonly) changes |= EVeskPropertyChangeReadonly;
    if (m_Description != other.m_Description) changes |= EVeskPropertyChangeDescription;
    if (m_LowValue != other.m_LowValue) changes |= EVeskPropertyChangeLowValue;
    if (m_HighValue != other.m_HighValue) changes |= EVeskPropertyChangeHighValue;
    if (m_AllowedValues != other.m_AllowedValues) changes |= EVeskPropertyChangeAllowedValues;
    if (m_Visibility != other.m_Visibility) changes |= EVeskPropertyChangeVisibility;
    if (m_Persistent != other.m_Persistent) changes |= EVeskPropertyChangePersistent;
    return changes;
}

// Both limits are inclusive: as int with limits "10" and "20", the values "10" and "20" pass and
// "9" fails. An empty limit or list restricts nothing. With all three empty the value is not even
// read, so text that does not fit the type passes; otherwise such text throws bad_lexical_cast
// from Compare.
bool VVeskProperty::IsWithinLimits() const {
    const auto isValue = [&](const std::string& text) {
        // Equal by type and not by spelling: as float, "1.0" matches an allowed "1".
        return Compare(m_Type, m_Value, text) == 0;
    };
    if (!m_AllowedValues.empty() && std::ranges::none_of(m_AllowedValues, isValue)) {
        VANTRACE_INFO("FenraShared",
                      "Value is not in m_AllowedValues: Property.m_Value=%s "
                      "Property.m_AllowedValues.size()=%d",
                      m_Value, m_AllowedValues.size());
        return false;
    }
    if (!m_LowValue.empty() && Compare(m_Type, m_Value, m_LowValue) < 0) {
        VANTRACE_INFO("FenraShared", "Value is too low Property.m_Value=%s Property.m_LowValue=%s",
                      m_Value, m_LowValue);
        return false;
    }
    if (!m_HighValue.empty() && Compare(m_Type, m_Value, m_HighValue) > 0) {
        VANTRACE_INFO("FenraShared",
                      "Value is too high Property.m_Value=%s Property.m_HighValue=%s", m_Value,
                      m_HighValue);
        return false;
    }
    return true;
}

std::ostream& PrintPropertyType(std::ostream& out, EVeskPropertyType type) {
    return out << NameOf(type);
}

std::ostream& PrintPropertyVisibility(std::ostream& out, EVeskPropertyVisibility visibility) {
    return out << NameOf(visibility);
}

std::ostream& PrintProperty(std::ostream& out, const VVeskProperty& property) {
    const auto member = [&](const char* name, const std::string& text) {
        out << " P." << name << '=' << text;
    };
    out << '{';
    member("m_Value", property.m_Value);
    member("m_Type", NameOf(property.m_Type));
    member("m_Readonly", AsDigit(property.m_Readonly));
    member("m_Description", property.m_Description);
    member("m_LowValue", property.m_LowValue);
    member("m_HighValue", property.m_HighValue);
    // The label repeats for each allowed value, with [i] as literal text; an empty list prints
    // nothing.
    for (const std::string& value : property.m_AllowedValues) member("m_AllowedValues[i]", value);
    member("m_Visibility", NameOf(property.m_Visibility));
    member("m_Persistent", AsDigit(property.m_Persistent));
    member("m_ChangeCount", std::to_string(property.m_ChangeCount));
    return out << '}';
}

std::ostream& PrintPropertyChange(std::ostream& out, const VVeskProperty& property, int changes) {
    const auto member = [&](const char* name, int flag, const std::string& text) {
        // A star marks a member whose flag is set: with EVeskPropertyChangeReadonly alone, a
        // read-only property shows m_Readonly*=1, and m_Value is followed by a plain equals sign.
        out << ' ' << name << ((changes & flag) ? "*=" : "=") << text;
    };
    std::string allowed;
    for (const std::string& value : property.m_AllowedValues) {
        if (!allowed.empty()) allowed += ' ';
        allowed += ToToken(value);
    }
    out << '{';
    member("m_Value", EVeskPropertyChangeValue, ToToken(property.m_Value));
    member("m_Type", EVeskPropertyChangeType, NameOf(property.m_Type));
    member("m_Readonly", EVeskPropertyChangeReadonly, AsDigit(property.m_Readonly));
    member("m_Description", EVeskPropertyChangeDescription, ToToken(property.m_Description));
    member("m_LowValue", EVeskPropertyChangeLowValue, ToToken(property.m_LowValue));
    member("m_HighValue", EVeskPropertyChangeHighValue, ToToken(property.m_HighValue));
    member("AllowedValues", EVeskPropertyChangeAllowedValues, '{' + allowed + '}');
    member("Visibility", EVeskPropertyChangeVisibility, NameOf(property.m_Visibility));
    return out << " Persistent=" << (property.m_Persistent ? "true" : "false")
               << " ChangeCount=" << std::to_string(property.m_ChangeCount) << '}';
}

std::string PropertyChangesToString(int changes) {
    // Compared as a whole value before the flags are taken apart, just as Notify does.
    if (changes == EVeskPropertyChangeRemoved) return " Removed";
    std::string text;
    // The flags for value and type together give " Value Type". The order is that of the table,
    // and 0 gives empty text.
    for (const auto& [flag, name] : kChangeNames) {
        if (changes & flag) text += name;
    }
    if (changes == EVeskPropertyChangeAll) text += " (-1)";
    return text;
}
