/*
 * Wraps Xerces DOM nodes in handles for building, parsing, reading and writing small XML
 * documents. Each handle shares ownership of whatever keeps its node alive: the document itself
 * after create(), the parser after parse(). Handles made from another handle share the same owner,
 * so they may outlive it. Strings are converted between UTF-8 and Xerces's own encoding at each
 * call.
 */
#include "core/src/codecs/cot/Xml.h"

#include <algorithm>
#include <stdexcept>
#include <xercesc/framework/MemBufFormatTarget.hpp>

#include "core/src/base/xml/Xerces.h"

namespace quarnel::codecs::cot {
namespace {

using namespace xercesc;
using xml::fromUtf8;
using xml::toUtf8;

/// Starting Xerces costs far more than an event does, so it stays started from the first on.
DOMImplementation* implementation() {
    // Deliberately not deleted, so that handles which live until the program ends do not outlast
    // Xerces.
    static const auto* const runtime = new xml::Runtime;
    return runtime->isStarted() ? DOMImplementation::getImplementation() : nullptr;
}

// Xerces objects are given back through release(), not delete.
template <class T>
auto own(T* object) {
    auto release = [](T* owned) { owned->release(); };
    return std::unique_ptr<T, decltype(release)>(object, release);
}

/// Runs Xerces calls, and turns their exceptions into an empty result.
auto attempt(auto calls) -> decltype(calls()) {
    // The empty result is false, a null pointer or an empty optional, depending on what `calls`
    // returns. Other exceptions pass through.
    try {
        return calls();
    } catch (const DOMException&) {
    } catch (const XMLException&) {
    }
    return {};
}

/// Events have no DTD. The entities of one would be lost from a detail that is kept as text.
class EventParser : public xml::SafeParser {
public:
    // Comments become nodes of their own, so toText() writes them back, and readText() counts them
    // as children.
    EventParser() { setCreateCommentNodes(true); }

private:
    // Xerces calls this where the internal subset begins, before it reads the declarations in it.
    void startIntSubset() override { throw std::invalid_argument("a DTD in an event"); }
};

// Bytes of multi-byte UTF-8 characters are above 127 and would be negative as a signed char, hence
// the unsigned one. NUL is refused too; the c_str() calls below would cut the text there.
bool isXmlText(std::string_view text) {
    return std::ranges::none_of(
        text, [](unsigned char c) { return c < ' ' && c != '\t' && c != '\n' && c != '\r'; });
}

}  // namespace

// The name must be a valid XML name, since Xerces answers others with an exception. Empty if
// Xerces could not be started.
std::optional<XmlElement> XmlElement::create(const char* name) {
    if (!implementation()) return std::nullopt;
    const std::shared_ptr document =
        own(implementation()->createDocument(nullptr, fromUtf8(name).c_str(), nullptr));
    return XmlElement(document, document->getDocumentElement());
}

std::optional<XmlElement> XmlElement::parse(std::string_view text) {
    if (!implementation()) return std::nullopt;
    // The parser owns the document that it builds, so the handle holds on to the parser. It may
    // only be constructed once implementation() has started Xerces.
    const auto parser = std::make_shared<EventParser>();
    const DOMDocument* document =
        parser->read({reinterpret_cast<const unsigned char*>(text.data()), text.size()}, "example");
    if (!document) return std::nullopt;
    return XmlElement(parser, document->getDocumentElement());
}

std::string XmlElement::getName() const {
    return toUtf8(_node->getNodeName());
}

std::map<std::string, std::string> XmlElement::getAttributes() const {
    std::map<std::string, std::string> attributes;
    const DOMNamedNodeMap* nodes = _node->getAttributes();
    // Nodes other than elements have no attribute map at all, which gives an empty result.
    for (XMLSize_t i = 0; nodes && i < nodes->getLength(); ++i) {
        const DOMNode* node = nodes->item(i);
        attributes[toUtf8(node->getNodeName())] = toUtf8(node->getNodeValue());
    }
    return attributes;
}

std::vector<XmlElement> XmlElement::getChildren() const {
    std::vector<XmlElement> children;
    for (DOMNode* child = _node->getFirstChild(); child; child = child->getNextSibling()) {
        children.push_back({_document, child});
    }
    return children;
}

// With no child, or a lone one that is not text, this returns true and leaves `text` as it was.
bool XmlElement::readText(std::optional<std::string>& text) const {
    const DOMNode* child = _node->getFirstChild();
    if (!child) return true;
    if (child->getNextSibling()) return false;
    const DOMNode::NodeType type = child->getNodeType();
    if (type == DOMNode::TEXT_NODE || type == DOMNode::CDATA_SECTION_NODE) {
        text = toUtf8(child->getNodeValue());
    }
    return true;
}

bool XmlElement::setAttribute(const std::string& name, const std::string& value) {
    // The cast below is only valid for elements.
    if (_node->getNodeType() != DOMNode::ELEMENT_NODE) return false;
    return isXmlText(name) && isXmlText(value) && attempt([&] {
               static_cast<DOMElement*>(_node)->setAttribute(fromUtf8(name).c_str(),
                                                             fromUtf8(value).c_str());
               return true;
           });
}

// The text is stored as it is; characters such as '<' are escaped when toText() serializes it.
bool XmlElement::appendText(const std::string& text) {
    return isXmlText(text) &&
           _node->appendChild(_node->getOwnerDocument()->createTextNode(fromUtf8(text).c_str()));
}

XmlElement XmlElement::appendElement(const char* name) {
    DOMElement* child = _node->getOwnerDocument()->createElement(fromUtf8(name).c_str());
    return {_document, _node->appendChild(child)};
}

bool XmlElement::appendParsed(std::string_view text) {
    const std::optional<XmlElement> root = parse(text);
    return root && attempt([&] {
               // A node belongs to its document, and Xerces refuses to append one from another. So
               // a deep copy is made for this document, and the parsed one goes away with `root`.
               return _node->appendChild(_node->getOwnerDocument()->importNode(root->_node, true));
           });
}

std::optional<std::string> XmlElement::toText() const {
    return attempt([&]() -> std::optional<std::string> {
        // Declared before the output and the serializer, so that it is destroyed after them.
        MemBufFormatTarget target;
        const auto output = own(implementation()->createLSOutput());
        output->setEncoding(XMLUni::fgUTF8EncodingString);
        output->setByteStream(&target);
        const auto serializer = own(implementation()->createLSSerializer());
        // Without the declaration, the text can also be placed inside another document.
        serializer->getDomConfig()->setParameter(XMLUni::fgDOMXMLDeclaration, false);
        if (!serializer->write(_node, output.get())) return std::nullopt;
        return std::string(reinterpret_cast<const char*>(target.getRawBuffer()), target.getLen());
    });
}

}  // namespace quarnel::codecs::cot
