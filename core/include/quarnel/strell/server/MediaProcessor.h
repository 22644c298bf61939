#pragma once

#include <functional>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"
#include "quarnel/strell/protocol/CommandHandler.h"
#include "quarnel/strell/protocol/Event.h"
#include "quarnel/strell/protocol/MediaSource.h"
#include "quarnel/strell/protocol/Playback.h"

namespace quarnel::strell {

class AnnotationDeliverer;

/// Turns the bytes of an archive into those that one client conduit or channel is sent. After
/// `initialize`, all calls come from the thread of that delivery.
class QUARNEL_API MediaProcessor : public CommandHandler {
public:
    /// The deliverers are borrowed; a single null one is left out.
    explicit MediaProcessor(AnnotationDeliverer* deliverer = nullptr);
    explicit MediaProcessor(const std::vector<AnnotationDeliverer*>& deliverers);

    virtual bool initialize() { return true; }
    /// Takes `lengthRead` bytes, in reverse off the end of `data`, and appends what is to be sent
    /// to `output`. The rest is offered again. `offset` is how far the archive has been read: the
    /// end of `data`, and in reverse its start. `mediaByteRate`, in bytes per second, paces the
    /// delivery unless it is 0.
    virtual void processMedia(const unsigned char* data, unsigned int length,
                              unsigned long long offset, unsigned int& lengthRead, Buffer& output,
                              unsigned int& mediaByteRate) = 0;
    virtual unsigned int getMediaDeliveryThreadStackSize() { return 16384; }

    /// The delivery begins anew: forwards, and at `SPEED_1X`.
    virtual void acquiredArchive(ArchiveInformation&, ArchiveDeliveryProtocolEnum) {}
    /// The server never calls this one.
    virtual void closedServerMediaSource() {}
    virtual void mediaAcquisitionDirectionSet(MediaSource::DirectionEnum) {}
    virtual void playbackSpeedSet(PlaybackSpeedEnum) {}
    virtual void mediaAcquisitionStarted() {}
    virtual void mediaAcquisitionStopped() {}

    /// Of the client conduit; 0 for a channel.
    unsigned int getConduitNumber() const { return _conduitNumber; }
    unsigned int getNumberOfAnnotationDeliverers() const;
    /// Null when there is no such deliverer.
    AnnotationDeliverer* getAnnotationDeliverer(unsigned int index) const;

protected:
    /// Appends what was held back, now that a forward delivery has come to the archive's end. An
    /// archive that grows can still be delivered on from there.
    virtual void finishMedia(Buffer& /*output*/) {}
    /// Sends a copy to this delivery's client alone; false when there is no client.
    bool sendEvent(Event& event);

private:
    friend class MediaDeliveryThread;

    void setProperties(unsigned int conduitNumber, std::function<void(Event&)> sendToClient);

    std::vector<AnnotationDeliverer*> _deliverers;
    unsigned int _conduitNumber = 0;
    std::function<void(Event&)> _sendToClient;
};

}  // namespace quarnel::strell
