#pragma once

#include <quarnel/base/Buffer.h>

#include <optional>
#include <set>
#include <string>

enum class Codec { MPEG2, H264 };

/// The video that is to be played, and the streams that go with it.
struct Program {
    unsigned short videoPID = 0;
    Codec codec = Codec::MPEG2;
    /// Only given when the file has other programs, whose metadata is not this video's.
    std::optional<std::set<unsigned short>> pids = {};
    /// The sensor that was asked for, if any.
    std::optional<unsigned short> metadataPID = {};

    bool includes(unsigned short pid) const {
        return !pids || pids->contains(pid) || pid == metadataPID;
    }
};

/// Recognises a packet that opens with a sequence header or an access unit delimiter.
std::optional<Codec> codecOfPayload(const quarnel::Buffer& payload);

/// The program of the earliest MPEG-2 or H.264 video in a file. Throws when there is none.
/// `metadataPID` is what the user has asked for, as text, or empty.
Program findProgram(const std::string& path, const std::string& metadataPID = {});
