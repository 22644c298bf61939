#include "core/src/codecs/mpeg2/systems/files/MovingVideo.h"

#include <algorithm>
#include <list>
#include <map>
#include <utility>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"

namespace quarnel::codecs {
namespace {

using namespace mpeg2;
using Stretch = MovingVideo::Stretch;
using PIDs = std::vector<unsigned short>;

constexpr std::size_t kPacketSize = TransportPacket::kSize;
/// Tables that are not found in so many bytes are rare.
constexpr std::uint64_t kNearby = 4 << 20;
constexpr int kMostMisses = 8;
/// Of the file are looked at, so that a stretch may be overlooked that is shorter than their
/// distance.
constexpr std::uint64_t kPlaces = 64;

/// A source in which the video is on the same PID throughout.
class MergedSource final : public ByteSource {
public:
    MergedSource(std::shared_ptr<ByteSource> source, std::vector<Stretch> stretches,
                 unsigned short pid)
        : _source(std::move(source)), _stretches(std::move(stretches)), _pid(pid) {}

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
                changePID(&bytes[at], offset - before + at);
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
    /// Exchanges the video's PID for that of another stream, if there is one.
    void changePID(std::uint8_t* packet, std::uint64_t offset) const {
        const auto next = std::ranges::upper_bound(_stretches, offset, {}, &Stretch::begin);
        const std::uint16_t video = next == _stretches.begin() ? _pid : std::prev(next)->pid;
        const std::uint16_t pid = (packet[1] << 8 | packet[2]) & kPIDMask;
        if (video == _pid || (pid != _pid && (pid != video || pid == kNullPID))) return;
        const std::uint16_t changed = pid == _pid ? video : _pid;
        packet[1] = (packet[1] & ~(kPIDMask >> 8)) | changed >> 8;
        packet[2] = changed & 0xFF;
    }

    const std::shared_ptr<ByteSource> _source;
    const std::vector<Stretch> _stretches;
    const unsigned short _pid;
};

/// What the tables that follow a place tell.
struct Listing {
    std::uint64_t offset;  ///< Of the first table.
    PIDs videos;           ///< By program.
};

/// ISO/IEC 13818-1 table 2-34: MPEG-1, MPEG-2, MPEG-4 Visual and H.264.
bool isVideo(unsigned char streamType) {
    constexpr unsigned char kTypes[] = {0x01, 0x02, 0x10, 0x1B};
    return std::ranges::find(kTypes, streamType) != std::end(kTypes);
}

PIDs videosOf(const ProgramMapTable& program) {
    std::list<unsigned short> pids;
    program.getElementaryStreamPIDs(pids);
    std::erase_if(pids, [&](unsigned short pid) {
        unsigned char type = 0;
        return !program.getElementaryStreamType(type, pid) || !isVideo(type);
    });
    return {pids.begin(), pids.end()};
}

/// The numbers of the programs that an association table lists.
std::size_t countPrograms(const ProgramAssociationTable& association) {
    std::list<unsigned char> sections;
    association.getSectionNumbers(sections);
    std::size_t count = 0;
    for (const unsigned char section : sections) {
        ProgramAssociationTable::ProgramMap programs;
        association.getProgramMap(programs, section);
        count += programs.size() - programs.count(0);
    }
    return count;
}

std::optional<Listing> findListing(const std::shared_ptr<ByteSource>& source, std::uint64_t from) {
    constexpr int kMostRepetitions = 16;  // while a listed program has no map
    ChunkReader chunks(source, from, DirectionEnum::FORWARD);
    TransportStreamDecoder decoder;
    decoder.initialize();
    decoder.setProgramNumber(0);  // which has no streams, so that only tables are read
    decoder.setBaseOffset(chunks.position());
    std::optional<std::uint64_t> first;
    std::size_t programs = 0;
    std::map<unsigned short, PIDs> videos;
    for (int repetitions = 0; chunks.position() < from + kNearby;) {
        const Bytes bytes = chunks.next().bytes;
        if (bytes.empty()) break;
        decoder.read(bytes.data(), static_cast<unsigned int>(bytes.size()));
        DecodedTypeEnum type{};
        unsigned short pid = 0;
        std::uint64_t offset = 0;
        while (decoder.decode(type, pid, offset) == DecodeStatusEnum::DECODED) {
            unsigned short number = 0;
            if (type == DecodedTypeEnum::PROGRAM_ASSOCIATION_TABLE) {
                ProgramAssociationTable association;
                if (decoder.get(association)) programs = countPrograms(association);
                if (!first) first = offset;
                ++repetitions;
            } else if (ProgramMapTable program;
                       first && type == DecodedTypeEnum::PROGRAM_MAP_TABLE &&
                       decoder.getProgramNumber(number, pid) && decoder.get(program, number) &&
                       program.getCurrentNextIndicator()) {
                videos[number] = videosOf(program);
            }
            const bool isWhole = !videos.empty() && videos.size() >= programs;
            if (!isWhole && repetitions < kMostRepetitions) continue;
            Listing listing{*first, {}};
            for (const auto& [program, pids] : videos) {
                listing.videos.insert(listing.videos.end(), pids.begin(), pids.end());
            }
            return listing;
        }
    }
    return std::nullopt;
}

std::vector<Stretch> findStretches(const std::shared_ptr<ByteSource>& source, unsigned short pid) {
    const auto first = findListing(source, 0);
    if (!first) return {};
    const auto place = std::ranges::find(first->videos, pid) - first->videos.begin();
    if (static_cast<std::size_t>(place) == first->videos.size()) return {};
    const auto videoOf = [&](const PIDs& videos) {
        if (videos.empty()) return kNullPID;
        const bool isListed = std::ranges::find(videos, pid) != videos.end();
        return isListed ? pid : videos[std::min<std::size_t>(place, videos.size() - 1)];
    };

    std::vector<Stretch> stretches{{0, pid}};
    std::uint64_t low = first->offset;
    int misses = 0;
    for (std::uint64_t part = 1; part < kPlaces && misses < kMostMisses;) {
        std::uint64_t high = source->size() / kPlaces * part;
        auto next = high > low ? findListing(source, high) : std::nullopt;
        misses += high > low && !next;
        if (!next || videoOf(next->videos) == stretches.back().pid) {
            if (next) low = high;
            ++part;
            continue;
        }
        while (high > low + 1) {
            const std::uint64_t middle = low + (high - low) / 2;
            const auto found = findListing(source, middle);
            if (found && videoOf(found->videos) == stretches.back().pid) {
                low = std::max(middle, std::min(found->offset, high - 1));
            } else {
                high = middle;
                if (found) next = found;
            }
        }
        stretches.push_back({next->offset, videoOf(next->videos)});
        low = next->offset;
    }
    if (stretches.size() == 1) stretches.clear();
    return stretches;
}

}  // namespace

std::shared_ptr<ByteSource> MovingVideo::follow(std::shared_ptr<ByteSource> source,
                                                unsigned short pid) {
    const std::uint64_t size = source->size();
    const bool hasGrownLittle =
        _stretches.empty() && size > _knownSize && size - _knownSize < _knownSize / kPlaces;
    if (size != _knownSize && !hasGrownLittle) {
        _stretches = findStretches(source, pid);
        _knownSize = size;
    }
    if (_stretches.empty()) return source;
    return std::make_shared<MergedSource>(std::move(source), _stretches, pid);
}

}  // namespace quarnel::codecs
