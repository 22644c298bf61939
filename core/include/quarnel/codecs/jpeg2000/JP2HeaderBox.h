/*
 * Keeps one slot for each kind of child box, except that colour specifications go in a list
 * because there can be several. While reading, a child's type code has to be matched to its member
 * at run time, which is the part of `memberFor`. The `get` overloads need no code, since the type
 * of the caller's box picks the member at compile time.
 */
#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/BitsPerComponentBox.h"
#include "quarnel/codecs/jpeg2000/ChannelDefinitionBox.h"
#include "quarnel/codecs/jpeg2000/ColorSpecificationBox.h"
#include "quarnel/codecs/jpeg2000/ComponentMappingBox.h"
#include "quarnel/codecs/jpeg2000/ImageHeaderBox.h"
#include "quarnel/codecs/jpeg2000/PaletteBox.h"
#include "quarnel/codecs/jpeg2000/ResolutionBox.h"

namespace quarnel::codecs::jpeg2000 {

/// "jp2h", a superbox. It needs an image header and a colour specification, and takes no box but
/// those below. `get` is false for a member that it lacks.
class QUARNEL_API JP2HeaderBox : public Box {
public:
    bool get(ImageHeaderBox& box) const { return give(box, _fields.image); }
    bool get(BitsPerComponentBox& box) const { return give(box, _fields.bits); }
    bool get(PaletteBox& box) const { return give(box, _fields.palette); }
    bool get(ComponentMappingBox& box) const { return give(box, _fields.mapping); }
    bool get(ChannelDefinitionBox& box) const { return give(box, _fields.channels); }
    bool get(ResolutionBox& box) const { return give(box, _fields.resolution); }
    unsigned int getNumberOfColorSpecificationBoxes() const { return _fields.colors.size(); }
    // `index` counts from 0 in the order of the list, up to one less than
    // `getNumberOfColorSpecificationBoxes`.
    bool get(ColorSpecificationBox& box, unsigned int index) const {
        return give(box, entry(_fields.colors, index));
    }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    // A pointer to the base class lets members of different types be handled alike. One that
    // points into `colors` is good only until that vector has to reallocate.
    Box* memberFor(unsigned int type);

    struct Fields {
        ImageHeaderBox image;
        BitsPerComponentBox bits;
        PaletteBox palette;
        ComponentMappingBox mapping;
        ChannelDefinitionBox channels;
        ResolutionBox resolution;
        std::vector<ColorSpecificationBox> colors;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
