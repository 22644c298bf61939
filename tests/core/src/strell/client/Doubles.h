#pragma once

#include <atomic>
#include <climits>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "quarnel/strell/client/ClientMediaHandler.h"
#include "quarnel/strell/client/Control.h"
#include "quarnel/strell/client/EventListener.h"
#include "tests/support/Files.h"

// What an application would bring to a client.
namespace quarnel::test {

/// Gathers media in media order, whichever way it comes. Echoes the payload of any command.
class Collector : public strell::ClientMediaHandler {
public:
    /// What has come since the last call.
    Bytes take();
    std::size_t size() const;

    /// Bytes are taken in whole packets, and no more than `limit` in all.
    std::atomic<unsigned int> packetLength = 1;
    std::atomic<std::size_t> limit = SIZE_MAX;
    /// Runs before each delivery, which false refuses. Set it while nothing is acquired.
    std::function<bool()> onMedia;
    /// The bytes that were taken but count as not yet shown. A turn drops them.
    std::atomic<unsigned long long> unshown = 0;
    std::atomic<int> endsOfMedia = 0;
    std::atomic<strell::PlaybackSpeedEnum> speed = strell::SPEED_1X;

    using ClientMediaHandler::sendEvent;

private:
    using ClientMediaHandler::mediaAcquisitionDirectionSet;

    bool receiveMedia(const unsigned char* data, unsigned int length, unsigned int& lengthRead,
                      bool endOfMedia) override;
    void mediaAcquisitionDirectionSet(strell::MediaSource::DirectionEnum direction) override;
    void mediaAcquisitionStarted() override;
    void playbackSpeedSet(strell::PlaybackSpeedEnum to) override { speed = to; }
    unsigned long long getOffsetAdjustment() override { return unshown; }
    bool block(unsigned int id) override { return id == 1; }
    void receiveCommand(strell::Command& command) override;

    mutable std::mutex _mutex;
    Bytes _bytes;
    bool _isReverse = false;
};

/// An external command that carries a text and expects one.
struct TextCommand {
    TextCommand(unsigned int id, unsigned int destination, const std::string& text,
                unsigned int destinationConduit = 0);
    /// Of a reply that has succeeded; otherwise "failed" or "pending".
    std::string answer();

    Buffer payload;
    Buffer replyPayload;
    strell::Reply reply{&replyPayload};
    strell::Command command;
};

class Remote : public strell::Control {
public:
    using Control::sendCommand;
    /// Sends, waits, and gives the answer.
    std::string ask(TextCommand&& text);

    std::atomic<int> unawaitedReplies = 0;

private:
    void replyReceived(strell::Command&) override { ++unawaitedReplies; }
};

/// Takes each event as it comes.
class EventLog : public strell::EventListener {
public:
    struct Entry {
        strell::Event::TypeEnum type;
        unsigned int id;
        Bytes payload = {};

        bool operator==(const Entry&) const = default;
    };

    std::vector<Entry> entries() const;
    /// Waits for an event with this ID.
    bool sees(unsigned int id) const;

private:
    void eventAvailable(unsigned int number, strell::Event::TypeEnum type) override;

    mutable std::mutex _mutex;
    std::vector<Entry> _entries;
};

/// A conduit for the service "plain", with a handler and a control.
struct Viewer {
    /// Plays to the end of the media.
    Bytes play();
    unsigned long long offset();

    Collector media;
    Remote remote;
    strell::ClientConfiguration configuration{"plain", &media, {&remote}, {}};
    strell::ClientConduit conduit{&configuration};
};

Bytes slice(const Bytes& bytes, std::size_t begin, std::size_t end);

}  // namespace quarnel::test
