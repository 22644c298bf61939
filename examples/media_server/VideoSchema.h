/*
 * Sets up a service whose media processors can deliver annotations. `allocateService` hands the
 * base class a factory that knows the server, and the factory asks that server for its annotation
 * manager whenever a deliverer is wanted.
 */
#pragma once

#include <quarnel/strell/database/AnnotationDeliverer.h>
#include <quarnel/strell/server/Server.h>
#include <quarnel/strell/tools/MPEG2TSMediaProcessorFactory.h>
#include <quarnel/strell/tools/MPEG2TSSchema.h>

/// The service "video": transport streams, which are played back with their annotations.
class VideoSchema : public quarnel::strell::tools::MPEG2TSSchema {
public:
    /// The recorded streams must not use it themselves.
    static constexpr unsigned short kAnnotationPID = 8000;

    // Keeps only the pointer and never deletes it, so the archive must outlive this schema.
    explicit VideoSchema(quarnel::strell::AnnotationPayloadArchive* payloads)
        : _payloads(payloads) {}

    std::string getServiceID() const override { return "video"; }

    quarnel::strell::Service* allocateService(quarnel::strell::Server* server) override {
        return Schema::allocateService(nullptr, new Factory(server, kAnnotationPID), _payloads, {});
    }

private:
    struct Factory : quarnel::strell::tools::MPEG2TSMediaProcessorFactory {
        using MPEG2TSMediaProcessorFactory::MPEG2TSMediaProcessorFactory;

        // The manager is looked up at each call, not when the service is allocated.
        quarnel::strell::AnnotationDeliverer* allocateAnnotationDeliverer() override {
            return new quarnel::strell::AnnotationDeliverer(getServer()->getAnnotationManager());
        }
    };

    quarnel::strell::AnnotationPayloadArchive* _payloads;
};
