#include "plugins/libav/decoding/PictureQueue.h"

#include <algorithm>
#include <tuple>

namespace quarnel::plugins {
namespace {

/// More than a decoder can hold back in its picture buffer and its threads together.
constexpr std::size_t kMostHeld = 64;
/// The same when the pictures between those that it holds are skipped.
constexpr std::size_t kMostHeldWhenSkipping = 4096;
/// Pictures further apart than this in decoding order do not change places.
constexpr std::int64_t kLongestReordering = 32;

}  // namespace

std::int64_t PictureQueue::expect(DecodedPicture picture, std::optional<std::int64_t> displayRank,
                                  unsigned int stretch) {
    if (_expected.size() == (_rules.skipsPictures ? kMostHeldWhenSkipping : kMostHeld)) {
        giveUp(_expected.begin());
    }
    _expected[_nextNumber] = {std::move(picture), _nextNumber, displayRank, stretch};
    return _nextNumber++;
}

void PictureQueue::accept(std::shared_ptr<const AVFrame> frame) {
    const auto arrived = _expected.find(frame->pts);
    if (arrived == _expected.end()) return;
    Entry& entry = arrived->second;
    if (frame->decode_error_flags) noteErrors(entry);
    entry.picture.frame = frame;
    if (!_lastFrame) _lastFrame = std::move(frame);

    // What is decoded earlier and shown earlier, but has not come out, never will.
    for (auto earlier = _expected.begin(); earlier != arrived;) {
        const bool isLost = earlier->second.displayRank < entry.displayRank;
        earlier = isLost ? giveUp(earlier) : std::next(earlier);
    }

    if (_rules.displayOrder) {
        const auto later = std::ranges::upper_bound(_line, entry.stretch, {}, &Entry::stretch);
        _line.insert(later, std::move(entry));
    } else {
        insertInOrder(std::move(entry));
    }
    _expected.erase(arrived);
}

/// Of pictures that are shown before one on which they lean, too.
void PictureQueue::noteErrors(Entry& damaged) {
    damaged.picture.hasErrors = true;
    for (Entry& earlier : _line) earlier.picture.hasErrors |= earlier.number > damaged.number;
}

void PictureQueue::giveUpAll() {
    while (isExpecting()) giveUp(_expected.begin());
}

std::optional<DecodedPicture> PictureQueue::take() {
    const auto isNeeded = [this](const auto& expected) {
        const Entry& next = _line.front();
        return precedes(expected.second, next) || mayHarm(expected.second, next);
    };
    if (_line.empty() || std::ranges::any_of(_expected, isNeeded)) return std::nullopt;

    DecodedPicture picture = std::move(_line.front().picture);
    _line.pop_front();
    if (!picture.frame) picture.frame = _lastFrame;
    _lastFrame = picture.frame;
    return picture;
}

bool PictureQueue::mayChangePlaces(const Entry& first, const Entry& second) const {
    return first.displayRank && std::abs(first.number - second.number) <= kLongestReordering;
}

/// Whether the second was decoded after the first, which has yet to tell whether it is damaged.
bool PictureQueue::mayHarm(const Entry& first, const Entry& second) const {
    return mayChangePlaces(first, second) && first.number < second.number;
}

bool PictureQueue::precedes(const Entry& first, const Entry& second) const {
    if (!mayChangePlaces(first, second)) return false;
    return _rules.displayOrder ? std::tie(first.stretch, first.displayRank) <
                                     std::tie(second.stretch, second.displayRank)
                               : first.number < second.number;
}

void PictureQueue::insertInOrder(Entry entry) {
    const auto place =
        std::ranges::find_if(_line, [&](const Entry& other) { return precedes(entry, other); });
    _line.insert(place, std::move(entry));
}

PictureQueue::Expected::iterator PictureQueue::giveUp(Expected::iterator lost) {
    Entry& entry = lost->second;
    if (entry.displayRank && _lastFrame && !_rules.skipsPictures) {
        entry.picture.hasErrors = true;
        insertInOrder(std::move(entry));
    }
    return _expected.erase(lost);
}

}  // namespace quarnel::plugins
