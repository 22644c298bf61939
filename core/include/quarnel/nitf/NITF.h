#pragma once

#include <memory>
#include <string>
#include <vector>

#include "quarnel/base/Buffer.h"
#include "quarnel/image/Image.h"
#include "quarnel/nitf/DataExtensionSegmentSubheader.h"
#include "quarnel/nitf/FileHeader.h"
#include "quarnel/nitf/GraphicSubheader.h"
#include "quarnel/nitf/ImageSubheader.h"
#include "quarnel/nitf/ReservedExtensionSegmentSubheader.h"
#include "quarnel/nitf/TextSubheader.h"

namespace quarnel::nitf {

class Source;

/// A NITF 2.1 or NSIF 1.0 file, held in memory: a header and segments of five kinds, counted from 0
/// within each kind. Copies are independent of each other.
class QUARNEL_API NITF {
public:
    /// Takes the header's fields and extensions, but not its segments.
    explicit NITF(const FileHeader& header = FileHeader());
    NITF(const NITF& other);
    NITF& operator=(const NITF& other);
    ~NITF();

    // ---- Adding segments ----
    // Each copies its arguments to the end of their kind. It is false, and changes nothing, for a
    // thousandth segment, for data too long for the header's table (99,999 bytes of text, 999,999
    // of graphics), and for a subheader that lacks the corners or table entries which it announces.

    /// Uncompressed. This form and the next two describe the picture in their copy of the
    /// subheader.
    bool insert(const Image& image, const ImageSubheader& subheader);
    bool insert(const Image& image, const ImageSubheader& subheader,
                Image::JPEGQualityEnum quality);
    /// A grey or three-colour JPEG file, byte for byte.
    bool insert(const std::string& fileName, const ImageSubheader& subheader);
    /// Consumes the unread bytes, which the subheader must describe.
    bool insert(Buffer& data, const ImageSubheader& subheader);

    /// A text of UTF-8 beyond ASCII is marked so, unless the subheader names a format other than
    /// the initial "STA", which allows ASCII only.
    bool insert(const std::string& text, const TextSubheader& subheader);
    bool insert(const unsigned char* data, unsigned int length, const GraphicSubheader& subheader);
    bool insert(const unsigned char* data, unsigned int length,
                const DataExtensionSegmentSubheader& subheader);
    bool insert(const unsigned char* data, unsigned int length,
                const ReservedExtensionSegmentSubheader& subheader);
    /// The data are the extensions, which must all be valid.
    bool insert(const std::vector<TaggedRecordExtension>* extensions,
                const DataExtensionSegmentSubheader& subheader);
    bool insert(const std::vector<TaggedRecordExtension>* extensions,
                const ReservedExtensionSegmentSubheader& subheader);

    bool removeImageSegment(unsigned int index);
    bool removeGraphicSegment(unsigned int index);
    bool removeTextSegment(unsigned int index);
    bool removeDataExtensionSegment(unsigned int index);
    bool removeReservedExtensionSegment(unsigned int index);

    // ---- The contents ----

    FileHeader getFileHeader() const { return _header; }
    unsigned int getNumberOfImageSegments() const { return _header.getNumberOfImages(); }
    unsigned int getNumberOfGraphicSegments() const { return _header.getNumberOfGraphics(); }
    unsigned int getNumberOfTextSegments() const { return _header.getNumberOfTextFiles(); }
    unsigned int getNumberOfDataExtensionSegments() const { return _header.getNumberOfDES(); }
    unsigned int getNumberOfReservedExtensionSegments() const { return _header.getNumberOfRES(); }

    /// Decodes an image of one block and whole bytes of unsigned integers, of which it keeps the
    /// eight most significant bits, or spreads fewer over the full range. The subheader is given
    /// also when the image does not decode.
    bool get(ImageSubheader& subheader, Image& image, unsigned int index) const;
    /// Appends the bytes of any image that has some.
    bool get(ImageSubheader& subheader, Buffer& data, unsigned int index) const;
    bool get(TextSubheader& subheader, std::string& text, unsigned int index) const;
    /// Each appends the segment's data.
    bool get(GraphicSubheader& subheader, Buffer& data, unsigned int index) const;
    bool get(DataExtensionSegmentSubheader& subheader, Buffer& data, unsigned int index) const;
    bool get(ReservedExtensionSegmentSubheader& subheader, Buffer& data, unsigned int index) const;

    // ---- Files ----

    /// Pads the texts of the headers, and is true when every byte arrived. Until then, an earlier
    /// file stays as it was.
    bool write(const std::string& fileName);
    bool write(Buffer& out);
    /// Replaces the contents by those of a regular file. Segments that are damaged or cut off are
    /// left out, which the log tells. False when the header is; a file that cannot be opened
    /// changes nothing.
    bool read(const std::string& fileName);
    /// Consumes the file's bytes, or nothing.
    bool read(Buffer& in);

private:
    struct Segments;

    /// Calls `visit(kind, segments)` in file order while it is true.
    template <class Visitor>
    bool forEachKind(Visitor visit);
    /// `make` gives the segment, or nothing.
    template <class Maker>
    bool add(FileHeader::KindEnum kind, Maker make);
    template <class Fill>
    bool addImage(const ImageSubheader& subheader, Fill fill);
    template <class Record>
    bool remove(FileHeader::KindEnum kind, unsigned int index);

    bool write(Serializer& out);
    bool read(Source& source);
    bool readHeader(Source& source);
    bool readSegments(Source& source);

    FileHeader _header;
    std::unique_ptr<Segments> _segments;
};

}  // namespace quarnel::nitf
