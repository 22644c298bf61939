#pragma once

#include "quarnel/vision/ocr/Recognizer.h"

namespace quarnel::vision::ocr {

/// Answers the same text whatever the frame shows, such as a separator that never changes.
class QUARNEL_API ConstantRecognizer : public Recognizer {
public:
    ConstantRecognizer(const std::string& text, unsigned int width, unsigned int height);

    std::string recognize(const Character& character, const Image& frame) override;
    Recognizer* clone() const override;
    virtual std::string getName() const { return "ConstantRecognizer"; }

private:
    std::string _text;
};

}  // namespace quarnel::vision::ocr
