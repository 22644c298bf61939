/*
 * Presents the base class's type identifier as the RES field, and composes the subheader from two
 * blocks that the base class writes and reads.
 */
#pragma once

#include <string>

#include "quarnel/nitf/ExtensionSegmentSubheader.h"

namespace quarnel::nitf {

/// The subheader of a reserved extension segment (RES).
class QUARNEL_API ReservedExtensionSegmentSubheader : public ExtensionSegmentSubheader {
public:
    ReservedExtensionSegmentSubheader() : ExtensionSegmentSubheader("RE") {}

    /// RESID: at most 25 characters.
    bool setUniqueRESTypeIdentifier(const std::string& text) { return setTypeIdentifier(text); }
    std::string getUniqueRESTypeIdentifier() const { return getTypeIdentifier(); }

private:
    template <class>
    friend struct Segment;

    void write(FieldWriter& out) const {
        writeIdentification(out);
        writeUserDefined(out);
    }
    // Must keep the order of `write`, or the identification would be taken from the wrong bytes.
    void read(FieldReader& in) {
        readIdentification(in);
        readUserDefined(in);
    }
};

}  // namespace quarnel::nitf
