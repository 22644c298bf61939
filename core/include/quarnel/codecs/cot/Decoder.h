#pragma once

#include <optional>
#include <string_view>

#include "quarnel/codecs/cot/Event.h"

namespace quarnel::codecs::cot {

/// Cuts Cursor-on-Target documents out of a byte stream. Each runs from "<?xml" to "</event>", or
/// from "<event" if that has a type and a uid. Bytes between documents are dropped. For one thread
/// at a time.
class QUARNEL_API Decoder {
public:
    /// A document that has not ended after this many bytes is dropped.
    static constexpr unsigned int MAXIMUM_DOCUMENT_LENGTH = 16 << 20;
    /// So is one with more tags and attributes than this and than an eighth of its bytes, counted
    /// by their "<" and "=".
    static constexpr unsigned int MAXIMUM_MARKUP = 1 << 15;
    /// How much input may wait for `decode`.
    static constexpr unsigned int MAXIMUM_PENDING_LENGTH = 64 << 20;

    /// Each takes input cut anywhere. False, with nothing taken, when too much would be waiting.
    bool read(const unsigned char* data, unsigned int length);
    bool read(Buffer& data, unsigned int length);
    bool read(Buffer& data) { return read(data, data.getLength()); }

    /// Merges the next complete document into `event`: values that it lacks stay, and its details
    /// are appended. False when there is none yet, and for one that is malformed or no event,
    /// which is dropped and leaves `event` as it was.
    ///
    /// The digits after a time's point are a fraction of a second, except that eight are a count of
    /// nanoseconds: ".500000" is half a second, but ".50000000" is 50 ms.
    bool decode(Event& event);

    void reset();

private:
    bool makeRoom(unsigned int length);
    std::optional<std::string_view> takeDocument();
    void drop(std::size_t length);
    std::string_view pending() const { return std::string_view(_input).substr(_consumed); }

    std::string _input;
    std::size_t _consumed = 0;
    std::size_t _searched = 0;  ///< How many pending bytes are known to begin no end tag.
};

}  // namespace quarnel::codecs::cot
