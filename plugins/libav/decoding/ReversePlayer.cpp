#include "plugins/libav/decoding/ReversePlayer.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

namespace quarnel::plugins {
namespace {

/// Of a longer group only the beginning is kept, so that input without headers cannot fill memory.
constexpr std::size_t kLongestGroup = std::size_t{1} << 30;
/// A group with more pixels than this is decoded again for each stretch that fits.
constexpr std::size_t kMostPixelsHeld = std::size_t{1} << 28;
constexpr std::size_t kMostPicturesHeld = 1024;
constexpr std::size_t kAllPictures = std::numeric_limits<std::size_t>::max();

std::size_t picturesThatFit(const AVFrame& frame) {
    return std::min(kMostPixelsHeld / frame.width / frame.height, kMostPicturesHeld);
}

/// Two fields that share a frame count as one, which only the headers tell.
unsigned int countPictures(ByteSpan group, StreamSyntax& syntax) {
    UnitSplitter units;
    units.append(group);
    StreamSyntax::Pictures complete;
    std::size_t count = 0;
    while (const auto unit = units.next(/*atEnd=*/true)) {
        syntax.push(*unit, complete);
        count += complete.size();
        complete.clear();
    }
    syntax.finish(complete);
    return static_cast<unsigned int>(std::max<std::size_t>(count + complete.size(), 1));
}

}  // namespace

void ReversePlayer::prepend(ByteSpan chunk) {
    if (_input.size() > kLongestGroup) {
        _input.resize(kLongestGroup);
        _gathered.endLength = 0;
    }
    _input.insert(_input.begin(), chunk.begin(), chunk.end());
    _unscanned += chunk.size();
}

std::optional<unsigned int> ReversePlayer::findGroup() {
    for (auto byte = _input.begin() + _unscanned; _unscanned > 0;) {
        --_unscanned;
        if (*--byte != 0 || _unscanned + kStartCodeLength > _input.size()) continue;
        if (byte[1] != 0 || byte[2] != 1 || !noteUnit(_unscanned)) continue;

        _gathered.bytes.assign(byte, _input.end());
        _input.resize(_unscanned);
        _later = std::exchange(_current, std::exchange(_gathered, {}));
        return countPictures(_current.bytes, *_syntax.makeFresh());
    }
    return std::nullopt;
}

bool ReversePlayer::noteUnit(std::size_t position) {
    std::array<std::uint8_t, 16> head{};
    const std::size_t start = position + kStartCodeLength;
    const std::size_t length = std::min(head.size(), _input.size() - start);
    std::copy_n(_input.begin() + start, length, head.begin());

    switch (const UnitRole role = _syntax.roleOf({head.data(), length})) {
        case UnitRole::Other: return false;
        case UnitRole::SequenceHeader: return _gathered.firstPicture != UnitRole::DependentPicture;
        case UnitRole::RecoveryPoint:
            if (_gathered.pictures > 0) {
                _gathered.firstPicture = std::max(_gathered.firstPicture, UnitRole::OpenKeyPicture);
            }
            return false;
        default:
            _gathered.firstPicture = role;
            if (_gathered.pictures++ == 0) _gathered.endLength = _input.size() - position - 1;
            return false;
    }
}

void ReversePlayer::play(bool firstOnly) {
    _decoded.clear();
    _unplayed = firstOnly ? 1 : kAllPictures;
}

std::optional<DecodedPicture> ReversePlayer::previous() {
    if (_decoded.empty() && _unplayed > 0) decodeLastUnplayed();
    if (_decoded.empty()) return std::nullopt;
    DecodedPicture picture = std::move(_decoded.back());
    _decoded.pop_back();
    return picture;
}

// A group plays from its key picture up to the next group's. The pictures that are shown just
// before an open key picture are stored behind it, so decoding then runs on into the later group.
void ReversePlayer::decodeLastUnplayed() {
    DecoderOptions options = _options;
    if (_unplayed == 1) options.multipleThreads = false;  // threads would only decode ahead
    ForwardPlayer player(_syntax.makeFresh(), options);

    // The two key pictures are recognised by a timestamp.
    enum Mark : std::uint64_t { OwnKeyPicture, LaterKeyPicture };
    player.setTimestamp(OwnKeyPicture, 0);
    player.append(_current.bytes);
    if (_later.firstPicture == UnitRole::OpenKeyPicture) {
        // It may begin before its sequence header, with a delimiter.
        player.setTimestamp(LaterKeyPicture, _current.bytes.size() - _current.endLength);
        player.append(_later.bytes);
    }
    player.flush();

    std::size_t count = 0;
    while (count < _unplayed) {
        std::optional<DecodedPicture> picture = player.next();
        if (!picture || picture->timestamp == LaterKeyPicture) break;
        if (count == 0 && picture->timestamp != OwnKeyPicture) continue;
        ++count;
        if (_decoded.size() >= picturesThatFit(*picture->frame)) _decoded.pop_front();
        picture->timestamp.reset();
        _decoded.push_back(std::move(*picture));
    }
    _unplayed = count - _decoded.size();
}

}  // namespace quarnel::plugins
