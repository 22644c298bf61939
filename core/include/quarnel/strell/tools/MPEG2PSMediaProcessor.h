/*
 * Puts the bytes of an archived program stream into an output buffer and reports a byte rate with
 * them. It holds a decoder for each direction, a rate estimator and the present direction, all of
 * which last from one call to the next. Separate callbacks announce the archive, the direction,
 * the speed and the start of acquisition.
 */
#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/codecs/mpeg2/systems/ProgramReverseStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/ProgramStreamDecoder.h"
#include "quarnel/strell/server/MediaProcessor.h"

namespace quarnel::strell::tools {

class ByteRateEstimator;

/// Delivers an archived program stream unchanged, at its own pace.
class QUARNEL_API MPEG2PSMediaProcessor : public MediaProcessor {
public:
    MPEG2PSMediaProcessor();
    // Defined out of line because the unique_ptr member must delete a ByteRateEstimator, which is
    // only declared in this header.
    ~MPEG2PSMediaProcessor() override;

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

private:
    void updateState(const unsigned char* data, unsigned int length);

    codecs::mpeg2::ProgramStreamDecoder _decoder;
    codecs::mpeg2::ProgramReverseStreamDecoder _reverseDecoder;
    const std::unique_ptr<ByteRateEstimator> _rate;
    MediaSource::DirectionEnum _direction = MediaSource::FORWARD;
};

}  // namespace quarnel::strell::tools
