/*
 * Translates numeric box types into their text, a readable name, and whether they contain other
 * boxes. Name and container flag come from one table through find, while the text is taken from
 * the number itself and so works for types outside the table.
 */
#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

namespace {

struct KnownType {
    // Four characters and the terminator; short types are padded with spaces, which are part of
    // the type.
    char type[5];
    const char* name;
    bool holdsBoxes = false;
};

constexpr KnownType kKnownTypes[] = {
    {"asoc", "Association", true},
    {"bfil", "Binary Filter"},
    {"bpcc", "Bits Per Component"},
    {"cdef", "Channel Definition"},
    {"cgrp", "Color Group", true},
    {"chck", "Digital Signature"},
    {"cidx", "Codestream Index", true},
    {"cmap", "Component Mapping"},
    {"colr", "Color Specification"},
    {"comp", "Composition", true},
    {"copt", "Composition Options"},
    {"cptr", "Codestream Finder"},
    {"cref", "Cross Reference"},
    {"creg", "Codestream Registration"},
    {"drep", "Desired Reproductions", true},
    {"dtbl", "Data Reference"},
    {"faix", "Fragment Array Index"},
    {"fidx", "File Index", true},
    {"flst", "Fragment List"},
    {"fptr", "File Finder"},
    {"free", "Free"},
    {"ftbl", "Fragment Table", true},
    {"ftyp", "File Type"},
    {"gtso", "Graphics Technology Standards Output"},
    {"ihdr", "Image Header"},
    {"inst", "Instruction Set"},
    {"iptr", "Index Finder"},
    {"jP  ", "JPEG 2000 Signature"},
    {"jp2c", "Contiguous Codestream"},
    {"jp2h", "JP2 Header", true},
    {"jp2i", "Intellectual Property"},
    {"jpch", "Codestream Header", true},
    {"jplh", "Compositing Layer Header"},
    {"lbl ", "Label Box"},
    {"manf", "Manifest"},
    {"mdat", "Media Data"},
    {"mhix", "Header Index Table"},
    {"mp7b", "MPEG-7 Binary"},
    {"nlst", "Number List"},
    {"opct", "Opacity"},
    {"pclr", "Palette"},
    {"phix", "Packet Header Index Table", true},
    {"phld", "Placeholder"},
    {"ppix", "Precinct Packet Index Table", true},
    {"prxy", "Proxy"},
    {"res ", "Resolution", true},
    {"resc", "Capture Resolution"},
    {"resd", "Default Display Resolution"},
    {"roid", "ROI Description"},
    {"rreq", "Reader Requirements"},
    {"thix", "Tile Header Index Table", true},
    {"tpix", "Tile-part Index Table", true},
    {"uinf", "UUID Info", true},
    {"ulst", "UUID List"},
    {"url ", "URL"},
    {"uuid", "UUID"},
    {"xml ", "XML"},
};

// Searches from the front and returns a copy. For a type that is not listed, the substitute has
// holdsBoxes false, so isSuperBox treats it as plain data.
KnownType find(unsigned int type) {
    for (const KnownType& known : kKnownTypes) {
        if (Box::makeType(known.type) == type) return known;
    }
    return {"", "Uknown"};
}

}  // namespace

std::string Box::getType(unsigned int type) {
    std::string text;
    // Takes the top byte and shifts the next one up: 0x6A502020 gives jP and two spaces. A zero
    // byte ends the text, so 0x61006200 gives just a, and a leading zero byte gives nothing.
    for (; type >> 24 != 0; type <<= 8) text += static_cast<char>(type >> 24);
    return text;
}

std::string Box::getName(unsigned int type) {
    return find(type).name;
}

bool Box::isSuperBox(unsigned int type) {
    return find(type).holdsBoxes;
}

}  // namespace quarnel::codecs::jpeg2000
