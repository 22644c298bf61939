/*
 * Builds and frees the objects that a server and a client need for plain video, where the
 * archive's extension is the only thing that tells the server which files to read.
 */
#include "quarnel/strell/tools/VideoDecoderSchema.h"

#include "core/src/strell/tools/SchemaParts.h"
#include "quarnel/strell/server/Server.h"
#include "quarnel/strell/tools/VideoDecoderClientMediaHandler.h"

namespace quarnel::strell::tools {
namespace {

// 100 × 1,048,576 = 104,857,600.
constexpr unsigned int kMaximumSliceLength = 100 << 20;

}  // namespace

Service* VideoDecoderSchema::allocateService(Server*) {
    return Schema::allocateService(nullptr, allocateMediaProcessorFactory(), nullptr, {});
}

void VideoDecoderSchema::deallocateService(Service* service) {
    // The factory is reached through the service, so it has to go before the service is deleted. A
    // null service skips this step, and deleting null does nothing.
    if (service && service->getMediaProcessorFactory()) {
        deallocateMediaProcessorFactory(service->getMediaProcessorFactory());
    }
    delete service;
}

ServerConfiguration* VideoDecoderSchema::allocateServerConfiguration(Server* server) {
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
