#pragma once

#include <memory>
#include <rapidxml/rapidxml.hpp>
#include <string>
#include <string_view>

/// A parsed XML text, safe against outside input. Entities of a DTD are never expanded.
class VXmlDocument {
public:
    using Node = rapidxml::xml_node<char>;

    /// False for text that is not well formed, or that nests deeper than any real document.
    bool Parse(std::string text);

    /// The first top-level element of that name, or null.
    const Node* Find(const char* name) const { return m_Document->first_node(name); }

private:
    std::string m_Text;  ///< The nodes point into it.
    std::unique_ptr<rapidxml::xml_document<char>> m_Document =
        std::make_unique<rapidxml::xml_document<char>>();
};
