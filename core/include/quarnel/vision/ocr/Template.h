#pragma once

#include <list>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"
#include "quarnel/vision/ocr/Item.h"

namespace quarnel {
class Buffer;
}

namespace quarnel::vision {
class Mask;
}

namespace quarnel::vision::ocr {

/// Says where one kind of video source burns its text into the frames, and how to read it. It is
/// an XML document, which `docs/ocr.md` describes.
///
/// What is wrong with a document is logged.
class QUARNEL_API Template {
public:
    using Attributes = ConfigurationFileElement::Attributes;

    enum StatusEnum : int {
        SUCCESS = 0,
        FILE_NOT_FOUND = 2,
        PARSE_FAILURE = 3,  ///< Not XML, or without an element that is a template.
        MISSING_ATTRIBUTE = 4,
        INVALID_VALUE = 5,       ///< Also for a character that names an unknown recognizer.
        RECOGNIZER_FAILURE = 6,  ///< The model of a recognizer cannot be read.
        ALLOCATION_FAILURE = 7,
    };

    Template();
    Template(const Template&) = delete;
    Template& operator=(const Template&) = delete;
    ~Template();

    /// Each replaces what was read before; after a failure there is nothing. Model files are looked
    /// for in `directory`, which for a template file is its own.
    StatusEnum initialize(const std::string& filename);
    StatusEnum initialize(const ConfigurationFileElement& root, const std::string& directory);
    StatusEnum initialize(Buffer& buffer, unsigned int length, const std::string& directory);
    StatusEnum initialize(const unsigned char* data, unsigned int length,
                          const std::string& directory);
    bool isInitialized() const { return _initialized; }
    void reset();

    /// Empty unless the template came from a file.
    std::string getFilename() const { return _filename; }
    std::string getName() const;

    // Of the template's own element. The lookups give the first of that name. They are false, with
    // nothing changed, without one.

    Attributes getAttributes() const { return _root.getAttributes(); }
    bool getAttribute(std::string& value, const std::string& name) const;
    std::list<ConfigurationFileElement> getElements() const { return _root.getElements(); }
    bool getElement(ConfigurationFileElement& element, const std::string& name) const;

    const std::list<Item*>& getItems() const { return _items; }

    /// Gives the pixels of all character cells `value` and the others its opposite. The mask keeps
    /// its size.
    bool getMask(Mask& mask, bool value) const;

private:
    bool _initialized = false;
    std::string _filename;
    ConfigurationFileElement _root;
    std::list<std::unique_ptr<Item>> _ownedItems;
    std::list<Item*> _items;
};

}  // namespace quarnel::vision::ocr
