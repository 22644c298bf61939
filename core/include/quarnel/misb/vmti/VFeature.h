/*
 * Keeps two texts about a target, a feature and the URI of its schema, each as an optional tagged
 * item. `update` takes them from a received local set, and `encode` writes them into one. The
 * accessors go by tag through the inherited functions, so the class has no state of its own beside
 * that of its base.
 */
#pragma once

#include "quarnel/misb/vmti/VMTISet.h"

namespace quarnel::misb {

/// A description of a target, and the schema that it follows (MISB ST 0903).
class QUARNEL_API VFeature : public VMTISet {
public:
    static constexpr unsigned char LOCAL_SET_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x03,
                                                        0x01, 0x01, 0x0E, 0x01, 0x03, 0x03,
                                                        0x0A, 0x00, 0x00, 0x00};
    /// Tags of its items are below this.
    static constexpr unsigned int MAXIMUM_ITEMS = 3;

    enum LocalDataSetTagEnum : unsigned int {
        SCHEMA_URI = 1,
        FEATURE = 2,
    };

    VFeature();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    bool update(const klv::LocalSet& set) { return updateFrom(set); }
    bool encode(klv::LocalSet& set) const;
    bool copy(VFeature& target) const { return copyTo(target); }
    using MetadataSet::clear;
    void clear(LocalDataSetTagEnum tag) { clearItem(tag); }

    bool getSchemaURI(std::string& value) const { return get(SCHEMA_URI, value); }
    // An empty text removes the item and still gives true, so the result tells success and not
    // presence.
    bool setSchemaURI(const std::string& value) { return setText(SCHEMA_URI, value); }

    bool getFeature(std::string& value) const { return get(FEATURE, value); }
    bool setFeature(const std::string& value) { return setText(FEATURE, value); }

private:
    struct Definition;
};

}  // namespace quarnel::misb
