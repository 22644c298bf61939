#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/server/Schema.h"

namespace quarnel::strell::tools {

class VideoDecoderClientMediaHandler;

/// The media type of an elementary video stream, for any `codecs::VideoDecoder`. An application
/// derives from it to name the service, and to supply a `VideoDecoderMediaProcessorFactory`.
class QUARNEL_API VideoDecoderSchema : public Schema {
public:
    Service* allocateService(Server* server) override;
    void deallocateService(Service* service) override;

    ServerConfiguration* allocateServerConfiguration(Server* server) override;
    /// Also around a handler of the application's own.
    using Schema::allocateServerConfiguration;
    /// Deletes the configuration's handler too.
    void deallocateServerConfiguration(ServerConfiguration* configuration) override;

    /// The caller deletes it; the handler and the listeners are borrowed.
    ClientConfiguration* allocateClientConfiguration(VideoDecoderClientMediaHandler* handler,
                                                     const std::vector<MediaListener*>& listeners);

protected:
    virtual MediaProcessorFactory* allocateMediaProcessorFactory() = 0;
    virtual void deallocateMediaProcessorFactory(MediaProcessorFactory* factory) = 0;
    /// Of the slices of an archive, without a dot.
    virtual std::string getArchiveFileExtension() = 0;
};

}  // namespace quarnel::strell::tools
