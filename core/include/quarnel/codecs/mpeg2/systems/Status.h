#pragma once

namespace quarnel::codecs::mpeg2 {

/// The answer of a packet or table that reads itself.
enum class ReadStatusEnum { COMPLETE = 0, NEED_MORE_DATA = 1, MALFORMED = 2 };

/// The answer of a demultiplexer's `decode`.
enum DecodeStatusEnum {
    DECODED = 0,
    NEED_MORE_DATA = 2,
    NEED_PACKET = 3,  ///< No packet of the pool is free. Nothing is lost: `add` one and go on.
};

/// What a transport stream demultiplexer has decoded.
enum DecodedTypeEnum {
    PROGRAM_ASSOCIATION_TABLE = 0,
    PROGRAM_MAP_TABLE = 1,
    ADAPTATION_FIELD = 2,
    PES_PACKET = 3,
};

}  // namespace quarnel::codecs::mpeg2
