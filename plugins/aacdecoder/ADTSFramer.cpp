/*
 * Cuts a byte stream into AAC frames by their headers. `append` drops the bytes already passed and
 * adds new ones; `next` moves `_position` over the rest, by a frame where a header fits and by one
 * byte where none does. A returned frame points into `_bytes`, which the next `append` moves.
 */
#include "plugins/aacdecoder/ADTSFramer.h"

#include "libs/bytes/BitReader.h"

namespace quarnel::plugins {
namespace {

constexpr std::size_t kHeaderLength = 7;

struct Header {
    unsigned int sampleRate;
    std::size_t frameLength;
};

// ISO/IEC 14496-3 clause 1.A.2.2.
std::optional<Header> readHeader(ByteSpan bytes) {
    bytes::BitReader bits(bytes);
    if (bits.read(12) != 0xFFF) return std::nullopt;
    bits.skip(1);
    const unsigned int layer = bits.read(2);
    bits.skip(1 + 2);
    const unsigned int rateIndex = bits.read(4);
    bits.skip(1 + 3 + 4);
    const std::size_t length = bits.read(13);
    // A length of 0 would pass the check in `next` against itself and leave the position where it
    // was for ever.
    if (layer != 0 || rateIndex >= std::size(kAACSampleRates) || length <= kHeaderLength) {
        return std::nullopt;
    }
    return Header{kAACSampleRates[rateIndex], length};
}

}  // namespace

void ADTSFramer::append(ByteSpan chunk) {
    _bytes.erase(_bytes.begin(), _bytes.begin() + _position);
    _position = 0;
    plugins::append(_bytes, chunk);
}

std::optional<AACFrame> ADTSFramer::next() {
    for (; _position + kHeaderLength <= _bytes.size(); ++_position, _inStep = false) {
        const ByteSpan rest = ByteSpan(_bytes).subspan(_position);
        const std::optional<Header> header = readHeader(rest);
        if (!header) continue;
        if (header->frameLength > rest.size()) break;

        // Noise can look like a header, so the first frame must end with the input or at another.
        if (const ByteSpan after = rest.subspan(header->frameLength); !_inStep && !after.empty()) {
            // If 303 bytes are there and the first frame takes 300, the 3 left cannot show a
            // header, so the position stays and a later call tries again.
            if (after.size() < kHeaderLength) break;
            if (!readHeader(after)) continue;
        }
        _position += header->frameLength;
        _inStep = true;
        return AACFrame{rest.first(header->frameLength), header->sampleRate};
    }
    return std::nullopt;
}

}  // namespace quarnel::plugins
