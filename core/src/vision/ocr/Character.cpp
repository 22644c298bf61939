/*
 * Reads one character at a fixed place of an image through the recognizer it owns. A '?' in the
 * text marks a failure; recognize counts successes and failures and can put the last good text in
 * place of a failed one.
 */
#include "quarnel/vision/ocr/Character.h"

#include <numeric>

#include "core/src/vision/ocr/Elements.h"
#include "core/src/vision/ocr/TextPixels.h"
#include "quarnel/vision/ocr/ConstantRecognizer.h"
#include "quarnel/vision/ocr/PCARecognizer.h"

namespace quarnel::vision::ocr {

Character::Character(const ConfigurationFileElement& element, const std::string& name,
                     const Point<unsigned int>& position, bool mandatory,
                     std::unique_ptr<Recognizer> recognizer)
    : _element(element),
      _name(name),
      _position(position),
      _mandatory(mandatory),
      _recognizer(std::move(recognizer)) {}

Character::~Character() = default;

unsigned int Character::getWidth() const {
    return _recognizer->getWidth();
}

unsigned int Character::getHeight() const {
    return _recognizer->getHeight();
}

bool Character::getAttribute(std::string& value, const std::string& name) const {
    return findAttribute(value, _element, name);
}

std::string Character::recognize(const Image& frame, const TextPixels& text, LastTexts& lastTexts,
                                 bool replaceFailed) {
    // An optional constant that is not there reads as empty. That has no '?', so it counts as a
    // success and also clears the last text.
    const std::string read = lacksConstant(frame, text) ? "" : _recognizer->recognize(*this, frame);
    // The entry belongs to this very object's address. Until a first success it holds "?", so even
    // a replaced failure can return that.
    std::string& lastText = lastTexts.try_emplace(this, "?").first->second;
    const bool succeeded = read.find('?') == std::string::npos;
    _succeeded = succeeded;
    ++(succeeded ? _successCount : _failureCount);
    if (succeeded) lastText = read;
    return replaceFailed ? lastText : read;
}

bool Character::isShown(const Image& frame) const {
    const auto* const model = dynamic_cast<const PCARecognizer*>(_recognizer.get());
    // Other recognizers give no evidence, so the answer for them is false.
    const std::string text = model ? model->read(_position, frame, true) : "";
    return !text.empty() && text.find('?') == std::string::npos;
}

bool Character::lacksConstant(const Image& frame, const TextPixels& text) const {
    if (_mandatory || !dynamic_cast<const ConstantRecognizer*>(_recognizer.get())) return false;
    const auto sums = colsumThreshold(frame, {getX(), getY(), getWidth(), getHeight()}, text);
    const unsigned int pixels = std::accumulate(sums.begin(), sums.end(), 0u);
    // Signed, so that a height below 2 does not wrap around. At a height of 10, fewer than 8
    // pixels count as missing.
    return std::int64_t{pixels} < std::int64_t{getHeight()} - 2;  // spares a few specks
}

}  // namespace quarnel::vision::ocr
