#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

/// Says how a property's texts compare.
enum EVeskPropertyType : std::int32_t {
    EVeskPropertyTypeInt,
    EVeskPropertyTypeFloat,
    EVeskPropertyTypeString,
    EVeskPropertyTypeBool,
};

enum EVeskPropertyVisibility : std::int32_t {
    EVeskPropertyVisibilityNormal,
    EVeskPropertyVisibilityAdvanced,
    EVeskPropertyVisibilityHidden,
};

/// Flags that tell an observer what changed.
enum EVeskPropertyChange : std::int32_t {
    EVeskPropertyChangeValue = 0x1,
    EVeskPropertyChangeType = 0x2,
    EVeskPropertyChangeDescription = 0x4,
    EVeskPropertyChangeLowValue = 0x8,
    EVeskPropertyChangeHighValue = 0x10,
    EVeskPropertyChangeAllowedValues = 0x20,
    EVeskPropertyChangeReadonly = 0x40,
    EVeskPropertyChangeVisibility = 0x100,
    EVeskPropertyChangePersistent = 0x200,
    EVeskPropertyChangeRemoved = 0x40000000,  ///< Always alone.
    EVeskPropertyChangeAll = -1,              ///< The property is new to the observer.
};

/// One setting of the recorder. A capture file stores only the value.
struct VVeskProperty {
    std::string m_Value;
    EVeskPropertyType m_Type = EVeskPropertyTypeString;
    bool m_Readonly = false;  ///< For a user interface: no change is refused because of it.
    std::string m_Description;
    std::string m_LowValue;                    ///< Empty for no bound.
    std::string m_HighValue;                   ///< Empty for no bound.
    std::vector<std::string> m_AllowedValues;  ///< Empty to allow any.
    std::vector<std::string> m_Annotations;    ///< Carried along, never compared or printed.
    EVeskPropertyVisibility m_Visibility = EVeskPropertyVisibilityNormal;
    bool m_Persistent = false;
    std::uint32_t m_ChangeCount = 0;  ///< The set's count at this property's last change.

    /// The `EVeskPropertyChange` flags of the members that differ.
    int ChangesFrom(const VVeskProperty& other) const;

    /// Whether the value is allowed and within the bounds; logs why not. Throws
    /// `boost::bad_lexical_cast` when a text that must be compared is not of the property's type.
    bool IsWithinLimits() const;
};

std::ostream& PrintPropertyType(std::ostream& out, EVeskPropertyType type);
std::ostream& PrintPropertyVisibility(std::ostream& out, EVeskPropertyVisibility visibility);
std::ostream& PrintProperty(std::ostream& out, const VVeskProperty& property);
/// Writes texts as tokens, and marks the changed members with a star.
std::ostream& PrintPropertyChange(std::ostream& out, const VVeskProperty& property, int changes);
/// Such as " Value Description".
std::string PropertyChangesToString(int changes);
