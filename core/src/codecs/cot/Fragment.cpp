#include "quarnel/codecs/cot/Fragment.h"

#include "core/src/codecs/cot/BufferText.h"

namespace quarnel::codecs::cot {

Fragment::~Fragment() = default;

bool Fragment::setName(const std::string& name) {
    _name = name;
    return true;
}

bool Fragment::read(Buffer& xml) {
    _text = takeText(xml);
    return true;
}

bool Fragment::write(Buffer& xml) {
    return appendText(xml, _text);
}

bool Fragment::clear() {
    _text.clear();
    return true;
}

bool FragmentList::getName(std::string& name, unsigned int index) const {
    if (index >= size()) return false;
    name = _entries[index].name;
    return true;
}

bool FragmentList::getXML(Buffer& xml, unsigned int index) const {
    return index < size() && appendText(xml, _entries[index].text);
}

bool FragmentList::add(Fragment& fragment) {
    Buffer xml;
    if (!fragment.write(xml)) return false;
    _entries.push_back({fragment.getName(), takeText(xml)});
    return true;
}

bool FragmentList::remove(unsigned int index) {
    if (index >= size()) return false;
    _entries.erase(_entries.begin() + index);
    return true;
}

}  // namespace quarnel::codecs::cot
