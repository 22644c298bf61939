#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"

namespace quarnel::gis {

/// An element that a capabilities document holds beyond the standard, without its text.
class QUARNEL_API XMLElement {
public:
    /// Takes an element of any name; always true.
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    /// With its namespace prefix.
    const std::string& getName() const { return _name; }
    const ConfigurationFileElement::Attributes& getAttributes() const { return _attributes; }
    const std::vector<XMLElement>& getElements() const { return _elements; }

private:
    bool _initialized = false;
    std::string _name;
    ConfigurationFileElement::Attributes _attributes;
    std::vector<XMLElement> _elements;
};

}  // namespace quarnel::gis
