#include "core/src/strell/media/RTPUnpacker.h"

#include <utility>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"

namespace quarnel::strell {

namespace {

/// By how much a packet may be late on ordinary networks.
constexpr std::chrono::milliseconds kLongestDelay{100};

bool isTransportStream(codecs::ByteSpan media) {
    using codecs::mpeg2::TransportPacket;
    const std::size_t count = media.size() / TransportPacket::kSize;
    return count > 0 && media.size() % TransportPacket::kSize == 0 &&
           codecs::mpeg2::arePackets(media, 0, count);
}

}  // namespace

bool RTPUnpacker::take(codecs::ByteSpan datagram) {
    if (!_packet.read(datagram.data(), static_cast<unsigned int>(datagram.size()))) return false;
    const codecs::ByteSpan media = _payload.peekContiguous();
    if (!isTransportStream(media)) return false;

    if (std::exchange(_sender, _packet.getSSRC()) != _packet.getSSRC()) {
        while (_window.size() > 0) skipGap();
        _window = {};
    }
    _window.insert(_packet.getSequenceNumber(), media);
    release();
    const auto earliest = protocols::rtp::ReorderWindow::Clock::now() - kLongestDelay;
    while (_window.size() > 0 && _window.getFirstArrival() < earliest) skipGap();
    return true;
}

void RTPUnpacker::release() {
    while (auto media = _window.release()) _ready.push_back(std::move(*media));
}

void RTPUnpacker::skipGap() {
    if (_window.size() == 0) return;
    _window.skipGap();
    release();
}

std::optional<codecs::Bytes> RTPUnpacker::next() {
    if (_ready.empty()) return std::nullopt;
    codecs::Bytes media = std::move(_ready.front());
    _ready.pop_front();
    return media;
}

}  // namespace quarnel::strell
