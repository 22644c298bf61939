#pragma once

#include <list>
#include <memory>

#include "quarnel/Export.h"
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"
#include "quarnel/strell/tools/MPEG2ClientMediaHandler.h"

namespace quarnel::strell::tools {

/// Plays an MPEG-2 transport stream. A subclass gets at metadata and annotations through the hooks,
/// whose packets last only for the call. Video comes in one for each transport packet. PIDs are
/// chosen while nothing plays, or from a hook.
class QUARNEL_API MPEG2TSClientMediaHandler : public MPEG2ClientMediaHandler {
public:
    /// All pointers are borrowed and may be null.
    MPEG2TSClientMediaHandler(codecs::VideoDecoder* videoDecoder,
                              codecs::AudioDecoder* audioDecoder, Image* image, Audio* audio,
                              unsigned int imageIndex = 0, unsigned int audioIndex = 1);
    ~MPEG2TSClientMediaHandler() override;

    /// With autodetection, as at first, the first stream of each kind is played.
    void enableVideoAutodetection();
    void disableVideoAutodetection(unsigned short pid);
    void enableAudioAutodetection();
    void disableAudioAutodetection(unsigned short pid);
    /// False while it is not known.
    bool getVideoPID(unsigned short& pid) const;
    bool getAudioPID(unsigned short& pid) const;

    /// The streams that go to `onOtherPID`, whatever their kind.
    void getOtherPIDs(std::list<unsigned short>& pids) const { pids = _otherPIDs; }
    void setOtherPIDs(const std::list<unsigned short>& pids) { _otherPIDs = pids; }
    /// The streams that are dropped.
    void getIgnoredPIDs(std::list<unsigned short>& pids) const { pids = _ignoredPIDs; }
    void setIgnoredPIDs(const std::list<unsigned short>& pids);

    using MPEG2ClientMediaHandler::getMediaAcquisitionDirection;
    bool readMedia(const unsigned char* data, unsigned int length) override;

    bool initialize() override;
    using MPEG2ClientMediaHandler::mediaSourceSet;
    bool mediaSourceSet(bool managesTiming) override;

protected:
    virtual void onOtherPID(codecs::mpeg2::PESPacket* packet, unsigned short pid);
    /// These two follow the decoding of the packet.
    virtual void onVideoPID(codecs::mpeg2::PESPacket* packet);
    virtual void onAudioPID(codecs::mpeg2::PESPacket* packet);
    /// Gets every packet that none of the above gets.
    virtual void onOtherPESPacket(codecs::mpeg2::PESPacket* packet, unsigned short pid);
    virtual void onProgramAssociationTable(codecs::mpeg2::ProgramAssociationTable& table);
    virtual void onProgramMapTable(codecs::mpeg2::ProgramMapTable& table);

private:
    struct Streams;

    bool decodeMedia() override;
    void resetDemultiplexers() override;
    void handlePacket(codecs::mpeg2::PESPacket& packet, unsigned short pid);
    void handleMap(codecs::mpeg2::ProgramMapTable& table);

    const std::unique_ptr<Streams> _streams;
    std::list<unsigned short> _otherPIDs;
    std::list<unsigned short> _ignoredPIDs;
};

}  // namespace quarnel::strell::tools
