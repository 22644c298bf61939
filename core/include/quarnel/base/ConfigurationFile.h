#pragma once

#include <list>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"

namespace quarnel {

class Buffer;
namespace xml {
class Runtime;
}

/// Reads an XML document into a tree of elements.
///
/// Documents may come from strangers: no external DTD or entity is ever loaded, and a document
/// fails that nests deeper than 256 elements or that swells through its entities.
///
/// The lookups take a path of names, of indexes, or of both side by side. Its first step matches
/// the starting element itself: `{"settings", "camera"}` is the child "camera" of the root
/// "settings". They fail when the path is empty or leads nowhere.
class QUARNEL_API ConfigurationFile {
public:
    using Element = ConfigurationFileElement;
    using Attributes = Element::Attributes;
    using Names = std::list<std::string>;
    using Indexes = std::list<unsigned int>;

    ConfigurationFile();

    /// Each form replaces the last document; after a failure there is none.
    bool read(const std::string& filename);
    /// Consumes `length` bytes of `buffer`, whatever the outcome.
    bool read(Buffer& buffer, unsigned int length);
    bool read(const unsigned char* data, unsigned int length);

    bool isInitialized() const { return _initialized; }
    void reset();
    Element getRootElement() const { return _root; }

    /// The value at a path; false when that element has none.
    bool getValue(std::string& value, const Names& names) const;
    bool getValue(std::string& value, const Indexes& indexes) const;
    bool getValue(std::string& value, const Names& names, const Indexes& indexes) const;
    static bool getValue(std::string& value, const Element& element, const Names& names);
    static bool getValue(std::string& value, const Element& element, const Indexes& indexes);
    static bool getValue(std::string& value, const Element& element, const Names& names,
                         const Indexes& indexes);

    /// Appends the names of the children at a path. The forms with both lists also fail when there
    /// are no children.
    bool getElements(Names& elementNames, const Names& names) const;
    bool getElements(Names& elementNames, const Indexes& indexes) const;
    bool getElements(Names& elementNames, const Names& names, const Indexes& indexes) const;
    static bool getElements(Names& elementNames, const Element& element, const Names& names);
    static bool getElements(Names& elementNames, const Element& element, const Indexes& indexes);
    static bool getElements(Names& elementNames, const Element& element, const Names& names,
                            const Indexes& indexes);

    /// Replaces `attributes` by those at a path.
    bool getAttributes(Attributes& attributes, const Names& names) const;
    bool getAttributes(Attributes& attributes, const Indexes& indexes) const;
    bool getAttributes(Attributes& attributes, const Names& names, const Indexes& indexes) const;
    static bool getAttributes(Attributes& attributes, const Element& element, const Names& names);
    static bool getAttributes(Attributes& attributes, const Element& element,
                              const Indexes& indexes);
    static bool getAttributes(Attributes& attributes, const Element& element, const Names& names,
                              const Indexes& indexes);

private:
    std::shared_ptr<xml::Runtime> _runtime;  ///< Spares each read the start of the XML library.
    Element _root;
    bool _initialized = false;
};

}  // namespace quarnel
