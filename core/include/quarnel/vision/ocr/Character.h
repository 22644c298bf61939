#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"
#include "quarnel/base/Point.h"

namespace quarnel {
class Image;
}

namespace quarnel::vision::ocr {

class Recognizer;
struct TextPixels;

/// One cell of a fixed size in which a character is burned in.
class QUARNEL_API Character {
public:
    using Attributes = ConfigurationFileElement::Attributes;
    /// What each cell of one video showed when it could last be read.
    using LastTexts = std::map<const Character*, std::string>;

    ~Character();

    std::string getName() const { return _name; }
    /// The cell in the frame, in pixels.
    unsigned int getX() const { return _position.getX(); }
    unsigned int getY() const { return _position.getY(); }
    unsigned int getWidth() const;
    unsigned int getHeight() const;
    /// Whether the cell always holds a character; another may be blank, and then reads as "".
    bool isMandatory() const { return _mandatory; }

    Attributes getAttributes() const { return _element.getAttributes(); }
    /// False, with `value` unchanged, when there is none of that name.
    bool getAttribute(std::string& value, const std::string& name) const;

    bool lastRecognitionSucceeded() const { return _succeeded; }
    /// Since the template was read.
    unsigned long long getSuccessCount() const { return _successCount; }
    unsigned long long getFailureCount() const { return _failureCount; }

private:
    friend class Subitem;
    friend class TemplateReader;

    Character(const ConfigurationFileElement& element, const std::string& name,
              const Point<unsigned int>& position, bool mandatory,
              std::unique_ptr<Recognizer> recognizer);

    std::string recognize(const Image& frame, const TextPixels& text, LastTexts& lastTexts,
                          bool replaceFailed);
    /// Whether its model finds a character in the cell; false for a constant.
    bool isShown(const Image& frame) const;
    /// A constant is read off every cell, so whether it is there is told by the text pixels.
    bool lacksConstant(const Image& frame, const TextPixels& text) const;

    ConfigurationFileElement _element;
    std::string _name;
    Point<unsigned int> _position;
    bool _mandatory;
    std::unique_ptr<Recognizer> _recognizer;

    // Several converters may read with one template.
    std::atomic<bool> _succeeded = false;
    std::atomic<unsigned long long> _successCount = 0;
    std::atomic<unsigned long long> _failureCount = 0;
};

}  // namespace quarnel::vision::ocr
