/*
 * Keeps the output text for each recognized category, and reads attributes that may go by two
 * names.
 */
#include "quarnel/vision/ocr/Recognizer.h"

#include "quarnel/base/ConfigurationFileElement.h"

namespace quarnel::vision::ocr {

Recognizer::~Recognizer() = default;

void Recognizer::setCategoryOutput(int category, const std::string& text) {
    // A negative category is ignored, and setting one twice keeps the later text.
    if (category >= 0) _categoryOutputs[category] = text;
}

std::string Recognizer::categoryToString(int category) const {
    // A category below 0 or above the largest mapped one gives "?", while a gap below the largest
    // gives an empty text. With 0 and 2 mapped, 1 gives "" and 3 gives "?".
    if (category < 0 || _categoryOutputs.empty() || category > _categoryOutputs.rbegin()->first) {
        return "?";
    }
    const auto output = _categoryOutputs.find(category);
    return output == _categoryOutputs.end() ? std::string() : output->second;
}

bool Recognizer::getAttribute(const ConfigurationFileElement& element, const std::string& name,
                              std::string& value) {
    return element.getAttributeValue(value, name);
}

bool Recognizer::getAttribute(const ConfigurationFileElement& element, const std::string& name,
                              const std::string& alternativeName, std::string& value) {
    return getAttribute(element, name, value) || getAttribute(element, alternativeName, value);
}

}  // namespace quarnel::vision::ocr
