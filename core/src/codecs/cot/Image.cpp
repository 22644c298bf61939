#include "quarnel/codecs/cot/Image.h"

#include "core/src/codecs/cot/AttributeRule.h"
#include "core/src/codecs/cot/Getters.h"
#include "quarnel/base/ConversionUtilities.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

// clang-format off
constexpr AttributeRule kImage[] = {
    required("mime",  Text),
    {"mimecsv",       Text},
    {"type",          Text},
    {"source",        Text},
    {"url",           Text},
    {"reason",        Text},
    {"quality",       Text},
    {"georegistered", Truth},
    {"analysis",      Truth},
    {"resolution",    Number},
    {"fov",           Number, bearing},
    {"north",         Number, bearing},
    {"size",          Unsigned},
    {"width",         Unsigned},
    {"height",        Unsigned},
    {"bands",         Integer},
    {"version",       Version},
};

constexpr const char* kJpegType = "image/jpeg";
// clang-format on

}  // namespace

Image::Image() : TypedElement("image", AttributeValues(kImage)) {}

bool Image::getImage(std::string& text) const {
    return getText(_picture, text);
}

bool Image::setImage(const std::string& text) {
    _picture = text;
    return true;
}

bool Image::getImage(quarnel::Image& frame) const {
    std::string type;
    Buffer jpeg;
    return _picture && getMIME(type) && type == kJpegType &&
           ConversionUtilities::convertBase64ToBinary(jpeg, *_picture) &&
           frame.readJPEG(jpeg, jpeg.getLength());
}

bool Image::setImage(const quarnel::Image& frame) {
    Buffer jpeg(16384);
    std::string text;
    return frame.writeJPEG(jpeg, quarnel::Image::QUALITY_BEST) &&
           ConversionUtilities::convertBinaryToBase64(text, jpeg, " ") && setImage(text) &&
           setMIME(kJpegType);
}

bool Image::readContent(const XmlElement& element) {
    return element.readText(_picture);
}

bool Image::writeContent(XmlElement& element) const {
    return !_picture || element.appendText(*_picture);
}

}  // namespace quarnel::codecs::cot
