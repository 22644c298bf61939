/*
 * Plays a program stream by splitting it into packets and sending each to the video decoder, the
 * audio decoder or a hook. There is one demultiplexer for each direction, and _direction selects
 * the one that readMedia and decodeMedia use.
 */
#include "quarnel/strell/tools/MPEG2PSClientMediaHandler.h"

namespace quarnel::strell::tools {

using codecs::mpeg2::PESPacket;

MPEG2PSClientMediaHandler::MPEG2PSClientMediaHandler(codecs::VideoDecoder* videoDecoder,
                                                     codecs::AudioDecoder* audioDecoder,
                                                     Image* image, Audio* audio,
                                                     unsigned int imageIndex,
                                                     unsigned int audioIndex)
    : MPEG2ClientMediaHandler("MPEG2PSClientMediaHandler", videoDecoder, audioDecoder, image, audio,
                              imageIndex, audioIndex) {}

MPEG2PSClientMediaHandler::~MPEG2PSClientMediaHandler() {
    // The thread calls this class's overrides and uses its demultiplexers, so it must end before
    // they are destroyed.
    exitThread();
}

bool MPEG2PSClientMediaHandler::initialize() {
    if (!_forward.initialize()) {
        return fail("initialize", "The program stream decoder failed to initialize.");
    }
    if (!_reverse.initialize()) {
        return fail("initialize", "The program reverse stream decoder failed to initialize.");
    }
    return MPEG2ClientMediaHandler::initialize();
}

codecs::mpeg2::ProgramDemultiplexer& MPEG2PSClientMediaHandler::demultiplexer() {
    if (_direction == MediaSource::FORWARD) return _forward;
    return _reverse;
}

bool MPEG2PSClientMediaHandler::readMedia(const unsigned char* data, unsigned int length) {
    return demultiplexer().read(data, length);
}

bool MPEG2PSClientMediaHandler::decodeMedia() {
    PESPacket* packet = nullptr;
    // True means that no packet is ready and more data is needed; false asks the caller to call
    // again.
    if (demultiplexer().decode(packet) != codecs::mpeg2::DecodeStatusEnum::DECODED) return true;
    handlePacket(*packet);
    return false;
}

void MPEG2PSClientMediaHandler::resetDemultiplexers() {
    // Both are reset, so that the one taken up after a change of direction holds no remains of
    // earlier data.
    _forward.reset();
    _reverse.reset();
}

void MPEG2PSClientMediaHandler::handlePacket(PESPacket& packet) {
    if (decodesVideo() && packet.isVideo()) {
        // The hook hears only of video that the decoder accepted, and by then playVideo has reset
        // the payload. The audio hook is called even if playAudio skipped the packet.
        if (playVideo(packet)) onVideoPESPacket(&packet);
    } else if (decodesAudio() && packet.isAudio()) {
        playAudio(packet);
        onAudioPESPacket(&packet);
    } else {
        onOtherPESPacket(&packet);
    }
}

void MPEG2PSClientMediaHandler::onVideoPESPacket(PESPacket*) {}
void MPEG2PSClientMediaHandler::onAudioPESPacket(PESPacket*) {}
void MPEG2PSClientMediaHandler::onOtherPESPacket(PESPacket*) {}

}  // namespace quarnel::strell::tools
