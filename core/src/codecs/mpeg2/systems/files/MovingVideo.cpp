/*
 * Finds where a transport stream's video changes its PID and presents the file as if it never did.
 * The program tables are sampled at places spread over the file, and a change seen between two of
 * them is narrowed down by bisection to the table that announces it. The resulting stretches,
 * sorted by where they begin, are kept by MovingVideo and copied into a source that exchanges PIDs
 * while it is read. Videos of different tables are matched by PID or else by their place in the
 * list.
 */
#include "core/src/codecs/mpeg2/systems/files/MovingVideo.h"

#include <algorithm>
#include <list>
#include <utility>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"

namespace quarnel::codecs {
namespace {

using namespace mpeg2;
using Stretch = MovingVideo::Stretch;

constexpr std::size_t kPacketSize = TransportPacket::kSize;
/// Tables that are not found in so many bytes are rare.
constexpr std::uint64_t kNearby = 4 << 20;
// Counted over the whole search, not in a row. Stretches found until then are kept.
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
        // The range may begin or end inside a packet. Its PID bytes are still changed if they lie
        // within the range, because the whole packet is seen here; the surplus is cut off
        // afterwards.
        Bytes bytes = _source->read(offset - before, before + length + kPacketSize);
        for (std::size_t at = findPackets(bytes); at + 2 < bytes.size();
             at = findPackets(bytes, at + kPacketSize)) {
            changePID(&bytes[at], offset - before + at);
        }
        // The source may have given less than `before`.
        bytes.erase(bytes.begin(), bytes.begin() + std::min(before, bytes.size()));
        bytes.resize(std::min(bytes.size(), length));
        return bytes;
    }

private:
    /// Exchanges the video's PID for that of another stream, if there is one.
    void changePID(std::uint8_t* packet, std::uint64_t offset) const {
        // The first stretch that begins beyond the offset; the one before it holds the packet.
        // This needs the stretches sorted.
        const auto next = std::ranges::upper_bound(_stretches, offset, {}, &Stretch::begin);
        const std::uint16_t video = next == _stretches.begin() ? _pid : std::prev(next)->pid;
        const std::uint16_t pid = (packet[1] << 8 | packet[2]) & kPIDMask;
        // The two PIDs are swapped, so that a stream that happens to use `_pid` in this stretch
        // moves out of the way instead of mixing with the video. Where there is no video, packets
        // on `_pid` become null packets, but null packets must not become video.
        if (video == _pid || (pid != _pid && (pid != video || pid == kNullPID))) return;
        const std::uint16_t changed = pid == _pid ? video : _pid;
        // The upper three bits of this byte are flags and stay: moving from PID 0x200 to 0x100
        // turns 0x42 0x00 into 0x41 0x00.
        packet[1] = (packet[1] & ~(kPIDMask >> 8)) | changed >> 8;
        packet[2] = changed & 0xFF;
    }

    const std::shared_ptr<ByteSource> _source;
    const std::vector<Stretch> _stretches;
    const unsigned short _pid;
};

struct Listing {
    std::uint64_t offset;  ///< Of the table that completes it.
    VideoList videos;
};

/// The first tables between `from` and `end` whose videos are those sought.
template <class Predicate>
std::optional<Listing> findListing(const std::shared_ptr<ByteSource>& source, std::uint64_t from,
                                   std::uint64_t end, Predicate isSought) {
    constexpr int kMostRepetitions = 16;  // while a listed program has no map
    ChunkReader chunks(source, from, DirectionEnum::FORWARD);
    TransportStreamDecoder decoder;
    decoder.initialize();
    decoder.setProgramNumber(0);  // which has no streams, so that only tables are read
    // Makes the decoder's offsets places in the file, which become the beginnings of stretches.
    decoder.setBaseOffset(chunks.position());
    // `end` is tested between chunks, so tables slightly beyond it may still be found.
    for (int repetitions = 0; chunks.position() < end;) {
        const Bytes bytes = chunks.next().bytes;
        if (bytes.empty()) break;
        decoder.read(bytes.data(), static_cast<unsigned int>(bytes.size()));
        DecodedTypeEnum type{};
        unsigned short pid = 0;
        std::uint64_t offset = 0;
        while (decoder.decode(type, pid, offset) == DecodeStatusEnum::DECODED) {
            repetitions += type == DecodedTypeEnum::PROGRAM_ASSOCIATION_TABLE;
            // Asked after every table, since the decoder gathers them and any one may complete the
            // list. From the 16th association table on, programs without a map are left out.
            const auto videos = listVideos(decoder, repetitions >= kMostRepetitions);
            if (videos && isSought(*videos)) return Listing{offset, *videos};
        }
    }
    return std::nullopt;
}

std::vector<Stretch> findStretches(const std::shared_ptr<ByteSource>& source, unsigned short pid) {
    const auto listingAfter = [&](std::uint64_t place) {
        return findListing(source, place, place + kNearby, [](auto&) { return true; });
    };
    const auto first = listingAfter(0);
    if (!first) return {};
    // The first listing is what later ones are compared with, so a PID that it lacks cannot be
    // followed.
    if (std::ranges::find(first->videos, pid, &ListedVideo::pid) == first->videos.end()) return {};

    std::vector<Stretch> stretches{{0, pid}};
    const auto pidIn = [&](const VideoList& videos) {
        return findSuccessor(pid, first->videos, videos).pid;
    };
    // Compares with the stretch found last, so its answer changes with each one that is added.
    const auto isOther = [&](const VideoList& videos) {
        return pidIn(videos) != stretches.back().pid;
    };
    // The video is known to be still on the last stretch's PID here, while `high` is a place where
    // it may have changed.
    std::uint64_t low = 0;
    int misses = 0;
    for (std::uint64_t part = 1; part < kPlaces && misses < kMostMisses;) {
        std::uint64_t high = source->size() / kPlaces * part;
        // After a change, `low` may already lie beyond this place, which is then passed over
        // without counting as a miss.
        auto next = high > low ? listingAfter(high) : std::nullopt;
        misses += high > low && !next;
        if (!next || !isOther(next->videos)) {
            if (next) low = high;
            ++part;
            continue;
        }
        // In a file of 6400 MiB, places are 100 MiB apart. A change at 130 MiB shows at 200; the
        // middles 150, 125, 137.5, 131.25 and 128.125 then leave 128.125 to 131.25, which is less
        // than kNearby. A middle without tables lowers `high`, so that `low` keeps its meaning.
        while (high - low > kNearby) {
            const std::uint64_t middle = low + (high - low) / 2;
            const auto found = listingAfter(middle);
            (found && !isOther(found->videos) ? low : high) = middle;
        }
        // The new map may come without an association table, so begin where the old one is read.
        next = findListing(source, low, kEndOfFile, isOther);
        if (!next) break;
        stretches.push_back({next->offset, pidIn(next->videos)});
        // `part` stays, so the same place is examined again in case the video moved more than once
        // before it.
        low = next->offset;
    }
    // A lone stretch is the whole file on its own PID, with nothing to exchange.
    if (stretches.size() == 1) stretches.clear();
    return stretches;
}

}  // namespace

VideoList listVideos(const ProgramMapTable& program) {
    constexpr unsigned char kTypes[] = {0x01, 0x02, 0x10, 0x1B};  // MPEG-1, 2, 4 Visual and H.264
    std::list<unsigned short> pids;
    program.getElementaryStreamPIDs(pids);
    VideoList videos;
    for (const unsigned short pid : pids) {
        unsigned char type = 0;
        program.getElementaryStreamType(type, pid);
        if (std::ranges::find(kTypes, type) != std::end(kTypes)) videos.push_back({pid, type});
    }
    return videos;
}

std::optional<VideoList> listVideos(const TransportDemultiplexer& tables, bool acceptsPart) {
    ProgramAssociationTable association;
    if (!tables.get(association) || !association.isComplete()) return std::nullopt;
    std::list<unsigned char> sections;
    association.getSectionNumbers(sections);
    VideoList videos;
    for (const unsigned char section : sections) {
        ProgramAssociationTable::ProgramMap programs;
        association.getProgramMap(programs, section);
        // Program number 0 stands for the network information table, not for a program with a map.
        programs.erase(0);
        for (const auto& [number, pid] : programs) {
            ProgramMapTable program;
            // A map that is announced but not yet in force counts as missing.
            if (tables.get(program, number) && program.getCurrentNextIndicator()) {
                std::ranges::copy(listVideos(program), std::back_inserter(videos));
            } else if (!acceptsPart) {
                return std::nullopt;
            }
        }
    }
    return videos;
}

ListedVideo findSuccessor(unsigned short pid, const VideoList& before, const VideoList& now) {
    if (now.empty()) return {kNullPID, 0};
    const auto same = std::ranges::find(now, pid, &ListedVideo::pid);
    if (same != now.end()) return *same;
    // With {0x100, 0x200} before and {0x300, 0x400} now, 0x200 goes on as 0x400; if there is only
    // 0x300 now, the clamp chooses that. A PID absent from `before` also gets the last video.
    const auto place = std::ranges::find(before, pid, &ListedVideo::pid) - before.begin();
    return now[std::min<std::size_t>(place, now.size() - 1)];
}

std::shared_ptr<ByteSource> MovingVideo::follow(std::shared_ptr<ByteSource> source,
                                                unsigned short pid) {
    const std::uint64_t size = source->size();
    // `_knownSize` is not updated in this case, so small growth adds up: after a search at 6400
    // MiB, the next comes once the file has gained 100 MiB. With stretches, any change of size
    // starts a new search.
    const bool hasGrownLittle =
        _stretches.empty() && size > _knownSize && size - _knownSize < _knownSize / kPlaces;
    if (size != _knownSize && !hasGrownLittle) {
        // The result is remembered by size alone, so an object must be used for one file and one
        // PID.
        _stretches = findStretches(source, pid);
        _knownSize = size;
    }
    if (_stretches.empty()) return source;
    return std::make_shared<MergedSource>(std::move(source), _stretches, pid);
}

}  // namespace quarnel::codecs
