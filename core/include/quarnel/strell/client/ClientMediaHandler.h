#pragma once

#include <atomic>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/client/ClientConduit.h"
#include "quarnel/strell/protocol/CommandHandler.h"

namespace quarnel::strell {

/// Receives the media of one client conduit. After `initialize`, the media operations are called
/// on that conduit's thread.
class QUARNEL_API ClientMediaHandler : public CommandHandler {
public:
    /// Called when the conduit is attached; false refuses that.
    virtual bool initialize() { return true; }
    /// Takes `lengthRead` bytes, in reverse off the end of `data`. The rest is offered again,
    /// except after `endOfMedia`. `length` is 0 while the source has nothing, and over UDP may
    /// exceed the acquisition buffer's. False stops the acquisition with an event.
    virtual bool receiveMedia(const unsigned char* data, unsigned int length,
                              unsigned int& lengthRead, bool endOfMedia) = 0;
    virtual unsigned int getMediaAcquisitionThreadStackSize() { return 16384; }

    /// False refuses the source, which begins forwards and at `SPEED_1X`. The conduit calls the
    /// second form, which calls the first.
    virtual bool mediaSourceSet(bool managesTiming);
    virtual bool mediaSourceSet(const MediaSource& source);
    /// Likewise.
    virtual void mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction);
    virtual void mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction,
                                              unsigned long long offset);
    virtual void playbackSpeedSet(ClientConduit::PlaybackSpeedEnum speed);
    virtual void mediaAcquisitionStarted() {}
    /// Also called for each new source, and when the conduit is detached.
    virtual void mediaAcquisitionStopped() {}

    /// The bytes that were taken but are not yet shown. Called from any thread.
    virtual unsigned long long getOffsetAdjustment() { return 0; }

    /// 0 and empty while detached.
    unsigned int getConduitNumber() const;
    std::string getServiceID() const;

protected:
    /// Null while detached.
    ClientConduit* getConduit() const { return _conduit; }
    /// Sends a copy to the client's `EventListener`.
    bool sendEvent(Event& event);
    /// Each tells the media listeners of the conduit's configuration.
    void mediaUpdated(unsigned int index);
    void endOfMedia();
    /// The conduit is being detached: the handler's own threads must have done with it on return.
    virtual void conduitDetaching() {}
    /// Whether the caller runs on a thread that the public operations may wait for. The conduit
    /// refuses to be steered from there.
    virtual bool isOnOwnThread() const { return false; }

private:
    friend class ClientConfiguration;
    friend class ClientMediaAcquisitionThread;

    bool attach(ClientConduit* conduit);
    void detach();

    std::atomic<ClientConduit*> _conduit = nullptr;
};

}  // namespace quarnel::strell
