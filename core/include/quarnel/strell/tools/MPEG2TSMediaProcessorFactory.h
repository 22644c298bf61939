#pragma once

#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/server/MediaProcessorFactory.h"

namespace quarnel::strell {

class AnnotationDeliverer;
class Server;

namespace tools {

/// Makes an `MPEG2TSMediaProcessor` for each delivery. For annotations to be delivered, a subclass
/// supplies the deliverers, in the form that goes with its constructor.
class QUARNEL_API MPEG2TSMediaProcessorFactory : public MediaProcessorFactory {
public:
    MPEG2TSMediaProcessorFactory(Server* server, unsigned short annotationPID)
        : _server(server), _pids{annotationPID}, _several(false) {}
    MPEG2TSMediaProcessorFactory(Server* server, const std::vector<unsigned short>& annotationPIDs)
        : _server(server), _pids(annotationPIDs), _several(true) {}

    MediaProcessor* allocate() override;
    void deallocate(MediaProcessor* processor) override;

protected:
    Server* getServer() const { return _server; }

    virtual AnnotationDeliverer* allocateAnnotationDeliverer() { return nullptr; }
    virtual void deallocateAnnotationDeliverer(AnnotationDeliverer* deliverer);
    /// One for each PID, in their order.
    virtual std::vector<AnnotationDeliverer*> allocateAnnotationDeliverers() { return {}; }
    virtual void deallocateAnnotationDeliverers(std::vector<AnnotationDeliverer*>& deliverers);

private:
    void release(std::vector<AnnotationDeliverer*> deliverers);

    Server* _server;
    std::vector<unsigned short> _pids;
    bool _several;
};

}  // namespace tools
}  // namespace quarnel::strell
