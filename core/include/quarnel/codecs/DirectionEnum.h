#pragma once

namespace quarnel::codecs {

/// The order in which a stream is handed over. In reverse, each chunk keeps its bytes in stream
/// order and ends where the chunk before it began.
enum DirectionEnum : int { FORWARD = 0, REVERSE = 1 };

}  // namespace quarnel::codecs
