#include "core/src/codecs/mpeg2/video/Playback.h"

#include <utility>

namespace quarnel::codecs::mpeg2 {
namespace {

/// About 80 frames of the largest size that a level allows.
constexpr std::size_t kMostBytesHeld = std::size_t{1} << 28;

std::size_t bytesOf(const Image* image) {
    if (!image) return 0;
    std::size_t bytes = 0;
    for (unsigned plane = 0; plane < image->getNumberOfPlanes(); ++plane) {
        const unsigned shift = plane > 0 && image->getColorSpace() == Image::YUV420;
        bytes += std::size_t{image->getStride(plane)} * (image->getHeight() >> shift);
    }
    return bytes;
}

}  // namespace

ForwardPlayback::Event ForwardPlayback::advance() {
    while (true) {
        const StreamParser::StateEnum state = _parser.parse();
        if (state == StreamParser::STATE_NEED_DATA) {
            _isPausing = _isPausing && _parser.showEarly();
            if (!_isPausing) return Event::NeedData;
        } else if (!_parser.userData().empty()) {
            return Event::UserData;
        } else if (state != StreamParser::STATE_PICTURE_DONE &&
                   state != StreamParser::STATE_SEQUENCE_END) {
            continue;
        }

        Frame* frame = _parser.frames().showing();
        if (!frame || std::exchange(frame->wasShown, true) || !_parser.sequence()) continue;
        if (frame->picture.getCodingType() != Picture::CODING_B) _hasShownFrame = true;
        if (_hasShownFrame) return Event::Frame;
    }
}

void ReversePlayback::reset() {
    dropInput();
    _frames.clear();
    _spareImages.clear();
    _delivered.reset();
}

void ReversePlayback::dropInput() {
    _groups.clear();
    _unplayed = 0;
    _earliestUnit.reset();
}

bool ReversePlayback::decode(Image* image, unsigned* index, bool scan, FrameSkipping& skipping) {
    if (image && !_presenter.capture(*image)) return false;
    while (true) {
        while (_frames.empty()) {
            if (_unplayed == 0 && !_groups.gather()) return false;
            if (scan) skipping.counter += std::max(_groups.countFrames(), 1u) - 1;
            if (!decodeGroup(image != nullptr, scan)) return false;
            // A buffer index is good only until the next picture is decoded.
            if (!image && !(scan && index)) _frames.clear();
        }
        KeptFrame frame = std::move(_frames.back());
        _frames.pop_back();
        const bool delivered = !skipping.skipsNext() && deliver(frame, image, index);
        if (frame.image) _spareImages.push_back(std::move(frame.image));
        if (delivered) return true;
    }
}

// A group's last reference picture is released, and the B pictures that lead the next group are
// decodable, only with the start of that next group. So the units up to a group's first frame stay
// for the pass over the group before, which ends on reaching that frame again. The frames carry
// their unit's number as a timestamp.
bool ReversePlayback::decodeGroup(bool withImages, bool scan) {
    _delivered.reset();
    _parser.rewind();
    ForwardPlayback forward(_parser);
    const std::size_t wanted = std::exchange(_unplayed, 0);  // 0 for all
    const std::optional<std::uint64_t> finalUnit = wanted == 0 ? _earliestUnit : std::nullopt;
    std::size_t heldBytes = 0;
    std::size_t unitsFed = 0;
    std::optional<std::size_t> unitsToKeep;
    bool kept = true;

    for (bool finished = false; !finished && unitsFed < _groups.group().size();) {
        const ReverseGroups::Unit& unit = _groups.group()[unitsFed++];
        _parser.setInput(unit.bytes);
        _parser.setTimestamp(unit.number);
        while (!finished && forward.advance() == ForwardPlayback::Event::Frame) {
            const Frame& frame = *_parser.frames().showing();
            if (!unitsToKeep) {
                unitsToKeep = unitsFed;
                _earliestUnit = frame.timestamp;
            }
            const bool seenBefore = finalUnit && frame.timestamp == finalUnit;
            if (!seenBefore && (kept = keep(frame, withImages))) _unplayed += makeRoom(heldBytes);
            finished = seenBefore || scan || !kept || _unplayed + _frames.size() == wanted;
        }
    }
    if (_unplayed == 0) _groups.keepFirst(unitsToKeep.value_or(unitsFed));
    return kept;
}

/// Counts the frame that was kept last, and lets the earliest go as needed. Returns their number.
std::size_t ReversePlayback::makeRoom(std::size_t& heldBytes) {
    heldBytes += bytesOf(_frames.back().image.get());
    std::size_t dropped = 0;
    for (; heldBytes > kMostBytesHeld && _frames.size() > 1; ++dropped) {
        heldBytes -= bytesOf(_frames.front().image.get());
        _spareImages.push_back(std::move(_frames.front().image));
        _frames.pop_front();
    }
    return dropped;
}

bool ReversePlayback::keep(const Frame& frame, bool withImage) {
    KeptFrame kept{{*_parser.sequence(), std::nullopt, frame.picture}, frame.index, nullptr};
    if (_parser.gop()) kept.headers.gop = *_parser.gop();
    if (withImage) {
        if (_spareImages.empty()) _spareImages.push_back(std::make_unique<Image>());
        kept.image = std::move(_spareImages.back());
        _spareImages.pop_back();
        Image view;
        if (!_presenter.present(frame, kept.headers.sequence, view) || !view.copy(*kept.image)) {
            return false;
        }
    }
    _frames.push_back(std::move(kept));
    return true;
}

bool ReversePlayback::deliver(const KeptFrame& frame, Image* image, unsigned* index) {
    _delivered.reset();
    if (image) {
        image->releaseReference();
        if (!frame.image || !frame.image->copy(*image)) return false;
    } else if (index) {
        *index = frame.index;
    }
    _delivered = frame.headers;
    return true;
}

}  // namespace quarnel::codecs::mpeg2
