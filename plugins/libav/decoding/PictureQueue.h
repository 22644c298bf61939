#pragma once

#include <map>

#include "plugins/libav/decoding/DecodedPicture.h"

namespace quarnel::plugins {

/// Matches the frames that a decoder gives with the pictures that it was given, and lines them up.
///
/// Where the codec tells the display order, a picture that the decoder refuses keeps its place in
/// the line, so that callers can count on their numbering: it has errors, and the pixels of a
/// neighbour.
class PictureQueue {
public:
    struct Rules {
        bool displayOrder = true;    ///< Or decoding order.
        bool skipsPictures = false;  ///< The decoder does so on purpose, and none is replaced.
    };

    explicit PictureQueue(Rules rules) : _rules(rules) {}

    /// Returns the number by which the picture's frame is recognised, as its `pts`.
    std::int64_t expect(DecodedPicture picture, std::optional<std::int64_t> displayRank,
                        unsigned int stretch);
    /// A frame that is not expected is dropped.
    void accept(std::shared_ptr<const AVFrame> frame);
    bool isExpecting() const { return !_expected.empty(); }
    void giveUpAll();

    /// Empty while the next in line is not known.
    std::optional<DecodedPicture> take();

private:
    struct Entry {
        DecodedPicture picture;
        std::int64_t number;  ///< In decoding order.
        std::optional<std::int64_t> displayRank;
        unsigned int stretch;
    };
    using Expected = std::map<std::int64_t, Entry>;  ///< By number.

    void noteErrors(Entry& damaged);
    bool mayChangePlaces(const Entry& first, const Entry& second) const;
    bool mayHarm(const Entry& first, const Entry& second) const;
    bool precedes(const Entry& first, const Entry& second) const;
    void insertInOrder(Entry entry);
    Expected::iterator giveUp(Expected::iterator lost);

    Rules _rules;
    std::int64_t _nextNumber = 0;
    Expected _expected;
    std::deque<Entry> _line;
    std::shared_ptr<const AVFrame> _lastFrame;
};

}  // namespace quarnel::plugins
