/*
 * Holds a NITF file as a header and five typed lists of segments, and reads, edits and writes it.
 * The header's tables and the lists stay in step: entry i of a kind's table gives the lengths of
 * segment i in its list, so add and remove change both. Reading takes the header first, then the
 * segments by the lengths it lists; writing follows the same order of kinds. The insert, remove
 * and get overloads are thin wrappers that build or pick a segment for the shared templates.
 */
#include "quarnel/nitf/NITF.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <tuple>
#include <utility>

#include "core/src/base/files/File.h"
#include "core/src/nitf/extensions/Framing.h"
#include "core/src/nitf/segments/ImageSegment.h"
#include "core/src/nitf/segments/StreamedHeader.h"
#include "libs/checks/Guarded.h"
#include "libs/unicode/Unicode.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/FileSerializer.h"
#include "quarnel/base/Logger.h"

namespace quarnel::nitf {
namespace {

using GraphicSegment = Segment<GraphicSubheader>;
using TextSegment = Segment<TextSubheader>;
using DataExtensionSegment = Segment<DataExtensionSegmentSubheader>;
using ReservedExtensionSegment = Segment<ReservedExtensionSegmentSubheader>;

/// What the six digits of HL allow.
constexpr std::uint64_t kLongestHeader = 999'999;

// A null pointer gives no segment, which makes add refuse. A valid pointer with length 0 gives a
// segment without data.
template <class SubheaderType>
std::optional<Segment<SubheaderType>> segmentOf(const SubheaderType& subheader,
                                                const unsigned char* data, unsigned int length) {
    if (!data) return std::nullopt;
    return Segment<SubheaderType>{subheader, Payload(std::span(data, length))};
}

// One invalid extension spoils the whole segment: the writer remembers the failure until ok() is
// asked after the loop. An empty list is accepted, a null one is not.
template <class SubheaderType>
std::optional<Segment<SubheaderType>> segmentOf(
    const SubheaderType& subheader, const std::vector<TaggedRecordExtension>* extensions) {
    if (!extensions) return std::nullopt;
    FieldWriter data;
    for (const TaggedRecordExtension& extension : *extensions) {
        data.require(extension.isValid());
        writeExtension(data, extension);
    }
    if (!data.ok()) return std::nullopt;
    return Segment<SubheaderType>{subheader, Payload(data.record())};
}

bool append(Buffer& out, const Payload& data) {
    BufferSerializer serializer(&out);
    return data.writeTo(serializer);
}

}  // namespace

/// In step with the tables of the file header.
struct NITF::Segments {
    // Finds the list by its type, so the five segment types in the tuple must stay distinct.
    template <class Record>
    std::vector<Record>& of() {
        return std::get<std::vector<Record>>(lists);
    }

    /// Gives a segment's subheader, and the answer of `use` for the segment.
    template <class Record, class Use>
    bool get(decltype(Record::subheader)& subheader, unsigned int index, Use use) {
        if (index >= of<Record>().size()) return false;
        return checks::guarded([&] {
            // Set before use runs, so the caller's subheader may be overwritten even when the
            // answer is false.
            subheader = of<Record>()[index].subheader;
            return use(of<Record>()[index]);
        });
    }

    template <class SubheaderType>
    bool get(SubheaderType& subheader, Buffer& out, unsigned int index) {
        return get<Segment<SubheaderType>>(
            subheader, index, [&](const auto& segment) { return append(out, segment.data); });
    }

    std::tuple<std::vector<ImageSegment>, std::vector<GraphicSegment>, std::vector<TextSegment>,
               std::vector<DataExtensionSegment>, std::vector<ReservedExtensionSegment>>
        lists;
    /// A streamed file's header as it came, lengths open, until a segment is added or removed.
    std::optional<Payload> streamedHeader;
};

// The given header may list segments of another file. This object starts with none, so the tables
// are emptied to match the lists.
NITF::NITF(const FileHeader& header) : _header(header), _segments(std::make_unique<Segments>()) {
    _header.resize();
    _header.clearSegments();
}

NITF::NITF(const NITF& other)
    : _header(other._header), _segments(std::make_unique<Segments>(*other._segments)) {}

NITF& NITF::operator=(const NITF& other) {
    _header = other._header;
    *_segments = *other._segments;
    return *this;
}

// Defined here, where Segments is a complete type, as the unique_ptr needs in order to delete it.
NITF::~NITF() = default;

// Fixes the order of the kinds in the file for both write and readSegments, so a change here moves
// the segments in both. The first visit that answers false ends the walk.
template <class Visitor>
bool NITF::forEachKind(Visitor visit) {
    return visit(FileHeader::IMAGE, _segments->of<ImageSegment>()) &&
           visit(FileHeader::GRAPHIC, _segments->of<GraphicSegment>()) &&
           visit(FileHeader::TEXT, _segments->of<TextSegment>()) &&
           visit(FileHeader::DES, _segments->of<DataExtensionSegment>()) &&
           visit(FileHeader::RES, _segments->of<ReservedExtensionSegment>());
}

// ---- Adding and removing ----

template <class Maker>
bool NITF::add(FileHeader::KindEnum kind, Maker make) {
    return checks::guarded([&] {
        auto segment = make();
        const auto subheaderLength = segment ? segment->getSubheaderLength() : std::nullopt;
        if (!subheaderLength) return false;
        auto& list = _segments->of<typename decltype(segment)::value_type>();
        list.push_back(std::move(*segment));
        // The segment has been moved into the list by now, so its data size is taken from there.
        // If the header refuses the entry, the segment is taken out again and both are as before.
        if (!_header.insertSegmentInformation(kind, *subheaderLength, list.back().data.size())) {
            list.pop_back();
            return false;
        }
        // The kept header bytes do not list the new segment; from here on write uses the header
        // built from _header.
        _segments->streamedHeader.reset();
        return true;
    });
}

// Lets fill put the pixels or file data into a segment that already has its subheader; if fill
// fails, add gets no segment and changes nothing.
template <class Fill>
bool NITF::addImage(const ImageSubheader& subheader, Fill fill) {
    return add(FileHeader::IMAGE, [&] {
        ImageSegment segment{{subheader}};
        return fill(segment) ? std::optional(std::move(segment)) : std::nullopt;
    });
}

bool NITF::insert(const Image& image, const ImageSubheader& subheader) {
    return addImage(subheader, [&](ImageSegment& segment) { return segment.setImage(image); });
}

bool NITF::insert(const Image& image, const ImageSubheader& subheader,
                  Image::JPEGQualityEnum quality) {
    return addImage(subheader,
                    [&](ImageSegment& segment) { return segment.setImage(image, quality); });
}

bool NITF::insert(const std::string& fileName, const ImageSubheader& subheader) {
    return addImage(subheader,
                    [&](ImageSegment& segment) { return segment.setJPEGFile(fileName); });
}

bool NITF::insert(Buffer& data, const ImageSubheader& subheader) {
    BufferSource source(data);
    const auto take = [&](ImageSegment& segment) {
        const std::optional<Payload> taken = source.take(source.remaining());
        if (taken) segment.data = *taken;
        return taken.has_value();
    };
    // The buffer is consumed only once the segment has been added; a refused insert does not get
    // that far.
    return addImage(subheader, take) && source.consume();
}

bool NITF::insert(const std::string& text, const TextSubheader& subheader) {
    return add(FileHeader::TEXT, [&] {
        TextSegment segment{subheader, Payload(text)};
        // Taken as unsigned char, since with a signed char the bytes from 0x80 on would be
        // negative and pass for ASCII.
        const bool isAscii = std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
        // Relabels text marked STA as U8S if it is UTF-8 beyond ASCII, such as the bytes C3 A9.
        // Text that does not survive the trip to wide characters and back keeps its label, as does
        // any other format.
        if (!isAscii && subheader.getTextFormat() == "STA" &&
            unicode::toUtf8(unicode::toWide(text)) == text) {  // valid
            segment.subheader.setTextFormat("U8S");
        }
        return std::optional(std::move(segment));
    });
}

bool NITF::insert(const unsigned char* data, unsigned int length,
                  const GraphicSubheader& subheader) {
    return add(FileHeader::GRAPHIC, [&] { return segmentOf(subheader, data, length); });
}

bool NITF::insert(const unsigned char* data, unsigned int length,
                  const DataExtensionSegmentSubheader& subheader) {
    return add(FileHeader::DES, [&] { return segmentOf(subheader, data, length); });
}

bool NITF::insert(const unsigned char* data, unsigned int length,
                  const ReservedExtensionSegmentSubheader& subheader) {
    return add(FileHeader::RES, [&] { return segmentOf(subheader, data, length); });
}

bool NITF::insert(const std::vector<TaggedRecordExtension>* extensions,
                  const DataExtensionSegmentSubheader& subheader) {
    return add(FileHeader::DES, [&] { return segmentOf(subheader, extensions); });
}

bool NITF::insert(const std::vector<TaggedRecordExtension>* extensions,
                  const ReservedExtensionSegmentSubheader& subheader) {
    return add(FileHeader::RES, [&] { return segmentOf(subheader, extensions); });
}

template <class Record>
bool NITF::remove(FileHeader::KindEnum kind, unsigned int index) {
    std::vector<Record>& list = _segments->of<Record>();
    if (index >= list.size()) return false;
    // Later segments move down by one, and removing the same index from the header's table moves
    // its entries alike.
    list.erase(list.begin() + index);
    _header.removeSegmentInformation(kind, index);
    _segments->streamedHeader.reset();
    return true;
}

bool NITF::removeImageSegment(unsigned int index) {
    return remove<ImageSegment>(FileHeader::IMAGE, index);
}

bool NITF::removeGraphicSegment(unsigned int index) {
    return remove<GraphicSegment>(FileHeader::GRAPHIC, index);
}

bool NITF::removeTextSegment(unsigned int index) {
    return remove<TextSegment>(FileHeader::TEXT, index);
}

bool NITF::removeDataExtensionSegment(unsigned int index) {
    return remove<DataExtensionSegment>(FileHeader::DES, index);
}

bool NITF::removeReservedExtensionSegment(unsigned int index) {
    return remove<ReservedExtensionSegment>(FileHeader::RES, index);
}

// ---- The contents ----

bool NITF::get(ImageSubheader& subheader, Image& image, unsigned int index) const {
    return _segments->get<ImageSegment>(
        subheader, index, [&](const auto& segment) { return segment.getImage(image); });
}

bool NITF::get(ImageSubheader& subheader, Buffer& data, unsigned int index) const {
    return _segments->get<ImageSegment>(subheader, index, [&](const auto& segment) {
        // An image segment without data counts as a failure here, unlike an empty segment of the
        // other kinds.
        return segment.data.size() != 0 && append(data, segment.data);
    });
}

bool NITF::get(TextSubheader& subheader, std::string& text, unsigned int index) const {
    return _segments->get<TextSegment>(subheader, index, [&](const auto& segment) {
        // Replaces the caller's text, whereas the overloads with a Buffer append to it.
        text.assign(segment.data.bytes().begin(), segment.data.bytes().end());
        return true;
    });
}

bool NITF::get(GraphicSubheader& subheader, Buffer& data, unsigned int index) const {
    return _segments->get(subheader, data, index);
}

bool NITF::get(DataExtensionSegmentSubheader& subheader, Buffer& data, unsigned int index) const {
    return _segments->get(subheader, data, index);
}

bool NITF::get(ReservedExtensionSegmentSubheader& subheader, Buffer& data,
               unsigned int index) const {
    return _segments->get(subheader, data, index);
}

// ---- Files ----

bool NITF::write(const std::string& fileName) {
    const auto writeTo = [&](const std::string& path) {
        std::ofstream file(path, std::ios::binary);
        FileSerializer serializer(&file);
        const bool written = write(serializer);
        // Closed before the state is checked, because the last buffered bytes may fail to reach
        // the disk only now.
        file.close();
        return written && file.good();
    };
    std::error_code error;
    // Resolves symbolic links, so that the replacement takes the place of the real file and not of
    // the link.
    const std::string existing = std::filesystem::canonical(fileName, error);
    if (!files::length(existing)) return writeTo(fileName);  // new, or no regular file
    files::Replacement file(existing);
    // The new contents go to a staged file first, so a failed write is never committed over the
    // old file. If the staged file could not be opened, errno is examined next, so no other call
    // may come in between.
    if (file.isOpen()) return writeTo(file.stagedPath()) && file.commit();
    // It may be writable in a folder that is not, but a full disk would cost the old contents.
    return errno != ENOSPC && errno != EDQUOT && writeTo(fileName);
}

bool NITF::write(Buffer& out) {
    BufferSerializer serializer(&out);
    return write(serializer);
}

bool NITF::write(Serializer& out) {
    return checks::guarded([&] {
        FieldWriter header;
        _header.write(header);
        // _header must be writable even when the kept streamed header goes out in its place.
        // Nothing is sent before this test, but a segment that fails later leaves the output
        // incomplete.
        return header.ok() &&
               _segments->streamedHeader.value_or(Payload(header.record())).writeTo(out) &&
               forEachKind([&](auto, auto& list) {
                   return std::ranges::all_of(list,
                                              [&](auto& segment) { return segment.write(out); });
               });
    });
}

bool NITF::read(const std::string& fileName) {
    FileSource source(fileName);
    return source.isOpen() && read(source);
}

bool NITF::read(Buffer& in) {
    BufferSource source(in);
    return read(source) && source.consume();
}

bool NITF::read(Source& source) {
    *_segments = {};
    _header = FileHeader();
    // After a failure both the lists and the header's tables are emptied, including segments
    // already read; other header fields keep what was read into them.
    if (checks::guarded([&] { return readHeader(source) && readSegments(source); })) return true;
    *_segments = {};
    _header.clearSegments();
    return false;
}

bool NITF::readHeader(Source& source) {
    // Peeks without moving on, as the length of the header is not known yet; a shorter source
    // gives what it has. If the peek fails, the empty payload makes the reader fail.
    const Payload start =
        source.peek(std::min(source.remaining(), kLongestHeader)).value_or(Payload());
    const std::optional<Payload> completed = completeStreamedHeader(start, source);
    FieldReader in((completed ? *completed : start).bytes());
    _header.read(in);
    if (!in.ok()) return false;
    // Keeps the bytes as they came, not the completed ones, for write to repeat. The position
    // found in the completed header is used to cut the original, so both must have the same
    // layout.
    if (completed) _segments->streamedHeader = Payload(start.bytes().first(in.position()));
    source.skip(in.position());
    return true;
}

bool NITF::readSegments(Source& source) {
    return forEachKind([&](FileHeader::KindEnum kind, auto& list) {
        // Empties the kind's table while walking its old entries, and puts an entry back only once
        // its segment has been read. If the second of three images is damaged, list and table both
        // end with the first and third, at index 0 and 1.
        for (const auto& lengths : std::exchange(_header._segments[kind], {})) {
            const std::uint64_t start = source.position();
            if (list.emplace_back().read(source, lengths.subheader, lengths.data)) {
                _header._segments[kind].push_back(lengths);
                continue;
            }
            list.pop_back();
            // The kept header still lists the segment left out, so it must not be written again.
            _segments->streamedHeader.reset();
            Logger::log("NITF", "read",
                        "Left out the damaged segment at byte " + std::to_string(start));
        }
        // Damaged segments do not make the read fail, so the walk goes on to the next kind.
        return true;
    });
}

}  // namespace quarnel::nitf
