#pragma once

#include <memory>
#include <span>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/server/MediaProcessor.h"

namespace quarnel::strell::tools {

/// Delivers an archived transport stream at its own pace, from its first whole packet on, and
/// answers `MPEG2TSControl`.
///
/// The media of each annotation deliverer is added on that deliverer's PID, which the stream must
/// not use itself, and announced as "KLVA" in the map of the first program. A block of media comes
/// as private PES packets of up to 60,000 bytes; the first has the data alignment indicator.
class QUARNEL_API MPEG2TSMediaProcessor : public MediaProcessor {
public:
    /// The deliverers are borrowed.
    explicit MPEG2TSMediaProcessor(AnnotationDeliverer* deliverer = nullptr,
                                   unsigned short annotationPID = 0);
    MPEG2TSMediaProcessor(const std::vector<AnnotationDeliverer*>& deliverers,
                          const std::vector<unsigned short>& annotationPIDs);
    ~MPEG2TSMediaProcessor() override;

    /// Which video's pictures set the pace where no program clock does. With autodetection, as at
    /// first, it is the first one.
    void enableVideoAutodetection();
    void disableVideoAutodetection(unsigned short pid);

    void receiveCommand(Command& command) override;
    bool initialize() override;
    void processMedia(const unsigned char* data, unsigned int length, unsigned long long offset,
                      unsigned int& lengthRead, Buffer& output,
                      unsigned int& mediaByteRate) override;
    unsigned int getMediaDeliveryThreadStackSize() override { return 65536; }

    void acquiredArchive(ArchiveInformation& archive,
                         ArchiveDeliveryProtocolEnum protocol) override;
    void mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction) override;
    void playbackSpeedSet(PlaybackSpeedEnum speed) override;
    void mediaAcquisitionStarted() override;

protected:
    MediaSource::DirectionEnum getDirection() const { return _direction; }
    void finishMedia(Buffer& output) override;

private:
    struct Parts;

    void readTables(std::span<const unsigned char> bytes);

    const std::unique_ptr<Parts> _parts;
    bool _initialized = false;
    MediaSource::DirectionEnum _direction = MediaSource::FORWARD;
    unsigned long long _offset = 0;
    unsigned int _carried = 0;  ///< The bytes of the last block that will be offered again.
    std::vector<unsigned char> _partOfPacket;  ///< Left over, as at the end of a cut file.
    std::size_t _finished = 0;  ///< The bytes of that which have gone out all the same.
    bool _atStart = false;
};

}  // namespace quarnel::strell::tools
