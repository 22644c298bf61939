/*
 * Joins the texts of a subitem's characters and decides whether the subitem can be the
 * continuation of another one in a frame.
 */
#include "quarnel/vision/ocr/Subitem.h"

#include <algorithm>

#include "core/src/vision/ocr/Elements.h"

namespace quarnel::vision::ocr {

Subitem::Subitem(const ConfigurationFileElement& element, const std::string& name)
    : _element(element), _name(name) {}

bool Subitem::getAttribute(std::string& value, const std::string& name) const {
    return findAttribute(value, _element, name);
}

std::string Subitem::recognize(const Image& frame, const TextPixels& text,
                               Character::LastTexts& lastTexts, bool replaceFailed) {
    std::string result;
    for (Character* const character : _characters) {
        // The characters run in their stored order, which is the order of the text, and share one
        // `lastTexts`.
        result += character->recognize(frame, text, lastTexts, replaceFailed);
    }
    return result;
}

bool Subitem::continues(const Subitem* part, const Image& frame) const {
    std::size_t shared = 0;
    for (const Character* const character : _characters) {
        const auto isSame = [&](const Character* other) {
            return other->getX() == character->getX();
        };
        // Characters match by x alone, and a matched one need not be shown.
        if (part && std::ranges::any_of(part->_characters, isSame)) {
            ++shared;
        } else if (!character->isShown(frame)) {
            return false;
        }
    }
    // All of `part` must be matched: if it has x 10 and 20 and this has 10, 20 and 30, two are
    // shared and only 30 must be shown.
    return !part || shared == part->_characters.size();
}

}  // namespace quarnel::vision::ocr
