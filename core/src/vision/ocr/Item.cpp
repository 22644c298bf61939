#include "quarnel/vision/ocr/Item.h"

#include <algorithm>
#include <boost/format.hpp>
#include <memory>
#include <new>

#include "core/src/vision/ocr/Elements.h"
#include "core/src/vision/ocr/ItemLayout.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::vision::ocr {
namespace {

/// Refuses what only an absurd width in a format could need.
template <class Value>
struct BoundedAllocator : std::allocator<Value> {
    template <class Other>
    struct rebind {
        using other = BoundedAllocator<Other>;
    };

    BoundedAllocator() = default;
    template <class Other>
    BoundedAllocator(const BoundedAllocator<Other>&) {}

    Value* allocate(std::size_t count) {
        if (count > 1 << 20) throw std::bad_alloc();
        return std::allocator<Value>::allocate(count);
    }
};

/// Joins the texts; throws when there are more or fewer than the format has places.
std::string join(const std::string& format, const std::list<std::string>& texts) {
    using Format = boost::basic_format<char, std::char_traits<char>, BoundedAllocator<char>>;
    if (format.empty()) return StringUtilities::join(texts, "");
    Format joined({format.begin(), format.end()});
    for (const std::string& text : texts) joined % text;
    // A field whose length suits no subitem leaves the places empty, which is no failure.
    if (joined.size() == 0) return "";
    const auto text = joined.str();
    return {text.begin(), text.end()};
}

}  // namespace

std::pair<float, float> ItemLayout::findText(const Image& frame) const {
    unsigned int extent;
    const std::int64_t start =
        std::int64_t{field->region.x} + findFieldStart(extent, frame, field->region, text);
    return {start + field->startTrim, start + extent + 1 - field->endTrim};
}

Item::Item(const ConfigurationFileElement& element, std::unique_ptr<const ItemLayout> layout)
    : _element(element), _layout(std::move(layout)) {}

Item::~Item() = default;

std::string Item::getName() const {
    return _layout->name;
}

std::string Item::getFormat() const {
    return _layout->format;
}

Point<unsigned int> Item::getOrigin() const {
    return _layout->origin;
}

bool Item::isTextBright() const {
    return _layout->text.isBright;
}

const std::list<Subitem*>& Item::getSubitems() const {
    return _subitems;
}

Item::Attributes Item::getAttributes() const {
    return _element.getAttributes();
}

bool Item::getAttribute(std::string& value, const std::string& name) const {
    return findAttribute(value, _element, name);
}

std::list<ConfigurationFileElement> Item::getElements() const {
    return _element.getElements();
}

bool Item::getElement(ConfigurationFileElement& element, const std::string& name) const {
    return findElement(element, _element, name);
}

bool Item::recognize(std::string& text, const Image& frame, bool replaceFailedCharacters) {
    return recognize(text, frame, replaceFailedCharacters, _lastTexts);
}

bool Item::recognize(std::string& text, const Image& frame, bool replaceFailedCharacters,
                     Character::LastTexts& lastTexts) const {
    text.clear();
    if (_subitems.empty()) return true;
    return checks::guarded([&] {
        const Subitem* const shown = _layout->field ? findShown(frame) : nullptr;
        std::list<std::string> texts;
        for (Subitem* const subitem : _subitems) {
            if (_layout->field && subitem != shown) continue;
            texts.push_back(
                subitem->recognize(frame, _layout->text, lastTexts, replaceFailedCharacters));
        }
        text = join(_layout->format, texts);
        return true;
    });
}

/// The first subitem as long as the text in the field. Thin characters at its ends widen that less,
/// and dim ones not at all, so a longer subitem is taken where its further cells can be read.
const Subitem* Item::findShown(const Image& frame) const {
    const auto [start, end] = _layout->findText(frame);
    const auto find = [&](unsigned int length, auto isRight) -> const Subitem* {
        for (const Subitem* const subitem : _subitems) {
            if (subitem->getLength() == length && isRight(*subitem)) return subitem;
        }
        return nullptr;
    };
    const float width = (end - start - 1) / _layout->pitch;
    auto length = static_cast<unsigned int>(std::clamp(width + 0.5f, 0.0f, 1e9f));
    const Subitem* shown = find(length, [](const Subitem&) { return true; });

    // What the trims leave out may be characters that the model knows.
    const bool hasNeighbours = _layout->field->startTrim != 0 || _layout->field->endTrim != 0;
    const auto isInText = [&](const Character* cell) {
        const float middle = static_cast<float>(cell->getX()) + _layout->pitch / 2;
        return start <= middle && middle <= end;
    };
    const auto isLonger = [&](const Subitem& other) {
        const bool mayBeDim = shown && !hasNeighbours;
        return (mayBeDim || std::ranges::all_of(other.getCharacters(), isInText)) &&
               other.continues(shown, frame);
    };
    while (const Subitem* const longer = find(++length, isLonger)) shown = longer;
    return shown;
}

}  // namespace quarnel::vision::ocr
