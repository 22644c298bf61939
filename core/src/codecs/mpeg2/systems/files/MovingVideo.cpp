#include "core/src/codecs/mpeg2/systems/files/MovingVideo.h"

#include <algorithm>
#include <utility>

#include "core/src/codecs/mpeg2/systems/files/PacketReader.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"

namespace quarnel::codecs {
namespace {

using namespace mpeg2;
using enum DirectionEnum;

constexpr std::size_t kPacketSize = TransportPacket::kSize;
constexpr auto kContainer = SystemUtilities::TRANSPORT_STREAM;
/// A video that is not seen in so many bytes has ended.
constexpr std::uint64_t kNearby = 4 << 20;
constexpr std::uint64_t kPlaces = 16;

/// A source whose packets have their PID changed where it is one of several.
class MergedSource final : public ByteSource {
public:
    MergedSource(std::shared_ptr<ByteSource> source, std::vector<unsigned short> pids,
                 unsigned short pid)
        : _source(std::move(source)), _pids(std::move(pids)), _pid(pid) {}

    bool isOpen() const override { return _source->isOpen(); }
    std::uint64_t size() const override { return _source->size(); }

    Bytes read(std::uint64_t offset, std::size_t length) override {
        // With a packet more on either side, the first and the last can be told.
        const std::size_t before = std::min<std::uint64_t>(offset, kPacketSize);
        Bytes bytes = _source->read(offset - before, before + length + kPacketSize);
        const auto isSync = [&](std::size_t at) {
            return at >= bytes.size() || bytes[at] == TransportPacket::kSyncByte;
        };
        for (std::size_t at = 0; at + 2 < bytes.size();) {
            if (isSync(at) && isSync(at + kPacketSize)) {
                changePID(&bytes[at]);
                at += kPacketSize;
            } else {
                ++at;
            }
        }
        bytes.erase(bytes.begin(), bytes.begin() + std::min(before, bytes.size()));
        bytes.resize(std::min(bytes.size(), length));
        return bytes;
    }

private:
    void changePID(std::uint8_t* packet) const {
        const std::uint16_t pid = (packet[1] << 8 | packet[2]) & kPIDMask;
        if (std::ranges::find(_pids, pid) == _pids.end()) return;
        packet[1] = (packet[1] & ~(kPIDMask >> 8)) | _pid >> 8;
        packet[2] = _pid & 0xFF;
    }

    const std::shared_ptr<ByteSource> _source;
    const std::vector<unsigned short> _pids;
    const unsigned short _pid;
};

std::shared_ptr<ByteSource> merge(std::shared_ptr<ByteSource> source,
                                  const std::vector<unsigned short>& pids, unsigned short pid) {
    if (pids.empty()) return source;
    return std::make_shared<MergedSource>(std::move(source), pids, pid);
}

/// The offset of the first packet of a video from there on.
std::optional<std::uint64_t> find(const std::shared_ptr<ByteSource>& source, unsigned short pid,
                                  std::uint64_t from, DirectionEnum direction = FORWARD) {
    PacketReader packets(source, {kContainer, pid}, from, direction);
    return packets.next(kNearby) ? std::optional(packets.offset()) : std::nullopt;
}

/// The offset of the last packet of a video between two places.
std::optional<std::uint64_t> findEnd(const std::shared_ptr<ByteSource>& source, unsigned short pid,
                                     std::uint64_t low, std::uint64_t high) {
    std::optional<std::uint64_t> last;
    while (high - low > kPacketSize) {
        const std::uint64_t middle = low + (high - low) / 2;
        const auto found = find(source, pid, middle);
        if (found && *found < high) {
            last = found;
            low = std::max(middle, *found);
        } else {
            high = middle;
        }
    }
    return last;
}

/// The PID of a video that follows the last packet of another and does not run beside it.
std::optional<unsigned short> findSuccessor(const std::shared_ptr<ByteSource>& source,
                                            unsigned short pid, std::uint64_t lastOffset) {
    PacketReader after(source, {kContainer, {}}, lastOffset + kPacketSize, FORWARD);
    if (!after.next(kNearby) || after.pid() == pid) return std::nullopt;
    const unsigned short successor = *after.pid();
    const auto back = find(source, pid, after.offset());
    const bool runsBeside =
        find(source, successor, lastOffset, REVERSE) || (back && find(source, successor, *back));
    return runsBeside ? std::nullopt : std::optional(successor);
}

}  // namespace

std::shared_ptr<ByteSource> MovingVideo::follow(std::shared_ptr<ByteSource> source,
                                                unsigned short pid) {
    if (std::exchange(_knownSize, source->size()) != source->size()) findOthers(source, pid);
    return merge(std::move(source), _others, pid);
}

// Looks at a few places, so that one may be overlooked that takes up little of the file.
void MovingVideo::findOthers(const std::shared_ptr<ByteSource>& source, unsigned short pid) {
    const std::uint64_t step = source->size() / kPlaces;
    for (std::uint64_t place = 1; place <= kPlaces; ++place) {
        const auto merged = merge(source, _others, pid);
        const bool isLast = place == kPlaces;
        const std::uint64_t at = isLast ? source->size() : place * step;
        PacketReader video(merged, {kContainer, {}}, at, isLast ? REVERSE : FORWARD);
        if (!video.next(kNearby) || video.pid() == pid) continue;
        const auto end = findEnd(merged, pid, (place - 1) * step, at);
        const auto successor = end ? findSuccessor(merged, pid, *end) : std::nullopt;
        if (!successor) return;  // It runs beside.
        _others.push_back(*successor);
        --place;
    }
}

}  // namespace quarnel::codecs
