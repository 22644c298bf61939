/*
 * Declares the reader that turns a template's element into a list of items the caller owns. It is
 * made for one `read`, which fills the threshold and the recognizers that the later steps depend
 * on.
 */
#pragma once

#include <list>
#include <map>
#include <memory>
#include <string>

#include "quarnel/vision/ocr/Recognizer.h"
#include "quarnel/vision/ocr/Template.h"

namespace quarnel::vision::ocr {

/// Makes the items of a template from its element.
class TemplateReader {
public:
    using Element = ConfigurationFileElement;

    /// Why a template cannot be used.
    struct Refusal {
        // `Template::initialize` catches the refusal, returns this status and logs the message.
        Template::StatusEnum status;
        std::string message;
    };

    static bool isTemplate(const Element& element);

    /// Both are borrowed.
    TemplateReader(const Element& root, const std::string& directory)
        : _root(root), _directory(directory) {}

    /// Throws a `Refusal`.
    std::list<std::unique_ptr<Item>> read();

private:
    unsigned int readBrightnessThreshold() const;

    // Adds to `_recognizers`, so it has to run before any item is read.
    void readRecognizer(const Element& element);
    void readCategoryOutputs(const Element& element, const std::string& name,
                             Recognizer& recognizer) const;

    std::unique_ptr<Item> readItem(const Element& element) const;
    std::unique_ptr<Subitem> readSubitem(const Element& element, const ItemLayout& item) const;
    std::unique_ptr<Character> readCharacter(const Element& element, const Subitem& subitem,
                                             unsigned int xOffset, const ItemLayout& item) const;

    // References, not copies: the element and the directory must live until `read` returns.
    const Element& _root;
    const std::string& _directory;
    unsigned int _brightnessThreshold = 0;
    // Originals by name, which are cloned for characters and go away with the reader.
    std::map<std::string, std::unique_ptr<Recognizer>> _recognizers;
};

}  // namespace quarnel::vision::ocr
