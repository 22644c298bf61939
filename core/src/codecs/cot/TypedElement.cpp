#include "quarnel/codecs/cot/TypedElement.h"

#include "core/src/codecs/cot/BufferText.h"
#include "core/src/codecs/cot/Xml.h"

namespace quarnel::codecs::cot {

template <class Base>
bool TypedElement<Base>::read(Buffer& xml) {
    const std::optional<XmlElement> element = XmlElement::parse(takeText(xml));
    if (!element) return false;
    if (element->getName() != _elementName) return _others == OtherElements::Ignored;
    _values.read(*element);
    return readContent(*element);
}

template <class Base>
bool TypedElement<Base>::write(Buffer& xml) {
    if (isEmpty()) return true;
    std::optional<XmlElement> element = XmlElement::create(_elementName);
    return element && writeContent(*element) && _values.write(*element) &&
           appendText(xml, element->toText());
}

template <class Base>
bool TypedElement<Base>::clear() {
    _values.clear();
    clearContent();
    return true;
}

template class TypedElement<Detail>;
template class TypedElement<ShapeModel>;

}  // namespace quarnel::codecs::cot
