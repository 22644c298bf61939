#include "quarnel/vision/ocr/Subitem.h"

#include <algorithm>

#include "core/src/vision/ocr/Elements.h"

namespace quarnel::vision::ocr {
namespace {

bool isDigit(const std::string& text) {
    return text.size() == 1 && text[0] >= '0' && text[0] <= '9';
}

}  // namespace

Subitem::Subitem(const ConfigurationFileElement& element, const std::string& name)
    : _element(element), _name(name) {}

bool Subitem::getAttribute(std::string& value, const std::string& name) const {
    return findAttribute(value, _element, name);
}

std::string Subitem::recognize(const Image& frame, const TextPixels& text,
                               Character::LastTexts& lastTexts, bool replaceFailed) {
    std::string first, last, result;
    for (const auto& character : _characters) {
        last = character->recognize(frame, text, lastTexts, replaceFailed);
        if (character == _characters.front()) first = last;
        result += last;
    }
    // A number without all its digits is wrong, though it may do with fewer decimals.
    const bool mayBeCut = last == "." || (isDigit(last) && result.find('.') == std::string::npos);
    if (mayBeCut && endsLater(frame)) result += '?';
    if (isDigit(first) && startsEarlier(frame)) result.insert(0, 1, '?');
    return result;
}

bool Subitem::startsEarlier(const Image& frame) const {
    if (!_isFreeBefore) return false;
    const Character& first = *_characters.front();
    const std::string before = first.readBeside(frame, -_pitch);
    // Between two numbers, as in a date, a dash is no sign.
    return isDigit(before) || (before == "-" && !isDigit(first.readBeside(frame, -2 * _pitch)));
}

bool Subitem::endsLater(const Image& frame) const {
    return _isFreeAfter && isDigit(_characters.back()->readBeside(frame, _pitch));
}

bool Subitem::continues(const Subitem& part, const Image& frame) const {
    std::size_t shared = 0;
    for (const auto& character : _characters) {
        const auto isSame = [&](const auto& other) { return other->getX() == character->getX(); };
        if (std::ranges::any_of(part._characters, isSame)) {
            ++shared;
        } else if (character->isBlank(frame)) {
            return false;
        }
    }
    return shared == part._characters.size();
}

}  // namespace quarnel::vision::ocr
