#pragma once

#include <list>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/vision/ocr/Character.h"

namespace quarnel::vision::ocr {

/// A row of characters: one way in which the value of an item can be laid out.
class QUARNEL_API Subitem {
public:
    using Attributes = ConfigurationFileElement::Attributes;

    std::string getName() const { return _name; }
    /// The number of characters.
    unsigned int getLength() const { return static_cast<unsigned int>(_characters.size()); }
    const std::list<Character*>& getCharacters() const { return _characters; }

    Attributes getAttributes() const { return _element.getAttributes(); }
    /// False, with `value` unchanged, when there is none of that name.
    bool getAttribute(std::string& value, const std::string& name) const;

private:
    friend class Item;
    friend class TemplateReader;

    Subitem(const ConfigurationFileElement& element, const std::string& name);

    std::string recognize(const Image& frame, const TextPixels& text,
                          Character::LastTexts& lastTexts, bool replaceFailed);
    /// Whether it has the cells of `part`, if any, and others, all of which show a character.
    bool continues(const Subitem* part, const Image& frame) const;

    ConfigurationFileElement _element;
    std::string _name;
    std::list<std::unique_ptr<Character>> _ownedCharacters;
    std::list<Character*> _characters;
};

}  // namespace quarnel::vision::ocr
