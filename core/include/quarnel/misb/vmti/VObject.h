/*
 * Says what kind of thing a target is, by two optional texts: the URI of an ontology and the name
 * of a class. Both are tagged items kept by the base class, and the functions defined here only
 * forward to it with the right tag.
 */
#pragma once

#include "quarnel/misb/vmti/VMTISet.h"

namespace quarnel::misb {

/// The class of a target in an ontology (MISB ST 0903).
class QUARNEL_API VObject : public VMTISet {
public:
    static constexpr unsigned char LOCAL_SET_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x03,
                                                        0x01, 0x01, 0x0E, 0x01, 0x03, 0x03,
                                                        0x09, 0x00, 0x00, 0x00};
    /// Tags of its items are below this.
    static constexpr unsigned int MAXIMUM_ITEMS = 3;

    enum LocalDataSetTagEnum : unsigned int {
        ONTOLOGY_URI = 1,
        // The highest tag, one below `MAXIMUM_ITEMS`; a further tag has to raise that limit too.
        CLASS_NAME = 2,
    };

    VObject();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    bool update(const klv::LocalSet& set) { return updateFrom(set); }
    bool encode(klv::LocalSet& set) const { return encodeInto(set); }
    bool copy(VObject& target) const { return copyTo(target); }
    using MetadataSet::clear;
    void clear(LocalDataSetTagEnum tag) { clearItem(tag); }

    bool getOntologyURI(std::string& value) const { return get(ONTOLOGY_URI, value); }
    bool setOntologyURI(const std::string& value) { return setText(ONTOLOGY_URI, value); }

    bool getClassName(std::string& value) const { return get(CLASS_NAME, value); }
    // An empty name removes the item and gives true, so the result does not tell whether a name is
    // now present.
    bool setClassName(const std::string& value) { return setText(CLASS_NAME, value); }

private:
    struct Definition;
};

}  // namespace quarnel::misb
