#pragma once

#include <exception>
#include <map>
#include <string>

#include "quarnel/Export.h"

namespace quarnel {
class ConfigurationFileElement;
class Image;
}  // namespace quarnel

namespace quarnel::vision::ocr {

class Character;

/// Reads one character cell of a frame. Threads may share one whose settings stay as they are.
class QUARNEL_API Recognizer {
public:
    class QUARNEL_API DataFileInvalid : public std::exception {};
    class QUARNEL_API DataFileNotFound : public std::exception {};

    /// The size of a cell in pixels.
    Recognizer(unsigned int width, unsigned int height) : _width(width), _height(height) {}
    virtual ~Recognizer();

    /// A text that contains "?" when the character cannot be read.
    virtual std::string recognize(const Character& character, const Image& frame) = 0;
    /// Owned by the caller; null when memory is short.
    virtual Recognizer* clone() const = 0;

    unsigned int getWidth() const { return _width; }
    unsigned int getHeight() const { return _height; }

    /// Whether a model is compared with the negative of the frame.
    bool isDataInverted() const { return _dataInverted; }
    void setDataInverted(bool inverted) { _dataInverted = inverted; }

    /// The text that stands for a category; categories count from 0.
    void setCategoryOutput(int category, const std::string& text);
    /// "?" beyond the last category that was set, and "" for one left out before it.
    std::string categoryToString(int category) const;

    /// Each empties `value` when the element lacks the attribute. The second also looks for
    /// `alternativeName`.
    static bool getAttribute(const ConfigurationFileElement& element, const std::string& name,
                             std::string& value);
    static bool getAttribute(const ConfigurationFileElement& element, const std::string& name,
                             const std::string& alternativeName, std::string& value);

protected:
    Recognizer(const Recognizer&) = default;
    Recognizer& operator=(const Recognizer&) = default;

    void setWidth(unsigned int width) { _width = width; }
    void setHeight(unsigned int height) { _height = height; }

private:
    unsigned int _width;
    unsigned int _height;
    bool _dataInverted = false;
    std::map<int, std::string> _categoryOutputs;
};

}  // namespace quarnel::vision::ocr
