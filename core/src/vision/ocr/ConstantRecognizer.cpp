/*
 * Returns a fixed text whatever the image shows, so whether it is there has to be checked
 * elsewhere.
 */
#include "quarnel/vision/ocr/ConstantRecognizer.h"

#include "libs/checks/Guarded.h"

namespace quarnel::vision::ocr {

ConstantRecognizer::ConstantRecognizer(const std::string& text, unsigned int width,
                                       unsigned int height)
    : Recognizer(width, height), _text(text) {}

std::string ConstantRecognizer::recognize(const Character&, const Image&) {
    return _text;
}

Recognizer* ConstantRecognizer::clone() const {
    // The copy comes as a bare pointer that the caller must own.
    return checks::guarded([&] { return new ConstantRecognizer(*this); });
}

}  // namespace quarnel::vision::ocr
