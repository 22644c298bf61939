#pragma once

#include "quarnel/codecs/jpeg2000/URLBox.h"
#include "quarnel/codecs/jpeg2000/UUIDListBox.h"

namespace quarnel::codecs::jpeg2000 {

/// "uinf", a superbox: identifiers, and where to learn about them.
class QUARNEL_API UUIDInfoBox : public Box {
public:
    bool get(UUIDListBox& box) const { return give(box, _fields.list); }
    bool get(URLBox& box) const { return give(box, _fields.url); }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        UUIDListBox list;
        URLBox url;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
