/*
 * Builds and frees the services and configurations for three kinds of media: transport streams,
 * program streams and elementary video. Each allocating function creates or accepts the format's
 * own factory or handler and passes it to the common Schema functions. The matching deallocating
 * function gets that object back from the service or configuration and frees both, so objects made
 * here should be released through the same schema.
 */
#include "quarnel/strell/server/Server.h"
#include "quarnel/strell/tools/MPEG2PSClientMediaHandler.h"
#include "quarnel/strell/tools/MPEG2PSMediaProcessorFactory.h"
#include "quarnel/strell/tools/MPEG2PSSchema.h"
#include "quarnel/strell/tools/MPEG2PSServerMediaHandler.h"
#include "quarnel/strell/tools/MPEG2TSClientMediaHandler.h"
#include "quarnel/strell/tools/MPEG2TSMediaProcessorFactory.h"
#include "quarnel/strell/tools/MPEG2TSSchema.h"
#include "quarnel/strell/tools/MPEG2TSServerMediaHandler.h"
#include "quarnel/strell/tools/VideoDecoderClientMediaHandler.h"
#include "quarnel/strell/tools/VideoDecoderSchema.h"

namespace quarnel::strell::tools {

namespace {

// 100 shifted left by 20 is 104857600 bytes, or 100 MiB.
constexpr unsigned int kMaximumSliceLength = 100 << 20;

// A null server is allowed and gives the handler a null data source.
DataSource* dataSourceOf(Server* server) {
    return server ? server->getDataSource() : nullptr;
}

// The factory is reached through the service, so it has to be deleted while the service still
// exists. A null service is accepted.
void deleteWithFactory(Service* service) {
    if (service) delete service->getMediaProcessorFactory();
    delete service;
}

// Deletes whatever handler the configuration holds, including one that the caller supplied, and
// does so before the configuration that leads to it is gone.
void deleteWithHandler(ServerConfiguration* configuration) {
    if (configuration) delete configuration->getMediaHandler();
    delete configuration;
}

}  // namespace

// Transport streams.

Service* MPEG2TSSchema::allocateService(Server* server) {
    // The short form stands for no annotation archive, a PID of 0 and no data tables.
    return allocateService(server, nullptr, 0, {});
}

Service* MPEG2TSSchema::allocateService(Server* server, AnnotationPayloadArchive* archive,
                                        unsigned short annotationPID,
                                        std::list<std::string> dataTables) {
    // The PID goes to the factory, while the archive and the tables go to the service itself.
    return Schema::allocateService(nullptr, new MPEG2TSMediaProcessorFactory(server, annotationPID),
                                   archive, dataTables);
}

void MPEG2TSSchema::deallocateService(Service* service) {
    deleteWithFactory(service);
}

ServerConfiguration* MPEG2TSSchema::allocateServerConfiguration(Server* server) {
    return allocateServerConfiguration(new MPEG2TSServerMediaHandler(dataSourceOf(server)));
}

// The handler must come from new, and the caller must not delete it:
// deallocateServerConfiguration() does that together with the configuration.
ServerConfiguration* MPEG2TSSchema::allocateServerConfiguration(
    MPEG2TSServerMediaHandler* handler) {
    return Schema::allocateServerConfiguration(handler);
}

void MPEG2TSSchema::deallocateServerConfiguration(ServerConfiguration* configuration) {
    deleteWithHandler(configuration);
}

// The client's handler and listeners are only passed on. The helpers above free services and
// server configurations, so they do not touch this handler.
ClientConfiguration* MPEG2TSSchema::allocateClientConfiguration(
    MPEG2TSClientMediaHandler* handler, const std::vector<MediaListener*>& listeners) {
    return Schema::allocateClientConfiguration(handler, {}, listeners);
}

// Program streams.

Service* MPEG2PSSchema::allocateService(Server*) {
    // Unlike the transport stream factory, this one needs nothing from the server, so the argument
    // is ignored.
    return Schema::allocateService(nullptr, new MPEG2PSMediaProcessorFactory, nullptr, {});
}

void MPEG2PSSchema::deallocateService(Service* service) {
    deleteWithFactory(service);
}

ServerConfiguration* MPEG2PSSchema::allocateServerConfiguration(Server* server) {
    return allocateServerConfiguration(new MPEG2PSServerMediaHandler(dataSourceOf(server)));
}

// As with transport streams, a handler passed in here is deleted along with its configuration.
ServerConfiguration* MPEG2PSSchema::allocateServerConfiguration(
    MPEG2PSServerMediaHandler* handler) {
    return Schema::allocateServerConfiguration(handler);
}

void MPEG2PSSchema::deallocateServerConfiguration(ServerConfiguration* configuration) {
    deleteWithHandler(configuration);
}

ClientConfiguration* MPEG2PSSchema::allocateClientConfiguration(
    MPEG2PSClientMediaHandler* handler, const std::vector<MediaListener*>& listeners) {
    return Schema::allocateClientConfiguration(handler, {}, listeners);
}

// Elementary video streams.

Service* VideoDecoderSchema::allocateService(Server*) {
    // The factory comes from a function of the schema instead of a plain new, so it has to go back
    // through the counterpart of that function.
    return Schema::allocateService(nullptr, allocateMediaProcessorFactory(), nullptr, {});
}

void VideoDecoderSchema::deallocateService(Service* service) {
    // deallocateMediaProcessorFactory() is not called with null, and the factory is given back
    // before the service that holds it is deleted.
    if (service && service->getMediaProcessorFactory()) {
        deallocateMediaProcessorFactory(service->getMediaProcessorFactory());
    }
    delete service;
}

ServerConfiguration* VideoDecoderSchema::allocateServerConfiguration(Server* server) {
    // The handler is created here with new, which suits the plain delete in deleteWithHandler().
    return allocateServerConfiguration(new ServerMediaHandler(
        dataSourceOf(server), getArchiveFileExtension(), kMaximumSliceLength));
}

void VideoDecoderSchema::deallocateServerConfiguration(ServerConfiguration* configuration) {
    deleteWithHandler(configuration);
}

ClientConfiguration* VideoDecoderSchema::allocateClientConfiguration(
    VideoDecoderClientMediaHandler* handler, const std::vector<MediaListener*>& listeners) {
    return Schema::allocateClientConfiguration(handler, {}, listeners);
}

}  // namespace quarnel::strell::tools
