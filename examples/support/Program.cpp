#include "Program.h"

#include <quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h>
#include <quarnel/codecs/mpeg2/systems/ProgramMapTable.h>

#include <cstdlib>
#include <list>
#include <stdexcept>
#include <string_view>

#include "TransportFile.h"

using namespace quarnel::codecs::mpeg2;
using namespace std::literals;

namespace {

/// How far into the file the tables are looked for.
constexpr std::uint64_t kSearchedBytes = 64 << 20;

/// ISO/IEC 13818-1 table 2-34. The MPEG-2 decoder also plays MPEG-1.
std::optional<Codec> codecOfStreamType(unsigned char type) {
    if (type == 0x01 || type == 0x02) return Codec::MPEG2;
    if (type == 0x1B) return Codec::H264;
    return std::nullopt;
}

/// The program in which the tables list `pid` as a video that can be played.
std::optional<Program> lookUp(const TransportStreamDecoder& tables, unsigned short pid) {
    ProgramAssociationTable association;
    ProgramAssociationTable::ProgramMap programs;
    if (!tables.get(association) || !association.getProgramMap(programs, 0)) return std::nullopt;
    programs.erase(0);  // the network information

    for (const auto& [number, mapPID] : programs) {
        ProgramMapTable map;
        unsigned char type = 0;
        if (!tables.get(map, number) || !map.getElementaryStreamType(type, pid)) continue;
        const auto codec = codecOfStreamType(type);
        if (!codec) continue;

        Program program{pid, *codec};
        if (std::list<unsigned short> pids; programs.size() > 1) {
            map.getElementaryStreamPIDs(pids);
            program.pids.emplace(pids.begin(), pids.end());
        }
        return program;
    }
    return std::nullopt;
}

unsigned short parsePID(const std::string& text) {
    constexpr unsigned long kHighestPID = 0x1FFF;
    char* end = nullptr;
    const unsigned long pid = std::strtoul(text.c_str(), &end, 0);  // decimal or 0x...
    if (*end != 0 || pid > kHighestPID) throw std::runtime_error(text + ": not a PID");
    return pid;
}

Program findVideo(const std::string& path) {
    TransportFile file(path);
    std::optional<Program> guess;  // for a file whose tables are lost
    bool hasPackets = false;
    for (auto packet = file.next(); packet && packet->offset < kSearchedBytes;
         packet = file.next()) {
        hasPackets = true;
        if (!packet->pes->isVideo() || !packet->pts()) continue;
        if (const auto program = lookUp(file.tables(), packet->pid)) return *program;
        if (const auto codec = codecOfPayload(packet->payload()); codec && !guess) {
            guess = {packet->pid, *codec};
        }
    }
    if (guess) return *guess;
    throw std::runtime_error(path + (hasPackets ? ": holds no MPEG-2 or H.264 video"
                                                : ": not an MPEG transport stream"));
}

}  // namespace

std::optional<Codec> codecOfPayload(const quarnel::Buffer& payload) {
    std::string start;
    payload.peek(start, 5);
    if (start.starts_with("\0\0\1\xB3"sv)) return Codec::MPEG2;
    if (start == "\0\0\0\1\x09"sv) return Codec::H264;
    return std::nullopt;
}

Program findProgram(const std::string& path, const std::string& metadataPID) {
    Program program = findVideo(path);
    if (!metadataPID.empty()) program.metadataPID = parsePID(metadataPID);
    return program;
}
