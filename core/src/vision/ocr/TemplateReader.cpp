/*
 * Builds the items of a template by walking its element: recognizers first, then items, their
 * subitems and their characters. Recognizers are collected by name, and each character gets its
 * own clone of the one it names. An `ItemLayout` is filled per item and handed down, so that
 * characters can be placed by its pitch and origin. A problem that makes the template unusable is
 * thrown as a `Refusal`, which ends the whole read, whereas bad field attributes or a bad
 * threshold are only logged.
 */
#include "core/src/vision/ocr/TemplateReader.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "core/src/vision/ocr/Elements.h"
#include "core/src/vision/ocr/ItemLayout.h"
#include "core/src/vision/ocr/RecognizerFactories.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::vision::ocr {
namespace {

using Element = TemplateReader::Element;
using Elements = std::vector<const Element*>;

void log(const std::string& message) {
    Logger::log("Template", "initialize", message);
}

// Takes direct children only, in their order. The pointers refer to elements of `parent`, which
// must outlive them.
Elements getElements(const Element& parent, const std::string& name) {
    Elements found;
    for (const Element& child : parent.getChildren()) {
        if (child.getName() == name) found.push_back(&child);
    }
    return found;
}

/// The children of the first of two names that has any.
Elements getElements(const Element& parent, const std::string& name,
                     const std::string& alternativeName) {
    const Elements found = getElements(parent, name);
    // The two names are not mixed: one child with the first name is enough for those with the
    // second to be ignored.
    return found.empty() ? getElements(parent, alternativeName) : found;
}

/// An attribute, which can have two names; empty when there is neither.
std::string getText(const Element& element, const std::string& name,
                    const std::string& alternativeName) {
    std::string value;
    Recognizer::getAttribute(element, name, alternativeName, value);
    return value;
}

/// 0 for an attribute that is missing or no such number.
template <class Number>
Number getNumber(const Element& element, const std::string& name,
                 const std::string& alternativeName) {
    Number value = 0;
    parse(value, getText(element, name, alternativeName));
    return value;
}

bool isYes(const std::string& text) {
    const std::string flag = StringUtilities::toLowercase(text);
    // Any other text counts as no, including "on" and an empty one.
    return flag == "true" || flag == "yes" || flag == "1";
}

/// The field of an item whose text varies in length, if it has one.
std::optional<ItemLayout::Field> readField(const Element& element, const ItemLayout& item) {
    // The order is fixed, because the texts are parsed by index further down.
    constexpr std::array<std::array<const char*, 2>, 6> kNames = {
        {{"x", "X"}, {"y", "Y"}, {"w", "W"}, {"h", "H"}, {"sTrim", "S_TRIM"}, {"eTrim", "E_TRIM"}}};
    std::array<std::string, kNames.size()> texts;
    std::size_t found = 0;
    for (std::size_t i = 0; i < kNames.size(); ++i) {
        // Each attribute that is found adds 1, so 0 means that there is no field, 6 that it is
        // complete, and anything between that it is ignored with a message.
        found += Recognizer::getAttribute(element, kNames[i][0], kNames[i][1], texts[i]);
    }
    if (found == 0) return std::nullopt;

    const auto ignore = [&](const std::string& reason) {
        log("Some field attibutes " + reason + " Item '" + item.name +
            "', ignoring field attributes.");
        return std::nullopt;
    };
    // A field also needs a pitch above 0; a missing pitch was read as 0 and ends up here.
    if (found != texts.size() || item.pitch <= 0) return ignore("missing from");
    ItemLayout::Field field;
    Region& region = field.region;
    if (!parse(region.x, texts[0]) || !parse(region.y, texts[1]) ||
        !parse(region.width, texts[2]) || !parse(region.height, texts[3]) ||
        !parse(field.startTrim, texts[4]) || !parse(field.endTrim, texts[5])) {
        return ignore("failed lexical cast in");
    }
    // The attributes count from the item's origin, the region from the frame's: x 5 in an item at
    // 100 becomes 105.
    region.x += item.origin.getX();
    region.y += item.origin.getY();
    return field;
}

/// The place of a character's cell, relative to its item.
Point<unsigned int> readOffset(const Element& element, unsigned int xOffset, float pitch,
                               const std::string& character) {
    using Refusal = TemplateReader::Refusal;
    std::string position;
    // `position` counts only with a pitch above 0. Without either of them the character needs both
    // `x` and `y`.
    if (pitch > 0 && Recognizer::getAttribute(element, "position", "POSITION", position)) {
        unsigned int index;
        if (!parse(index, position)) {
            throw Refusal{Template::INVALID_VALUE,
                          "Attribute 'position' fails lexical cast for " + character};
        }
        // Adding 0.5 makes the cast below round to the nearest pixel: position 3 at pitch 12.4 is
        // 37.2, then 37.7, and so 37. With an `xOffset` of 8 the cell starts at 45.
        const float distance = static_cast<float>(index) * pitch + 0.5f;
        // The cap keeps the distance within the range of `unsigned int`, since casting a larger
        // float is undefined.
        return {xOffset + static_cast<unsigned int>(std::min(distance, 4e9f)), 0};
    }
    std::string x, y;
    if (!Recognizer::getAttribute(element, "x", "X", x) ||
        !Recognizer::getAttribute(element, "y", "Y", y)) {
        throw Refusal{Template::MISSING_ATTRIBUTE,
                      "Neither Item 'pitch' nor Character 'x' and 'y' specified for " + character};
    }
    unsigned int column, row;
    if (!parse(column, x) || !parse(row, y)) {
        throw Refusal{Template::INVALID_VALUE,
                      "Attribute 'x' or 'y' fails lexical cast for " + character};
    }
    // Explicit coordinates are taken as they are, relative to the item; `xOffset` applies to
    // positions only.
    return {column, row};
}

}  // namespace

bool TemplateReader::isTemplate(const Element& element) {
    const std::string name = element.getName();
    return name == "OCRTemplate" || name == "OCR" || name == "MetaDataTemplate";
}

std::list<std::unique_ptr<Item>> TemplateReader::read() {
    // The order of the steps matters: `readItem` puts the threshold into each layout, and
    // `readCharacter` looks up recognizers by name, so both must be there before the first item.
    _brightnessThreshold = readBrightnessThreshold();
    for (const Element* element : getElements(_root, "Recognizer", "Recogniser")) {
        readRecognizer(*element);
    }
    std::list<std::unique_ptr<Item>> items;
    for (const Element* element : getElements(_root, "Item", "MetaDataItem")) {
        items.push_back(readItem(*element));
    }
    return items;
}

unsigned int TemplateReader::readBrightnessThreshold() const {
    unsigned int threshold = 180;
    std::string text;
    // A missing attribute leaves the default of 180. A bad value is logged and does not refuse the
    // template.
    if (Recognizer::getAttribute(_root, "brightnessThreshold", "BrightnessThreshold", text) &&
        !parse(threshold, text)) {
        log("Attribute brightnessThreshold value '" + text + "' is invalid.");
    }
    return threshold;
}

void TemplateReader::readRecognizer(const Element& element) {
    std::string name;
    if (!Recognizer::getAttribute(element, "name", "Name", name)) {
        throw Refusal{Template::MISSING_ATTRIBUTE, "Recognizer element requires 'name' attribute."};
    }
    std::string type;
    if (!Recognizer::getAttribute(element, "type", "Type", type)) {
        throw Refusal{Template::MISSING_ATTRIBUTE, "Recognizer element requires 'type' attribute."};
    }

    const ConstantRecognizerFactory constants;
    const PCARecognizerFactory models;
    const RecognizerFactory* const factories[] = {&constants, &models};
    // Compares the type with each factory's `getName`, so it must be exactly "constant" or "pca",
    // in lower case.
    const auto factory = std::ranges::find(factories, type, &RecognizerFactory::getName);
    if (factory == std::end(factories)) {
        throw Refusal{Template::INVALID_VALUE, "Recognizer type '" + type + "' is invalid."};
    }
    auto recognizer = (*factory)->allocate(element, _directory);
    if (!recognizer) {
        throw Refusal{Template::RECOGNIZER_FAILURE, "Failed to create '" + name + "' recognizer."};
    }
    recognizer->setDataInverted(isYes(element.getAttributeValue("dataInverted")));
    readCategoryOutputs(element, name, *recognizer);
    // A later recognizer with the same name replaces the earlier one. As items are read
    // afterwards, all characters that use the name get the last one.
    _recognizers[name] = std::move(recognizer);
}

void TemplateReader::readCategoryOutputs(const Element& element, const std::string& name,
                                         Recognizer& recognizer) const {
    const Elements maps = getElements(element, "Map");
    if (maps.empty()) {
        // Without maps the ten categories stand for digits. In a MetaDataTemplate they start at 1,
        // so category 0 gives "1" and category 9 gives (9 + 1) % 10 = "0"; otherwise each category
        // gives its own number.
        const int firstDigit = _root.getName() == "MetaDataTemplate" ? 1 : 0;
        for (int i = 0; i < 10; ++i) {
            recognizer.setCategoryOutput(i, std::to_string((i + firstDigit) % 10));
        }
    }
    // A single Map is enough to drop the default digits, so every category that is to give a text
    // then needs its own.
    for (const Element* map : maps) {
        std::string text;
        if (!Recognizer::getAttribute(*map, "class", "Class", text)) {
            throw Refusal{Template::MISSING_ATTRIBUTE,
                          "Missing 'class' attribute in Recognizer '" + name + "' Map subitem."};
        }
        unsigned int category;
        if (!parse(category, text)) {
            throw Refusal{Template::INVALID_VALUE,
                          "Bad integer class in Recognizer '" + name + "' : " + text};
        }
        std::string output;
        // The result is not checked, so a Map without a value is accepted.
        map->getValue(output);
        // A class above 2147483647 becomes negative in this cast, and `setCategoryOutput` then
        // ignores it.
        recognizer.setCategoryOutput(static_cast<int>(category), output);
    }
}

std::unique_ptr<Item> TemplateReader::readItem(const Element& element) const {
    auto layout = std::make_unique<ItemLayout>();
    const bool isMetaData = element.getName() == "MetaDataItem";
    // A MetaDataItem may give its name as `Key`, but `name` wins if it has both.
    if (!Recognizer::getAttribute(element, "name", "Name", layout->name) &&
        !(isMetaData && Recognizer::getAttribute(element, "Key", layout->name))) {
        throw Refusal{Template::MISSING_ATTRIBUTE,
                      isMetaData ? "MetaDataItem element requires 'Key' attribute."
                                 : "Item element requires 'name' attribute."};
    }
    layout->format = getText(element, "format", "Format");
    layout->origin = {getNumber<unsigned int>(element, "xOrigin", "X_ORIGIN"),
                      getNumber<unsigned int>(element, "yOrigin", "Y_ORIGIN")};
    layout->pitch = getNumber<float>(element, "pitch", "PITCH");
    // The default applies when the attribute is missing; a text that `isYes` does not accept makes
    // the text dark.
    std::string textIsBright = "true";
    findAttribute(textIsBright, element, "textIsBright");
    layout->text = {_brightnessThreshold, isYes(textIsBright)};
    // Needs the name, origin and pitch set above: the name for its messages, the others for the
    // region and the check of the pitch.
    layout->field = readField(element, *layout);

    std::list<std::unique_ptr<Subitem>> subitems;
    for (const Element* child : getElements(element, isMetaData ? "MetaDataSubItem" : "Subitem")) {
        subitems.push_back(readSubitem(*child, *layout));
    }
    // The layout moves into the item here, so the subitems, which are placed by it, have to be
    // read before this.
    std::unique_ptr<Item> item(new Item(element, std::move(layout)));
    // The pointers are taken while `subitems` still holds its elements; after the move below there
    // would be none to borrow.
    item->_subitems = borrow(subitems);
    item->_ownedSubitems = std::move(subitems);
    return item;
}

std::unique_ptr<Subitem> TemplateReader::readSubitem(const Element& element,
                                                     const ItemLayout& item) const {
    std::unique_ptr<Subitem> subitem(new Subitem(element, getText(element, "name", "Name")));
    const auto xOffset = getNumber<unsigned int>(element, "xOffset", "X_OFFSET");
    for (const Element* child : getElements(element, "Character")) {
        subitem->_ownedCharacters.push_back(readCharacter(*child, *subitem, xOffset, item));
    }
    subitem->_characters = borrow(subitem->_ownedCharacters);
    return subitem;
}

std::unique_ptr<Character> TemplateReader::readCharacter(const Element& element,
                                                         const Subitem& subitem,
                                                         unsigned int xOffset,
                                                         const ItemLayout& item) const {
    std::string recognizerName;
    // Either spelling will do, and the British one is tried only if the other is missing.
    if (!Recognizer::getAttribute(element, "recognizer", "Recognizer", recognizerName) &&
        !Recognizer::getAttribute(element, "recogniser", "Recogniser", recognizerName)) {
        throw Refusal{Template::MISSING_ATTRIBUTE,
                      "Character element requires 'recognizer' attribute."};
    }
    const std::string name = getText(element, "name", "Name");
    // Identifies the character in the messages of refusals, including those of `readOffset`.
    const std::string title =
        "Character '" + name + "', Subitem '" + subitem.getName() + "', Item '" + item.name + "'.";
    const auto offset = readOffset(element, xOffset, item.pitch, title);

    const auto recognizer = _recognizers.find(recognizerName);
    if (recognizer == _recognizers.end()) {
        throw Refusal{Template::INVALID_VALUE,
                      "Unknown recognizer '" + recognizerName + "' referenced by " + title};
    }
    // A clone per character lets several characters name the same recognizer, and lets them
    // outlive the reader and its map.
    std::unique_ptr<Recognizer> clone(recognizer->second->clone());
    if (!clone) {
        throw Refusal{Template::ALLOCATION_FAILURE,
                      "Failed to clone recognizer (" + recognizerName + ")."};
    }
    // Only "no", in upper or lower case, makes a character optional; a missing attribute or
    // "false" leaves it mandatory.
    const bool isMandatory =
        StringUtilities::toLowercase(getText(element, "mandatory", "Mandatory")) != "no";
    // The origin turns the offset into a place in the frame: (100, 40) and (45, 0) give (145, 40).
    return std::unique_ptr<Character>(
        new Character(element, name, item.origin + offset, isMandatory, std::move(clone)));
}

}  // namespace quarnel::vision::ocr
