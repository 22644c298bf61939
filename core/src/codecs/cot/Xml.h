#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>
#include <xercesc/util/XercesDefs.hpp>

XERCES_CPP_NAMESPACE_BEGIN
class DOMNode;
XERCES_CPP_NAMESPACE_END

namespace quarnel::codecs::cot {

/// A handle on a node of an XML document, which it keeps alive. Text is UTF-8, nothing throws, and
/// what XML cannot hold is refused. Only elements have attributes and children.
class XmlElement {
public:
    /// The root of a new document, or of a parsed one that nothing outside the text can affect.
    static std::optional<XmlElement> create(const char* name);
    static std::optional<XmlElement> parse(std::string_view text);

    /// For other nodes than elements, a name such as "#text" or "#comment".
    std::string getName() const;
    std::map<std::string, std::string> getAttributes() const;
    std::vector<XmlElement> getChildren() const;

    /// Takes the text of a lone text child. False for more than one child.
    bool readText(std::optional<std::string>& text) const;

    bool setAttribute(const std::string& name, const std::string& value);
    bool appendText(const std::string& text);
    XmlElement appendElement(const char* name);
    /// Appends the root element of `text`.
    bool appendParsed(std::string_view text);

    /// This node with all below it, attributes in the order of their names.
    std::optional<std::string> toText() const;

private:
    XmlElement(std::shared_ptr<void> document, xercesc::DOMNode* node)
        : _document(std::move(document)), _node(node) {}

    std::shared_ptr<void> _document;
    xercesc::DOMNode* _node;
};

}  // namespace quarnel::codecs::cot
