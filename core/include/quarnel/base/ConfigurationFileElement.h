#pragma once

#include <list>
#include <optional>
#include <string>
#include <utility>

#include "quarnel/Export.h"

namespace quarnel {

/// An element of an XML document, with all that lies below it. Text is UTF-8. Copies are deep.
class QUARNEL_API ConfigurationFileElement {
public:
    /// Pairs of a name and a value.
    using Attributes = std::list<std::pair<std::string, std::string>>;

    void reset();

    std::string getName() const { return _name; }
    void setName(const std::string& name) { _name = name; }

    /// The place, from 0, among the parent's children that are neither text nor comments.
    unsigned int getIndex() const { return _index; }
    void setIndex(unsigned int index) { _index = index; }

    /// The trimmed text before the first child; false when there is none.
    bool getValue(std::string& value) const;
    /// False when the element has children.
    bool setValue(const std::string& value);

    std::list<ConfigurationFileElement> getElements() const { return _elements; }
    /// The same without a copy, for walking a whole tree.
    const std::list<ConfigurationFileElement>& getChildren() const { return _elements; }
    /// False when the element has a value.
    bool addElement(const ConfigurationFileElement& child);

    Attributes getAttributes() const { return _attributes; }
    /// Appends the pair, even when the name is there already.
    void addAttribute(const std::string& name, const std::string& value);
    /// The value of the first attribute of that name; empty when there is none.
    std::string getAttributeValue(const std::string& name) const;
    bool getAttributeValue(std::string& value, const std::string& name) const;

private:
    friend class ConfigurationTree;

    std::string _name;
    unsigned int _index = 0;
    std::optional<std::string> _value;
    std::list<ConfigurationFileElement> _elements;
    Attributes _attributes;
};

}  // namespace quarnel
