#pragma once

#include "quarnel/codecs/jpeg2000/CaptureResolutionBox.h"
#include "quarnel/codecs/jpeg2000/DefaultDisplayResolutionBox.h"

namespace quarnel::codecs::jpeg2000 {

/// "res ", a superbox. `get` is false for a member that it lacks.
class QUARNEL_API ResolutionBox : public Box {
public:
    bool get(CaptureResolutionBox& box) const { return give(box, _fields.capture); }
    bool get(DefaultDisplayResolutionBox& box) const { return give(box, _fields.display); }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        CaptureResolutionBox capture;
        DefaultDisplayResolutionBox display;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
