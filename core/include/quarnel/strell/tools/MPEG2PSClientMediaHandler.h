#pragma once

#include "quarnel/Export.h"
#include "quarnel/codecs/mpeg2/systems/ProgramReverseStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/ProgramStreamDecoder.h"
#include "quarnel/strell/tools/MPEG2ClientMediaHandler.h"

namespace quarnel::strell::tools {

/// Plays an MPEG-2 program stream. The packets that the hooks get last only for the call.
class QUARNEL_API MPEG2PSClientMediaHandler : public MPEG2ClientMediaHandler {
public:
    /// All pointers are borrowed and may be null.
    MPEG2PSClientMediaHandler(codecs::VideoDecoder* videoDecoder,
                              codecs::AudioDecoder* audioDecoder, Image* image, Audio* audio,
                              unsigned int imageIndex = 0, unsigned int audioIndex = 1);
    ~MPEG2PSClientMediaHandler() override;

    bool readMedia(const unsigned char* data, unsigned int length) override;
    bool initialize() override;

protected:
    /// These two follow the decoding of the packet.
    virtual void onVideoPESPacket(codecs::mpeg2::PESPacket* packet);
    virtual void onAudioPESPacket(codecs::mpeg2::PESPacket* packet);
    virtual void onOtherPESPacket(codecs::mpeg2::PESPacket* packet);

private:
    bool decodeMedia() override;
    void resetDemultiplexers() override;
    codecs::mpeg2::ProgramDemultiplexer& demultiplexer();
    void handlePacket(codecs::mpeg2::PESPacket& packet);

    codecs::mpeg2::ProgramStreamDecoder _forward;
    codecs::mpeg2::ProgramReverseStreamDecoder _reverse;
};

}  // namespace quarnel::strell::tools
