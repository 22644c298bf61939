#pragma once

#include <string>
#include <vector>

#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::cot {

/// A named piece of XML, held as UTF-8 text that is not checked.
class QUARNEL_API Fragment {
public:
    Fragment() = default;
    Fragment(const Fragment&) = default;
    Fragment& operator=(const Fragment&) = default;
    virtual ~Fragment();

    virtual std::string getName() const { return _name; }
    virtual bool setName(const std::string& name);

    /// Takes all unread bytes of `xml`.
    virtual bool read(Buffer& xml);
    /// Appends to `xml`; nothing when it fails.
    virtual bool write(Buffer& xml);
    /// Forgets the content and keeps the name.
    virtual bool clear();

private:
    std::string _name;
    std::string _text;
};

/// The texts that fragments had at the moment when they were added.
class QUARNEL_API FragmentList {
public:
    unsigned int size() const { return static_cast<unsigned int>(_entries.size()); }
    bool getName(std::string& name, unsigned int index) const;
    bool getXML(Buffer& xml, unsigned int index) const;

    bool add(Fragment& fragment);
    bool remove(unsigned int index);
    void clear() { _entries.clear(); }

private:
    struct Entry {
        std::string name;
        std::string text;
    };

    std::vector<Entry> _entries;
};

}  // namespace quarnel::codecs::cot
