#include "quarnel/base/ConfigurationFile.h"

#include <algorithm>
#include <climits>

#include "core/src/base/files/File.h"
#include "core/src/base/xml/Xerces.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel {

using Element = ConfigurationFileElement;
using Names = ConfigurationFile::Names;
using Indexes = ConfigurationFile::Indexes;
using xercesc::DOMNode;

/// Builds and walks trees of elements without copying them.
class ConfigurationTree {
public:
    static void build(Element& element, const DOMNode& node) {
        element.setName(xml::toUtf8(node.getNodeName()));
        if (node.getNodeType() == DOMNode::ELEMENT_NODE) {
            copyAttributes(element, *node.getAttributes());
            if (const std::string text = leadingText(node); !text.empty()) element.setValue(text);
        }
        for (const DOMNode* child = node.getFirstChild(); child; child = child->getNextSibling()) {
            if (isText(child)) continue;
            Element& added = element._elements.emplace_back();
            added.setIndex(element._elements.size() - 1);
            build(added, *child);
        }
    }

    /// The element at the end of a path of names, of indexes or of both; null when there is none.
    static const Element* find(const Element& start, const Names& names, const Indexes& indexes) {
        auto name = names.begin();
        auto index = indexes.begin();
        const auto matches = [&](const Element& element) {
            return (names.empty() || element._name == *name) &&
                   (indexes.empty() || element._index == *index);
        };

        const std::size_t steps = std::max(names.size(), indexes.size());
        if (steps == 0 || !matches(start)) return nullptr;
        const Element* target = &start;
        for (std::size_t step = 1; step < steps; ++step) {
            if (!names.empty()) ++name;
            if (!indexes.empty()) ++index;
            const auto child = std::ranges::find_if(target->_elements, matches);
            if (child == target->_elements.end()) return nullptr;
            target = &*child;
        }
        return target;
    }

    static const std::list<Element>& children(const Element& element) { return element._elements; }

private:
    static bool isText(const DOMNode* node) {
        return node && (node->getNodeType() == DOMNode::TEXT_NODE ||
                        node->getNodeType() == DOMNode::CDATA_SECTION_NODE);
    }

    static std::string leadingText(const DOMNode& node) {
        std::string text;
        for (auto* child = node.getFirstChild(); isText(child); child = child->getNextSibling()) {
            text += StringUtilities::trim(xml::toUtf8(child->getNodeValue()));
        }
        return text;
    }

    static void copyAttributes(Element& element, const xercesc::DOMNamedNodeMap& attributes) {
        for (XMLSize_t index = attributes.getLength(); index-- > 0;) {
            const DOMNode& attribute = *attributes.item(index);
            element.addAttribute(xml::toUtf8(attribute.getNodeName()),
                                 xml::toUtf8(attribute.getNodeValue()));
        }
    }
};

namespace {

const Element* find(const Element& start, const Names& names) {
    return ConfigurationTree::find(start, names, {});
}

const Element* find(const Element& start, const Indexes& indexes) {
    return ConfigurationTree::find(start, {}, indexes);
}

const Element* find(const Element& start, const Names& names, const Indexes& indexes) {
    return names.size() == indexes.size() ? ConfigurationTree::find(start, names, indexes)
                                          : nullptr;
}

bool copyValue(std::string& value, const Element* target) {
    return target && target->getValue(value);
}

bool appendChildNames(Names& names, const Element* target) {
    if (!target) return false;
    for (const Element& child : ConfigurationTree::children(*target)) {
        names.push_back(child.getName());
    }
    return true;
}

bool copyAttributes(Element::Attributes& attributes, const Element* target) {
    if (target) attributes = target->getAttributes();
    return target != nullptr;
}

const unsigned char* bytesOf(const std::string& text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

}  // namespace

ConfigurationFile::ConfigurationFile() : _runtime(std::make_shared<xml::Runtime>()) {}

void ConfigurationFile::reset() {
    _initialized = false;
    _root.reset();
}

bool ConfigurationFile::read(const std::string& filename) {
    reset();
    if (files::length(filename) > UINT_MAX) return false;
    const auto text = files::readAll(filename);
    return text && read(bytesOf(*text), text->size());
}

bool ConfigurationFile::read(Buffer& buffer, unsigned int length) {
    reset();
    std::string text;
    buffer.read(text, std::min(length, buffer.getLength()));
    return text.size() == length && read(bytesOf(text), length);
}

bool ConfigurationFile::read(const unsigned char* data, unsigned int length) {
    reset();
    const xml::Runtime runtime;
    if (!data || length == 0 || !runtime.isStarted()) return false;
    try {
        xml::SafeParser parser;
        const auto* document = parser.read({data, length}, "configurationFileXML");
        if (document) ConfigurationTree::build(_root, *document->getDocumentElement());
        _initialized = document != nullptr;
    } catch (...) {  // Out of memory, as Xerces or the standard library says it.
        reset();
    }
    return _initialized;
}

bool ConfigurationFile::getValue(std::string& value, const Names& names) const {
    return getValue(value, _root, names);
}

bool ConfigurationFile::getValue(std::string& value, const Element& element, const Names& names) {
    return copyValue(value, find(element, names));
}

bool ConfigurationFile::getValue(std::string& value, const Indexes& indexes) const {
    return getValue(value, _root, indexes);
}

bool ConfigurationFile::getValue(std::string& value, const Element& element,
                                 const Indexes& indexes) {
    return copyValue(value, find(element, indexes));
}

bool ConfigurationFile::getValue(std::string& value, const Names& names,
                                 const Indexes& indexes) const {
    return getValue(value, _root, names, indexes);
}

bool ConfigurationFile::getValue(std::string& value, const Element& element, const Names& names,
                                 const Indexes& indexes) {
    return copyValue(value, find(element, names, indexes));
}

bool ConfigurationFile::getElements(Names& elementNames, const Names& names) const {
    return getElements(elementNames, _root, names);
}

bool ConfigurationFile::getElements(Names& elementNames, const Element& element,
                                    const Names& names) {
    return appendChildNames(elementNames, find(element, names));
}

bool ConfigurationFile::getElements(Names& elementNames, const Indexes& indexes) const {
    return getElements(elementNames, _root, indexes);
}

bool ConfigurationFile::getElements(Names& elementNames, const Element& element,
                                    const Indexes& indexes) {
    return appendChildNames(elementNames, find(element, indexes));
}

bool ConfigurationFile::getElements(Names& elementNames, const Names& names,
                                    const Indexes& indexes) const {
    return getElements(elementNames, _root, names, indexes);
}

bool ConfigurationFile::getElements(Names& elementNames, const Element& element, const Names& names,
                                    const Indexes& indexes) {
    const Element* const target = find(element, names, indexes);
    return appendChildNames(elementNames, target) && !ConfigurationTree::children(*target).empty();
}

bool ConfigurationFile::getAttributes(Attributes& attributes, const Names& names) const {
    return getAttributes(attributes, _root, names);
}

bool ConfigurationFile::getAttributes(Attributes& attributes, const Element& element,
                                      const Names& names) {
    return copyAttributes(attributes, find(element, names));
}

bool ConfigurationFile::getAttributes(Attributes& attributes, const Indexes& indexes) const {
    return getAttributes(attributes, _root, indexes);
}

bool ConfigurationFile::getAttributes(Attributes& attributes, const Element& element,
                                      const Indexes& indexes) {
    return copyAttributes(attributes, find(element, indexes));
}

bool ConfigurationFile::getAttributes(Attributes& attributes, const Names& names,
                                      const Indexes& indexes) const {
    return getAttributes(attributes, _root, names, indexes);
}

bool ConfigurationFile::getAttributes(Attributes& attributes, const Element& element,
                                      const Names& names, const Indexes& indexes) {
    return copyAttributes(attributes, find(element, names, indexes));
}

}  // namespace quarnel
