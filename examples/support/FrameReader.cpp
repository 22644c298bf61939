#include "FrameReader.h"

#include <quarnel/codecs/mpeg2/video/VideoDecoder.h>
#include <quarnel/thirdparty/mainconcept/h264/VideoDecoder.h>

#include <algorithm>
#include <cmath>
#include <stdexcept>

using namespace quarnel;
using H264Decoder = thirdparty::mainconcept::h264::VideoDecoder;

namespace {

/// Far more packets than a decoder holds pictures back for.
constexpr std::size_t kPacketsRemembered = 4096;

std::unique_ptr<codecs::VideoDecoder> makeDecoder(Codec codec) {
    if (codec == Codec::MPEG2) return std::make_unique<codecs::mpeg2::VideoDecoder>();
    return std::make_unique<H264Decoder>();
}

/// A file that begins at an open group lacks what that group's first B pictures lean on. The MPEG-2
/// decoder drops them, whereas the H.264 decoder gives them with errors.
bool lacksReference(const codecs::VideoDecoder& decoder) {
    const auto* h264 = dynamic_cast<const H264Decoder*>(&decoder);
    return h264 && h264->frameHasErrors() && h264->getPictureCodingType() == H264Decoder::B_PICTURE;
}

}  // namespace

FrameReader::FrameReader(const std::string& path, const Program& program)
    : _program(program), _file(path), _decoder(makeDecoder(program.codec)) {
    if (!_decoder->initialize()) throw std::runtime_error("the video decoder cannot start");
}

bool FrameReader::next() {
    do {
        while (!_decoder->decode(_image)) {
            if (!feed()) return false;
        }
    } while (!_started && lacksReference(*_decoder));
    _started = true;
    _place = placeOfImage();
    return true;
}

bool FrameReader::feed() {
    if (_drained) return false;
    while (const auto packet = _file.next()) {
        if (packet->pid != _program.videoPID) {
            if (packet->pes->isVideo()) {
                _otherVideos.try_emplace(packet->pid, packet->offset);
            } else {
                _hasMoreThanVideo = true;
            }
            continue;
        }
        const auto codec = packet->pts() ? codecOfPayload(packet->payload()) : std::nullopt;
        if (codec.value_or(_program.codec) != _program.codec) {
            _goesOnElsewhere = true;
            break;
        }
        announce(*packet);
        _decoder->read(packet->payload(), packet->payload().getLength());
        return true;
    }
    drain();
    return true;
}

std::string FrameReader::describeRest() const {
    const bool isReplaced = std::ranges::any_of(_otherVideos, [this](const auto& video) {
        return !_recentPackets.empty() && video.second > _recentPackets.rbegin()->first;
    });
    if (!_drained || !(_goesOnElsewhere || isReplaced)) return {};
    return "the file goes on with video of another codec or PID, which was not read";
}

// A decoder carries any number along with a picture. Given the packet's offset for a timestamp, it
// tells for each reordered frame which packet that was.
void FrameReader::announce(const Packet& packet) {
    const bool isFragment =
        !_recentPackets.empty() && _recentPackets.rbegin()->first == packet.offset;
    if (isFragment) return;

    _recentPackets[packet.offset] = {packet.offset, packet.pts(), _timeline.follow(packet)};
    if (_recentPackets.size() > kPacketsRemembered) _recentPackets.erase(_recentPackets.begin());
    _decoder->setImageTimestamp(packet.offset);
}

void FrameReader::drain() {
    constexpr unsigned char kSequenceEndCode[] = {0, 0, 1, 0xB7};
    if (_program.codec == Codec::MPEG2) _decoder->read(kSequenceEndCode, sizeof kSequenceEndCode);
    _decoder->flush();
    _drained = true;
}

Place FrameReader::placeOfImage() {
    Place place{_place.offset};
    if (std::uint64_t offset = 0; _decoder->getImageTimestamp(offset)) {
        const auto packet = _recentPackets.find(offset);
        if (packet != _recentPackets.end()) place = packet->second;
    }

    // Only one picture in 0.7 seconds needs a timestamp. The others follow at the frame rate.
    double milliseconds = 0;
    if (!place.pts && _place.pts && _decoder->getFramePeriod(milliseconds)) {
        const std::int64_t period = std::llround(milliseconds * kTicksPerSecond / 1000);
        place.pts = (*_place.pts + period) % kTimestampModulus;
        if (_place.time) place.time = *_place.time + period;
    }
    return place;
}
