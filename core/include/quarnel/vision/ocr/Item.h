#pragma once

#include <list>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/vision/ocr/Subitem.h"

namespace quarnel::misb {
class OCRThreadTask;
}

namespace quarnel::vision::ocr {

struct ItemLayout;

/// One value on the screen, such as a latitude. Items of one template may be read on different
/// threads, each on one at a time; converters also read one item at once.
class QUARNEL_API Item {
public:
    using Attributes = ConfigurationFileElement::Attributes;

    ~Item();

    std::string getName() const;
    /// The `boost::format` pattern that joins the texts of the subitems; empty to string them
    /// together.
    std::string getFormat() const;
    /// The frame position from which the offsets of the item count.
    Point<unsigned int> getOrigin() const;
    /// Whether the text is brighter than what lies behind it.
    bool isTextBright() const;
    const std::list<Subitem*>& getSubitems() const;

    // The lookups give the first of that name. They are false, with nothing changed, without one.

    Attributes getAttributes() const;
    bool getAttribute(std::string& value, const std::string& name) const;
    /// The child elements, scripts among them.
    std::list<ConfigurationFileElement> getElements() const;
    bool getElement(ConfigurationFileElement& element, const std::string& name) const;

    /// Reads the value off a frame. A character that cannot be read gives "?" or, with
    /// `replaceFailedCharacters`, what it gave last. False, with an empty text, when the format
    /// does not fit the subitems.
    bool recognize(std::string& text, const Image& frame, bool replaceFailedCharacters);

private:
    friend class TemplateReader;
    friend class misb::OCRThreadTask;

    Item(const ConfigurationFileElement& element, std::unique_ptr<const ItemLayout> layout);

    bool recognize(std::string& text, const Image& frame, bool replaceFailedCharacters,
                   Character::LastTexts& lastTexts) const;
    const Subitem* findShown(const Image& frame) const;

    ConfigurationFileElement _element;
    std::unique_ptr<const ItemLayout> _layout;
    std::list<std::unique_ptr<Subitem>> _ownedSubitems;
    std::list<Subitem*> _subitems;
    Character::LastTexts _lastTexts;
};

}  // namespace quarnel::vision::ocr
