#pragma once

#include <string>

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "url ".
class QUARNEL_API URLBox : public Box {
public:
    unsigned char getVersion() const { return _fields.version; }
    unsigned int getFlags() const { return _fields.flags; }
    /// With the zero byte that ends it in a well-formed box.
    std::string getURL() const { return _fields.url; }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        unsigned char version = 0;
        unsigned int flags = 0;
        std::string url;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
