/*
 * Checks for the nines in the file length, then finds the repeated header backwards from the end
 * of the source. It only peeks, so the source's position stays the same.
 */
#include "core/src/nitf/segments/StreamedHeader.h"

#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {
namespace {

constexpr std::size_t kFileLengthOffset = 342;
constexpr std::string_view kOpenFileLength = "999999999999";

// The repeated header stands between two delimiters, and these between two copies of its length.
constexpr unsigned int kLengthWidth = 7;
constexpr std::uint32_t kOpeningDelimiter = 0x0A6E1D97;
constexpr std::uint32_t kClosingDelimiter = 0x0ECA14BF;
constexpr unsigned int kFrameLength = kLengthWidth + sizeof(std::uint32_t);

bool leavesLengthOpen(const Payload& start) {
    FieldReader in(start.bytes());
    return in.skip(kFileLengthOffset) && in.text(kOpenFileLength.size()) == kOpenFileLength;
}

std::optional<Payload> findRepeatedHeader(Source& source) {
    const Payload end = source.peekLast(kFrameLength).value_or(Payload());
    FieldReader closing(end.bytes());
    if (closing.u32() != kClosingDelimiter) return std::nullopt;
    // The closing frame has the delimiter before the length, the opening one the length before the
    // delimiter.
    const std::uint64_t length = closing.count(kLengthWidth);

    // A header of 388 bytes needs 388 + 2 * 11 = 410 bytes from the end.
    const Payload framed = source.peekLast(length + 2 * kFrameLength).value_or(Payload());
    FieldReader in(framed.bytes());
    if (in.count(kLengthWidth) != length || in.u32() != kOpeningDelimiter) return std::nullopt;
    return Payload(in.bytes(length));
}

}  // namespace

std::optional<Payload> completeStreamedHeader(const Payload& start, Source& source) {
    const auto repeated = leavesLengthOpen(start) ? findRepeatedHeader(source) : std::nullopt;
    // A longer repetition would run past the end of the copy.
    if (!repeated || repeated->size() > start.size()) return std::nullopt;
    // The repetition may stop after the last field that was open.
    Payload completed(start.bytes());
    // `completed` has bytes of its own; a plain copy of the Payload would share them, and this
    // would change `start` too.
    std::ranges::copy(repeated->bytes(), completed.toFill().begin());
    return completed;
}

}  // namespace quarnel::nitf
