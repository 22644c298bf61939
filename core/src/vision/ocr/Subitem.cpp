#include "quarnel/vision/ocr/Subitem.h"

#include <algorithm>

#include "core/src/vision/ocr/Elements.h"

namespace quarnel::vision::ocr {
namespace {

bool isDigit(const std::string& text) {
    return text.size() == 1 && text[0] >= '0' && text[0] <= '9';
}

bool isSeparator(const std::string& text) {
    return text == "." || text == ":";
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
    // A value without all its characters is wrong.
    if (!last.empty() && endsLater(result, first.empty(), frame)) result += '?';
    if (startsEarlier(first, frame)) result.insert(0, 1, '?');
    return result;
}

bool Subitem::startsEarlier(const std::string& first, const Image& frame) const {
    if (_freeBefore == 0 || !(isDigit(first) || isSeparator(first))) return false;
    const std::string before = readBeside(frame, -1);
    if (isDigit(before)) return true;
    // Between two numbers, as in a date, a dash is no sign. After a name, a colon belongs to that.
    if (before == "-") return !isDigit(readBeside(frame, -2));
    const bool leavesFrame = _characters.front()->getX() < 2U * static_cast<unsigned int>(_pitch);
    return isSeparator(before) && _freeBefore > 1 &&
           (leavesFrame || isDigit(readBeside(frame, -2)));
}

/// Some decimals may be left out on purpose. But cells of which the first is blank, while the text
/// goes on after the last, lie beside it.
bool Subitem::endsLater(const std::string& text, bool startsBlank, const Image& frame) const {
    if (_freeAfter == 0) return false;
    const std::string last = text.substr(text.size() - 1);
    const std::string next = readBeside(frame, 1);
    if (!isDigit(last) && !isSeparator(last)) return startsBlank && !next.empty();
    if (isDigit(next)) {
        return startsBlank || isSeparator(last) || text.find('.') == std::string::npos;
    }
    // After a point or a colon, whatever is there may be a digit.
    if (isSeparator(last) && next.empty() && !_characters.back()->isBlank(frame, _pitch)) {
        return true;
    }
    if (isSeparator(next) && _freeAfter > 1 && isDigit(readBeside(frame, 2))) {
        return startsBlank || next == ":";
    }
    return (startsBlank || text.find(':') != std::string::npos) && endsInHemisphere(frame);
}

bool Subitem::endsInHemisphere(const Image& frame) const {
    for (int place = 1; place <= std::min(_freeAfter, 2); ++place) {
        const std::string letter = readBeside(frame, place);
        if (letter == "S" || letter == "W") {
            return _characters.back()->isBlank(frame, (place + 1) * _pitch);
        }
        if (!letter.empty() && letter != ":") return false;
    }
    return false;
}

std::string Subitem::readBeside(const Image& frame, int place) const {
    const Character& nearest = place < 0 ? *_characters.front() : *_characters.back();
    return nearest.readBeside(frame, place * _pitch);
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
