#pragma once

#include <compare>
#include <deque>
#include <memory>
#include <optional>

#include "plugins/libav/Libav.h"
#include "quarnel/base/Size.h"

namespace quarnel::plugins {

inline constexpr unsigned int kLargestPictureSide = 4096;
/// Beyond this, a unit or a picture is taken for damage and cut short.
inline constexpr std::size_t kLongestCodedPicture = 64 << 20;

inline bool isDecodable(const Size& size) {
    const auto fits = [](unsigned int side) { return side >= 1 && side <= kLargestPictureSide; };
    return fits(size.getWidth()) && fits(size.getHeight());
}

/// The bytes from one start code up to the next.
struct Unit {
    ByteSpan bytes;
    std::uint64_t offset;  ///< In the stream.

    ByteSpan payload() const { return bytes.subspan(kStartCodeLength); }
};

/// What the headers say about a picture. A codec may derive from it to say more.
struct PictureInfo {
    Size size;
    Size sampleAspectRatio;             ///< 0:0 when not told.
    std::optional<double> framePeriod;  ///< In milliseconds.
    int codingType = -1;
};

/// What a picture needs of the stream before it. Earlier pictures are known by their offsets.
struct Dependence {
    /// Where decoding must begin at the latest for the picture to be right; nothing when that lies
    /// before the stream.
    std::optional<std::uint64_t> earliest;
    /// The same for it and all later pictures together.
    std::optional<std::uint64_t> earliestForLater;
    bool isReference = false;
    /// It may lean on a picture that has been lost from the stream.
    bool lacksReferences = false;
    /// A decoder that begins here sees no gap in the numbering, so it makes up no references, and
    /// refuses even the parts of the picture that need none; or it takes the timing of all fields
    /// from a later picture that lacks its references.
    bool hidesMissingReferences = false;
    std::shared_ptr<const Bytes> parameterSets;  ///< All that are in force. Never null.
};

struct CodedPicture {
    Bytes bytes;                  ///< With the headers that came before it.
    std::uint64_t offset = 0;     ///< Of its first slice, in the stream.
    std::uint64_t beginning = 0;  ///< Of the first unit that belongs to it, such as a header.
    std::shared_ptr<const PictureInfo> info;
    /// Grows in display order. Where a codec tells it, a picture that cannot be decoded is
    /// replaced instead of dropped.
    std::optional<std::int64_t> displayRank;
    /// Grows where so much has been lost that the ranks go back. All of a stretch is shown before
    /// the next, though a decoder mixes them by their ranks.
    unsigned int stretch = 0;
    Dependence dependence;
};

/// What a unit means to reverse play.
enum class UnitRole {
    Other,
    SequenceHeader,
    RecoveryPoint,     ///< Announces that decoding can start at the next picture.
    DependentPicture,  ///< This and the next two stand for the first unit of a picture only.
    OpenKeyPicture,    ///< Pictures that follow it but are shown before it may refer further back.
    ClosedKeyPicture,
};

/// The knowledge of one codec: it gathers units into pictures and reads their headers.
class StreamSyntax {
public:
    using Pictures = std::deque<CodedPicture>;

    virtual ~StreamSyntax() = default;

    /// One of the same codec that has seen no input.
    virtual std::unique_ptr<StreamSyntax> makeFresh() const = 0;
    /// One that can go on from here.
    virtual std::unique_ptr<StreamSyntax> copy() const = 0;
    /// `payload` starts behind a start code, and may be empty or run on into the next unit.
    virtual UnitRole roleOf(ByteSpan payload) const = 0;

    /// Appends the pictures that `unit`, or the end of the input, completes.
    virtual void push(const Unit& unit, Pictures& complete) = 0;
    virtual void finish(Pictures& complete) = 0;
    /// What the latest headers say; null before the first.
    virtual std::shared_ptr<const PictureInfo> latestInfo() const = 0;

    /// A decoder, not open yet, that suits the headers seen so far.
    virtual CodecContext makeDecoder(bool reorder) const = 0;
};

}  // namespace quarnel::plugins
