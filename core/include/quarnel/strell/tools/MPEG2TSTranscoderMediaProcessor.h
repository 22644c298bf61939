#pragma once

#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/codecs/VideoTranscoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamTranscoder.h"
#include "quarnel/strell/tools/MPEG2TSMediaProcessor.h"

namespace quarnel::strell::tools {

/// Encodes the video of a delivery anew while an `MPEG2TSTranscoderControl` has switched that on.
/// The stream then holds PES packets alone, without tables, and stands still in reverse.
class QUARNEL_API MPEG2TSTranscoderMediaProcessor : public MPEG2TSMediaProcessor {
public:
    /// The codecs and the deliverer are borrowed. Pictures are brought to `size`, if there is one.
    MPEG2TSTranscoderMediaProcessor(codecs::VideoDecoder* decoder, codecs::VideoEncoder* encoder,
                                    const Size& size, AnnotationDeliverer* deliverer = nullptr,
                                    unsigned int annotationPID = 0);
    MPEG2TSTranscoderMediaProcessor(codecs::VideoDecoder* decoder, codecs::VideoEncoder* encoder,
                                    AnnotationDeliverer* deliverer = nullptr,
                                    unsigned int annotationPID = 0);

    codecs::VideoDecoder* getVideoDecoder() const { return _video.getVideoDecoder(); }
    codecs::VideoEncoder* getVideoEncoder() const { return _video.getVideoEncoder(); }

    void receiveCommand(Command& command) override;
    bool initialize() override;
    void processMedia(const unsigned char* data, unsigned int length, unsigned long long offset,
                      unsigned int& lengthRead, Buffer& output,
                      unsigned int& mediaByteRate) override;
    void acquiredArchive(ArchiveInformation& archive,
                         ArchiveDeliveryProtocolEnum protocol) override;
    void mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction) override;

protected:
    void finishMedia(Buffer& output) override;

private:
    /// Each gives the reason, where it fails.
    std::optional<std::string> initializeCodecs();
    std::optional<std::string> setTranscoding(bool enabled);

    codecs::VideoTranscoder _video;
    codecs::mpeg2::TransportStreamTranscoder _transcoder{&_video};
    bool _transcoding = false;
    bool _hasReportedFailure = false;
    Buffer _annotated{16384};
};

}  // namespace quarnel::strell::tools
