/*
 * Prints the headers of a NITF file as indented lines of name and value. Each list function takes
 * one kind of header or segment and passes its fields to printField(), which cleans the text and
 * drops blank ones. Security fields and tagged extensions occur in several headers and have shared
 * helpers. Segments are fetched by index until there is no further one, so no count is needed
 * beforehand.
 */
#include "Listing.h"

#include <algorithm>
#include <iostream>

#include "quarnel/base/StringUtilities.h"

using namespace quarnel;
using namespace quarnel::nitf;

namespace {

// Trims first, so that a field filled with spaces counts as blank and is left out. Bytes above 127
// become dots whether `char` is signed or not: as negative values they are below the space,
// otherwise above the tilde.
void printField(const std::string& name, const std::string& value) {
    std::string shown = StringUtilities::trimRight(value);
    // A file must not get to steer the terminal.
    std::ranges::replace_if(
        shown, [](char c) { return c < ' ' || c > '~'; }, '.');
    if (!shown.empty()) std::cout << "  " << name << ": " << shown << '\n';
}

// A zero is printed, since its text is not blank.
void printField(const std::string& name, std::uint64_t value) {
    printField(name, std::to_string(value));
}

// Segments are numbered from 0, and each kind starts anew, whereas bands and comments are numbered
// from 1 in their field names.
void printHeading(const char* kind, unsigned int index, std::uint64_t length) {
    std::cout << kind << ' ' << index << " (" << length << " bytes)\n";
}

// Takes the common base, so the file header and the subheaders of all segments can be passed.
void listSecurity(const Header& header) {
    printField("CLAS", header.getSecurityClassification());
    printField("CLSY", header.getSecurityClassificationSystem());
    printField("CODE", header.getCodewords());
    printField("CTLH", header.getControlAndHandling());
    printField("REL", header.getReleasingInstructions());
    printField("CLTX", header.getClassificationText());
}

// The getter is a parameter because one header can hold extensions in two areas, as the file
// header does with UDHD and XHD. It is called with rising indexes until it returns false.
template <class Owner>
void listExtensions(const char* area, const Owner& owner,
                    bool (Owner::*get)(TaggedRecordExtension&, unsigned int) const) {
    for (unsigned int index = 0;; ++index) {
        TaggedRecordExtension extension("");  // One without data would leave an earlier one there.
        if (!(owner.*get)(extension, index)) return;
        // Trimmed here because printField() cuts only the end of the whole text, and these blanks
        // would stand before the bracket. "ABC   " with 10 bytes in IXSHD gives "IXSHD: ABC (10
        // bytes)". The data itself is not printed.
        printField(area, StringUtilities::trimRight(extension.getIdentifier()) + " (" +
                             std::to_string(extension.getDataLength()) + " bytes)");
    }
}

// Serves images, graphics and texts. The two kinds of extension segments call listSecurity()
// alone.
void listSubheader(const char* area, const Subheader& subheader) {
    listSecurity(subheader);
    listExtensions(area, subheader, &Subheader::getExtendedSubheaderData);
}

void listBands(const ImageSubheader& image) {
    // A first count of 0 means that the other one applies: with 0 and 12, NBANDS is shown as 12
    // and twelve bands are listed.
    const unsigned int bands = image.getNumberOfBands() != 0
                                   ? image.getNumberOfBands()
                                   : image.getNumberOfMultiSpectralBands();
    printField("NBANDS", bands);
    for (unsigned int band = 0; band < bands; ++band) {
        // The getters count bands from 0, the field names from 1.
        const std::string number = std::to_string(band + 1);
        printField("IREPBAND" + number, image.getBandRepresentation(band));
        // A band without lookup tables has no entries to count either, so both lines are left out.
        if (image.getBandNumberOfLUTS(band) == 0) continue;
        printField("NLUTS" + number, image.getBandNumberOfLUTS(band));
        printField("NELUT" + number, image.getBandNumberOfLUTEntries(band));
    }
}

void listGraphics(const NITF& file) {
    GraphicSubheader graphic;
    Buffer data;
    // `data` serves every turn and is emptied after each, so that the length in the heading is
    // that of one graphic. A file without graphics ends the loop at index 0 and prints nothing.
    for (unsigned int index = 0; file.get(graphic, data, index); ++index, data.clear()) {
        printHeading("graphic", index, data.getLength());
        printField("SID", graphic.getGraphicID());
        printField("SNAME", graphic.getGraphicName());
        printField("SDLVL", graphic.getDisplayLevel());
        printField("SLOC", graphic.getGraphicLocation());
        listSubheader("SXSHD", graphic);
    }
}

void listTexts(const NITF& file) {
    TextSubheader subheader;
    std::string text;
    // The length in the heading is that of the text, which is not itself printed.
    for (unsigned int index = 0; file.get(subheader, text, index); ++index) {
        printHeading("text", index, text.size());
        printField("TEXTID", subheader.getTextID());
        printField("TXTDT", subheader.getTextDateAndTime());
        printField("TXTITL", subheader.getTextTitle());
        printField("TXTFMT", subheader.getTextFormat());
        listSubheader("TXSHD", subheader);
    }
}

void listDataExtensions(const NITF& file) {
    DataExtensionSegmentSubheader subheader;
    Buffer data;
    for (unsigned int index = 0; file.get(subheader, data, index); ++index, data.clear()) {
        printHeading("data extension", index, data.getLength());
        printField("DESID", subheader.getUniqueDESTypeIdentifier());
        printField("DESVER", subheader.getDataFieldDefinitionVersion());
        // These two fields tell which header, and which item of it, the segment continues, so they
        // are shown only for an overflow.
        if (subheader.isOverflow()) {
            printField("DESOFLW", subheader.getOverflowedHeaderType());
            printField("DESITEM", subheader.getOverflowedItem());
        }
        listSecurity(subheader);
    }
}

void listReservedExtensions(const NITF& file) {
    ReservedExtensionSegmentSubheader subheader;
    Buffer data;
    // Works like listDataExtensions(), including the emptying of `data` between segments.
    for (unsigned int index = 0; file.get(subheader, data, index); ++index, data.clear()) {
        printHeading("reserved extension", index, data.getLength());
        printField("RESID", subheader.getUniqueRESTypeIdentifier());
        printField("RESVER", subheader.getDataFieldDefinitionVersion());
        listSecurity(subheader);
    }
}

}  // namespace

void listFileHeader(const FileHeader& header) {
    std::cout << "file (" << header.getFileLength() << " bytes)\n";
    printField("FHDR", header.getFileProfileNameAndVersion());
    printField("CLEVEL", header.getComplexityLevel());
    printField("OSTAID", header.getOriginatingStationID());
    printField("FDT", header.getDateAndTime());
    printField("FTITLE", header.getFileTitle());
    printField("ONAME", header.getOriginatorsName());
    printField("OPHONE", header.getOriginatorsPhoneNumber());
    listSecurity(header);
    // The two areas are listed one after the other, each line under the name of its own area.
    listExtensions("UDHD", header, &FileHeader::getUserDefinedHeaderData);
    listExtensions("XHD", header, &FileHeader::getExtendedHeaderData);
}

// `index` and `length` come from the caller and appear only in the heading; the rest is read from
// the subheader.
void listImage(const ImageSubheader& image, unsigned int index, std::uint64_t length) {
    printHeading("image", index, length);
    printField("IID1", image.getImageID1());
    printField("IID2", image.getImageID2());
    printField("IDATIM", image.getImageDateAndTime());
    printField("ISORCE", image.getImageSource());
    printField("NCOLS", image.getNumberOfSignificantColumnsInImage());
    printField("NROWS", image.getNumberOfSignificantRowsInImage());
    printField("PVTYPE", image.getPixelValueType());
    printField("IREP", image.getImageRepresentation());
    printField("ICAT", image.getImageCategory());
    printField("ABPP", image.getActualBitsPerPixelPerBand());
    printField("NBPP", image.getNumberOfBitsPerPixelPerBand());
    printField("IC", image.getImageCompression());
    printField("COMRAT", image.getCompressionRateCode());
    printField("IMODE", image.getImageMode());
    printField("NBPR", image.getNumberOfBlocksPerRow());
    printField("NBPC", image.getNumberOfBlocksPerColumn());
    // Called here to keep the bands between the block counts and the coordinates.
    listBands(image);
    printField("ICORDS", image.getImageCoordinateSystem());
    printField("IGEOLO", image.getImageGeographicLocation());
    // Comments are fetched from 0 but named from ICOM1. A blank one is left out and its number
    // skipped, so ICOM1 may be followed by ICOM3.
    for (unsigned int comment = 0; comment < image.getNumberOfImageComments(); ++comment) {
        printField("ICOM" + std::to_string(comment + 1), image.getImageComment(comment));
    }
    listSubheader("IXSHD", image);
    listExtensions("UDID", image, &ImageSubheader::getUserDefinedImageData);
}

// Groups the segments by kind. Images are not among them, since listImage() takes these one at a
// time.
void listOtherSegments(const NITF& file) {
    listGraphics(file);
    listTexts(file);
    listDataExtensions(file);
    listReservedExtensions(file);
}
