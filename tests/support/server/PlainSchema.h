/*
 * A minimal streaming schema for server tests, whose media passes through unchanged so that a test
 * can compare what went in with what comes out. The schema is also the factory of its processors
 * and hands itself to the services it allocates. Echoing wraps a handler class so that the
 * service's handler, the media handler and the processors answer the same two commands.
 */
#pragma once

#include <string>

#include "quarnel/base/Thread.h"
#include "quarnel/strell/server/MediaProcessor.h"
#include "quarnel/strell/server/MediaProcessorFactory.h"
#include "quarnel/strell/server/Schema.h"
#include "quarnel/strell/server/ServerMediaHandler.h"

namespace quarnel::test {

/// Answers command 1 with its own payload, and command 2 likewise but late, on a thread of its own.
template <class Handler>
class Echoing : public Handler {
public:
    using Handler::Handler;
    static constexpr unsigned int kEcho = 1;
    static constexpr unsigned int kLateEcho = 2;

    // Only the late echo is reported as not blocking.
    bool block(unsigned int id) override { return id != kLateEcho; }
    void receiveCommand(strell::Command& command) override {
        // Other commands are left alone: neither their reply's payload nor its status is set.
        if (command.getID() != kEcho && command.getID() != kLateEcho) return;
        if (command.getID() == kLateEcho) Thread::sleep(150);
        // The payload is filled in before the status reports success.
        command.getPayload()->copy(*command.getReply()->getPayload());
        command.getReply()->setReturnStatus(strell::Reply::SUCCEEDED);
    }
};

/// Media that is recorded and played back unchanged, and is recognised by beginning with the
/// service's ID.
class PlainSchema : public strell::Schema, private strell::MediaProcessorFactory {
public:
    static constexpr unsigned int kMediaByteRate = 1'000'000;

    explicit PlainSchema(std::string id, strell::AnnotationPayloadArchive* payloads = nullptr,
                         unsigned int sliceLength = 100'000)
        : _id(std::move(id)), _payloads(payloads), _sliceLength(sliceLength) {}

    std::string getServiceID() const override { return _id; }
    bool detect(Buffer& sample) override {
        std::string start;
        sample.read(start, static_cast<unsigned int>(_id.size()));
        return start == _id;
    }

    strell::Service* allocateService(strell::Server*) override {
        // Services share the schema's one handler, a member that is not theirs to delete.
        // Deallocating a service thus deletes the service alone.
        return Schema::allocateService(&_handler, this, _payloads, {});
    }
    void deallocateService(strell::Service* service) override { delete service; }
    strell::ServerConfiguration* allocateServerConfiguration(strell::Server*) override {
        // Unlike the shared command handler, this one is new for each configuration.
        return Schema::allocateServerConfiguration(
            new Echoing<strell::ServerMediaHandler>(nullptr, "dat", _sliceLength));
    }
    void deallocateServerConfiguration(strell::ServerConfiguration* configuration) override {
        // The handler is reached through the configuration, so it has to go first.
        delete configuration->getMediaHandler();
        delete configuration;
    }

    /// The most that a new processor takes at once. At first it leaves a part of large blocks.
    unsigned int largestBite = 40'000;

private:
    /// Tells its client of each new speed.
    struct Processor : Echoing<strell::MediaProcessor> {
        explicit Processor(unsigned int largest) : largestBite(largest) {}

        void processMedia(const unsigned char* data, unsigned int length, unsigned long long,
                          unsigned int& taken, Buffer& output, unsigned int& byteRate) override {
            // Taking less than offered makes the caller deal with a remainder. Of 100,000 bytes
            // with a limit of 40,000, playing forward takes the first 40,000.
            taken = std::min(length, largestBite);
            // In reverse the bite comes from the end: of those 100,000 bytes it is the last
            // 40,000, from offset 60,000. Bytes within a bite keep their order.
            output.write(reverse ? data + length - taken : data, taken);
            byteRate = kMediaByteRate;
        }
        void acquiredArchive(strell::ArchiveInformation&,
                             strell::ArchiveDeliveryProtocolEnum) override {
            // A newly acquired archive starts forward, whatever direction was set for the one
            // before.
            reverse = false;
        }
        void mediaAcquisitionDirectionSet(strell::MediaSource::DirectionEnum to) override {
            reverse = to == strell::MediaSource::REVERSE;
        }
        void playbackSpeedSet(strell::PlaybackSpeedEnum speed) override {
            // The event's ID carries the speed: an enumerator with the value 2 arrives as event
            // 102, without a payload.
            strell::Event event(100 + speed, nullptr);
            sendEvent(event);
        }
        const unsigned int largestBite;
        bool reverse = false;
    };

    // The limit is copied here, so changing the schema's `largestBite` affects later processors
    // and not those already made.
    strell::MediaProcessor* allocate() override { return new Processor(largestBite); }
    void deallocate(strell::MediaProcessor* processor) override { delete processor; }

    std::string _id;
    strell::AnnotationPayloadArchive* _payloads;
    unsigned int _sliceLength;
    Echoing<strell::CommandHandler> _handler;
};

}  // namespace quarnel::test
