#include "core/src/codecs/mpeg2/video/Playback.h"

namespace quarnel::codecs::mpeg2 {

ForwardPlayback::Event ForwardPlayback::advance() {
    while (true) {
        const StreamParser::StateEnum state = _parser.parse();
        if (state == StreamParser::STATE_NEED_DATA) return Event::NeedData;
        if (!_parser.userData().empty()) return Event::UserData;
        if (state != StreamParser::STATE_PICTURE_DONE && state != StreamParser::STATE_SEQUENCE_END)
            continue;

        const Frame* frame = _parser.frames().showing();
        if (!frame || !_parser.sequence()) continue;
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
    _earliestUnit.reset();
}

bool ReversePlayback::decode(Image* image, unsigned* index, bool scan, FrameSkipping& skipping) {
    if (image && !_presenter.capture(*image)) return false;
    while (true) {
        while (_frames.empty()) {
            if (!_groups.gather()) return false;
            if (scan) skipping.counter += std::max(_groups.countPictures(), 1u) - 1;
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
    const std::optional<std::uint64_t> finalUnit = _earliestUnit;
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
            if (!seenBefore) kept = keep(frame, withImages);
            finished = seenBefore || scan || !kept;
        }
    }
    _groups.keepFirst(unitsToKeep.value_or(unitsFed));
    return kept;
}

bool ReversePlayback::keep(const Frame& frame, bool withImage) {
    KeptFrame kept{{*_parser.sequence(), std::nullopt, frame.picture}, frame.index, nullptr};
    if (_parser.gop()) kept.headers.gop = *_parser.gop();
    if (withImage) {
        if (_spareImages.empty()) _spareImages.push_back(std::make_unique<Image>());
        kept.image = std::move(_spareImages.back());
        _spareImages.pop_back();
        Image view;
        if (!_presenter.present(frame, kept.headers.sequence, view) || !view.copy(*kept.image))
            return false;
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
