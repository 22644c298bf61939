/*
 * Supplies all that the server needs for a service without a media format. The schema is its own
 * processor factory: `allocateService` passes `this`, and the service then obtains a `Copier`
 * through `allocate`. The schema must therefore outlive its services.
 */
#pragma once

#include <quarnel/strell/server/MediaProcessor.h>
#include <quarnel/strell/server/MediaProcessorFactory.h>
#include <quarnel/strell/server/Schema.h>
#include <quarnel/strell/server/ServerMediaHandler.h>

namespace strell = quarnel::strell;

/// The least type of media there can be: bytes that are recorded and played back as they are.
class RawSchema : public strell::Schema, private strell::MediaProcessorFactory {
public:
    // Clients name the service by this constant too, when they attach and when they configure
    // playback.
    static constexpr char kServiceID[] = "raw";

    explicit RawSchema(strell::AnnotationPayloadArchive* payloads) : _payloads(payloads) {}

    std::string getServiceID() const override { return kServiceID; }

    strell::Service* allocateService(strell::Server*) override {
        return Schema::allocateService(nullptr, this, _payloads, {});
    }
    void deallocateService(strell::Service* service) override { delete service; }

    strell::ServerConfiguration* allocateServerConfiguration(strell::Server*) override {
        return Schema::allocateServerConfiguration(
            new strell::ServerMediaHandler(nullptr, "raw", kSliceLength));
    }
    void deallocateServerConfiguration(strell::ServerConfiguration* configuration) override {
        // The handler goes first, since it can be reached only through the configuration.
        delete configuration->getMediaHandler();
        delete configuration;
    }

private:
    // 64 * 1048576 = 67108864.
    static constexpr unsigned int kSliceLength = 64 << 20;

    class Copier : public strell::MediaProcessor {
        void processMedia(const unsigned char* data, unsigned int length, unsigned long long,
                          unsigned int& lengthRead, quarnel::Buffer& output,
                          unsigned int& mediaByteRate) override {
            // All input is passed on and reported as read, so nothing is left over for a later
            // call and the processor needs no state. Plain bytes have no timing from which to tell
            // a rate.
            output.write(data, length);
            lengthRead = length;
            mediaByteRate = 0;
        }
    };

    strell::MediaProcessor* allocate() override { return new Copier; }
    void deallocate(strell::MediaProcessor* processor) override { delete processor; }

    strell::AnnotationPayloadArchive* _payloads;
};
